import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import {
  type AgentQuestions,
  getApprovalSource,
} from '@tarn-code/core/agents/runtime/approvalSource';
import { ApprovalMode, readApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { approveWaitingCalls } from '@tarn-code/core/engine/conversation/waitingCalls';
import { getShownArguments } from '@tarn-code/core/engine/scheduler/invocationBuilding';
import {
  isCompleted,
  type ToolCall,
  type WaitingToolCall,
} from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { EmitterContext } from '@tarn-code/core/sessions/updates/baseEmitter';
import { ToolCallEmitter } from '@tarn-code/core/sessions/updates/toolCallEmitter';
import { worksForChat } from '@tarn-code/core/sessions/worksForChat';
import {
  ToolConfirmationOutcome,
  type ToolConfirmationPayload,
} from '@tarn-code/core/tools/base/toolTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { makeVisibleLine } from '../../text/visibleText.ts';
import type { AcpClient } from '../acpClient.ts';
import { isCurrentPlan } from '../session/workflowPlan.ts';
import { buildPermissionOptions, resolvePermissionOutcome } from './permissionOptions.ts';
import { buildPermissionRequestContent, type PermissionQueue } from './permissionRequests.ts';
import {
  filterPermissionPersistenceOptions,
  type PermissionPersistencePolicy,
} from './persistencePolicy.ts';
import { askQuestions } from './userQuestions.ts';

export interface ApprovalHost {
  config: Config;
  client: AcpClient;
  queue: PermissionQueue;
  context: EmitterContext;
  /** The daemon's prompt that has led to what is asked now. */
  findRequester: () => string | undefined;
  findPersistencePolicy: () => PermissionPersistencePolicy;
  /** Hooks may want to call the user. */
  notify: (message: string, type: string) => void;
}

/** Has the user of the client answer for the calls that wait, those of agents included. */
export class CallApprovals {
  private readonly host: ApprovalHost;
  private readonly emitter: ToolCallEmitter;
  /** A call that no longer waits was answered elsewhere: by a hook, or by another mode. */
  private readonly asked = new Map<string, Question>();
  /** By the first call of each answer. */
  private readonly batches = new Map<string, Batch>();

  constructor(host: ApprovalHost) {
    this.host = host;
    this.emitter = new ToolCallEmitter(host.context);
  }

  /** All calls of one answer of the model, at every change of one. */
  take(calls: readonly ToolCall[], signal: AbortSignal, agent?: AskingAgent): void {
    const batchId = calls[0]?.request.callId ?? '';
    for (const call of calls) {
      const { callId } = call.request;
      if (call.status !== 'awaiting_approval') {
        this.withdraw(callId);
      } else if (this.asked.get(callId)?.call.confirmationDetails !== call.confirmationDetails) {
        // A changed proposal is a new question.
        this.withdraw(callId);
        const controller = new AbortController();
        this.asked.set(callId, { call, controller, isOfAgent: agent !== undefined });
        const batch = this.batches.get(batchId) ?? { tail: Promise.resolve(), isRejected: false };
        this.batches.set(batchId, batch);
        const either = AbortSignal.any([signal, controller.signal]);
        batch.tail = batch.tail.then(() => this.ask(call, either, batch, agent));
      }
    }
    if (calls.every(isCompleted)) this.batches.delete(batchId);
  }

  /** Questions of agents, which may work on after the turn that started them. Gives the end of it. */
  followAgents(signal: AbortSignal): () => void {
    const source = getApprovalSource(this.host.config);
    let open: readonly string[] = [];
    return source.subscribe(() => {
      const questions = [...source.get().values()];
      const stillOpen = questions.flatMap(({ calls }) =>
        calls.map(({ request }) => request.callId),
      );
      // The agent has ended, or another front end has answered: the next question is to be seen.
      for (const callId of open) if (!stillOpen.includes(callId)) this.withdraw(callId);
      open = stillOpen;
      for (const { calls, ...agent } of questions) this.take(calls, signal, agent);
    });
  }

  /** The user has changed the mode while he was asked: some calls need no answer in the new one. */
  approveForMode(): Promise<void> {
    const { config } = this.host;
    const questions = [...this.asked.values()].filter(({ isOfAgent }) => !isOfAgent);
    const calls = questions.map(({ call }) => call);
    return approveWaitingCalls(calls, config.getApprovalMode(), config);
  }

  private withdraw(callId: string): void {
    this.asked.get(callId)?.controller.abort(new Error('The call was answered elsewhere.'));
    this.asked.delete(callId);
  }

  private async ask(
    call: WaitingToolCall,
    signal: AbortSignal,
    batch: Batch,
    agent: AskingAgent | undefined,
  ): Promise<void> {
    if (signal.aborted) return;
    const { onConfirm } = call.confirmationDetails;
    const finishCard = agent?.isBackgrounded ? this.describeCard(call) : () => {};
    try {
      const { outcome, payload } = batch.isRejected
        ? SKIPPED
        : await this.putToUser(call, signal, agent?.asker);
      finishCard(outcome !== ToolConfirmationOutcome.Cancel);
      if (outcome === ToolConfirmationOutcome.Cancel && !payload) batch.isRejected = true;
      const { config } = this.host;
      const mode = config.getApprovalMode();
      await onConfirm(outcome, payload);
      if (config.getApprovalMode() !== mode) await this.approveForMode();
    } catch (error) {
      finishCard(false);
      // The turn is over, or somebody else has answered.
      if (signal.aborted) return;
      logger.warn(`No approval for ${call.request.name}:`, error);
      const cancelMessage = `The call was not approved, so nothing was run or changed: ${getErrorMessage(error)}`;
      await onConfirm(ToolConfirmationOutcome.Cancel, { cancelMessage, isUnanswered: true });
    }
  }

  /**
   * The question has made a card for a call of which the client hears nothing else. Gives what ends
   * that card.
   */
  private describeCard({ request }: WaitingToolCall): (isApproved: boolean) => void {
    const { callId, name: toolName } = request;
    const { config, context } = this.host;
    const isOfWorkflow = config
      .getWorkflowRunRegistry()
      ?.list()
      .some(run => run.pendingApprovals.some(approval => approval.callId === callId));
    return isApproved => {
      const approvalOutcome = isApproved ? 'approved' : 'denied';
      context
        .sendUpdate({
          sessionUpdate: 'tool_call_update',
          toolCallId: callId,
          content: [],
          status: isApproved ? 'completed' : 'failed',
          _meta: { toolName, ...(isOfWorkflow && { workflowApproval: true }), approvalOutcome },
        })
        .catch(error => logger.warn('Failed to finalize workflow approval tool call:', error));
    };
  }

  private async putToUser(
    call: WaitingToolCall,
    signal: AbortSignal,
    asker: string | undefined,
  ): Promise<Answer> {
    const { config, client, queue, context, notify, findPersistencePolicy } = this.host;
    const { sessionId } = context;
    const promptId = this.host.findRequester();
    const origin = {
      sessionId,
      ...(client.isDaemon && { _meta: { [DAEMON_META_KEYS.invocation]: { sessionId, promptId } } }),
    };
    const { request, invocation, confirmationDetails: details } = call;
    // A hook may have changed what the model asked for.
    const args = getShownArguments(invocation);
    const metadata = this.emitter.resolveToolMetadata(request.name, args);
    const title = makeVisibleLine(asker ? `${asker}: ${metadata.title}` : metadata.title);
    notify(`Tarn Code needs your permission to use ${request.name}`, 'permission_prompt');
    const toolCall = {
      toolCallId: request.callId,
      status: 'pending',
      ...metadata,
      title,
      content: buildPermissionRequestContent(details, {
        title,
        args,
        folder: config.getTargetDir(),
      }),
      rawInput: args,
      _meta: { toolName: request.name },
    };
    if (details.type === 'ask_user_question') {
      return askQuestions(details, { client, queue, origin, toolCall }, signal);
    }
    const plan = config.getSessionWorkflowPlanRevision();
    const options = filterPermissionPersistenceOptions(
      buildPermissionOptions(
        details,
        config.isTrustedFolder() ?? 'undecided',
        worksForChat(config) ? 'this conversation' : 'project',
      ),
      findPersistencePolicy(),
    );
    const response = await queue.requestPermission({ ...origin, toolCall, options }, signal);
    const outcome = resolvePermissionOutcome(response.outcome, options);
    if (details.type === 'plan' && outcome !== ToolConfirmationOutcome.Cancel) {
      if (!isCurrentPlan(config, plan)) return STALE_PLAN;
      assertExpectedMode(config, response);
    }
    const cancelMessage = readText(response, 'message') ?? readText(response._meta, 'message');
    const isRefusal = outcome === ToolConfirmationOutcome.Cancel && cancelMessage;
    return { outcome, ...(isRefusal && { payload: { cancelMessage } }) };
  }
}

type AskingAgent = Omit<AgentQuestions, 'calls'>;

interface Question {
  call: WaitingToolCall;
  controller: AbortController;
  /** Agents have modes of their own. */
  isOfAgent: boolean;
}

interface Batch {
  /** The questions of one answer come one after the other. */
  tail: Promise<void>;
  /** The user wants none of what would follow. */
  isRejected: boolean;
}

export interface Answer {
  outcome: ToolConfirmationOutcome;
  payload?: ToolConfirmationPayload;
}

const SKIPPED: Answer = {
  outcome: ToolConfirmationOutcome.Cancel,
  payload: {
    cancelMessage: 'Skipped, because an earlier call of this answer was rejected.',
    isSkipped: true,
  },
};

const STALE_PLAN: Answer = {
  outcome: ToolConfirmationOutcome.Cancel,
  payload: {
    cancelMessage:
      'Plan approval is stale because its Session Workflow revision changed. No action was taken.',
    isSkipped: true,
  },
};

/** Somebody may have changed it while the user was still reading the plan. */
function assertExpectedMode(config: Config, response: unknown): void {
  const given =
    readMember(response, 'expectedPlanExecutionMode') ??
    readMember(readMember(response, '_meta'), 'expectedPlanExecutionMode');
  if (given === undefined) return;
  const current = config.getPlanExecutionMode() ?? config.getPrePlanMode() ?? ApprovalMode.DEFAULT;
  if (readApprovalMode(given) === current) return;
  throw new Error(
    `the plan was approved for the mode "${String(given)}", but it would run in "${current}". Ask again.`,
  );
}

const logger = createDebugLogger('ACP');
