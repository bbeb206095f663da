import type { PromptRequest, PromptResponse } from '@agentclientprotocol/sdk';
import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { NOTIFICATION_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import type { Config } from '@tarn-code/core/config/config';
import type { Content } from '@tarn-code/core/engine/content/contentTypes';
import { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import { fireNotificationHook } from '@tarn-code/core/hooks/notificationHook';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { ReasoningSelection } from '@tarn-code/core/models/reasoning/reasoningSelection';
import {
  type InvocationContext,
  runWithInvocationContext,
  sessionIdContext,
} from '@tarn-code/core/runtime/asyncContexts';
import { recordDaemonSessionModelFromConfig } from '@tarn-code/core/sessions/recording/sessionModelRecord';
import type { EmitterContext } from '@tarn-code/core/sessions/updates/baseEmitter';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { runInRuntimeFolder } from '../../config/runtimeFolder.ts';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { runModelCommand } from '../../slashCommands/registry/modelCommands.ts';
import type { AcpClient } from '../acpClient.ts';
import { CallApprovals } from '../permissions/callApprovals.ts';
import type { PermissionQueue } from '../permissions/permissionRequests.ts';
import { invalidParams, toRequestError } from '../requestErrors.ts';
import { buildConfigOptions, readCurrentModelId } from '../sessionPayloads.ts';
import { MessageEmitter } from '../updates/messageEmitter.ts';
import { UpdateQueue } from '../updates/updateQueue.ts';
import { AutomaticTurns } from './automatic/automaticTurns.ts';
import { buildAvailableCommandsSnapshot } from './availableCommands.ts';
import { loadRewriteConfig, MessageRewriteMiddleware } from './messageRewriter.ts';
import { changeMode, describeMode, MODE_UPDATE_METHOD } from './modes.ts';
import { runPromptTurn } from './promptTurn.ts';
import { SessionGates } from './sessionGates.ts';

export interface SessionHost {
  client: AcpClient;
  /** Shared by all sessions of the client. */
  permissions: PermissionQueue;
}

/** One conversation with a client. Its config, tools and transcript are its own. */
export class Session {
  readonly id: string;
  readonly config: Config;
  readonly settings: LoadedSettings;
  readonly client: AcpClient;
  readonly conversation: Conversation;
  readonly gates: SessionGates;
  readonly context: EmitterContext;
  readonly messages: MessageEmitter;
  readonly approvals: CallApprovals;
  reasoningSelection: ReasoningSelection | undefined;
  messageRewriter: MessageRewriteMiddleware | undefined;
  private readonly updates: UpdateQueue;
  private readonly automaticTurns: AutomaticTurns;
  private prompts: Promise<unknown> = Promise.resolve();
  /** Those that wait included. */
  private readonly promptCalls = new Set<AbortController>();
  private lastMode: string;

  constructor(id: string, config: Config, settings: LoadedSettings, host: SessionHost) {
    const { client, permissions: queue } = host;
    this.id = id;
    this.config = config;
    this.settings = settings;
    this.client = client;
    config.modelInvocableCommandsExecutor = (name, args) =>
      runModelCommand(config, settings, name, args);
    this.conversation = new Conversation({ config, audience: 'user' });
    this.updates = new UpdateQueue(id, update => client.sendUpdate(id, update));
    this.context = { sessionId: id, config, sendUpdate: update => this.sendUpdate(update) };
    this.messages = new MessageEmitter(this.context);
    this.approvals = new CallApprovals({
      ...{ config, client, queue, context: this.context },
      notify: (message, type) => this.fireNotificationHook(message, type),
    });
    this.automaticTurns = new AutomaticTurns(this);
    this.gates = new SessionGates(() => this.automaticTurns.start());
    this.lastMode = config.getApprovalMode();
  }

  /** Logs, figures and files of what happens inside belong to this session. */
  run<Result>(work: () => Result): Result {
    const { config, settings } = this;
    return runInRuntimeFolder(settings.merged, config.getTargetDir(), () =>
      sessionIdContext.run(config.getSessionId(), work),
    );
  }

  sendUpdate(update: SessionUpdate): Promise<void> {
    return this.updates.send(update);
  }

  // Turns

  /** Fails when no turn may begin now. The answer may change while the transcript is asked. */
  async assertCanStartTurn(): Promise<void> {
    this.gates.assertOpen();
    await this.config.assertCanStartTurn().catch(error => {
      throw toRequestError(error);
    });
    this.gates.assertOpen();
  }

  /** A prompt that comes while another one is still ending waits for it. */
  prompt(
    request: PromptRequest,
    controller: AbortController,
    invocation?: InvocationContext,
  ): Promise<PromptResponse> {
    if (invocation && invocation.sessionId !== this.config.getSessionId()) {
      throw invalidParams('Invocation context session does not match the active session');
    }
    this.promptCalls.add(controller);
    const turn = this.prompts.then(async () => {
      await this.assertCanStartTurn();
      return this.gates.runTurn('prompt', controller, () =>
        runWithInvocationContext(invocation, () =>
          runPromptTurn(this, request, controller.signal, invocation),
        ),
      );
    });
    this.prompts = turn.catch(() => {});
    return turn.finally(() => this.promptCalls.delete(controller));
  }

  /** Also those prompts that still wait for their turn. */
  cancel(): void {
    for (const controller of this.promptCalls) controller.abort();
    for (const { controller } of this.gates.turns) controller.abort();
  }

  /** Results and goals that nobody has asked about lead to turns of their own from now on. */
  startAutomaticTurns(): void {
    const stopAsking = this.approvals.followAgents(this.automaticTurns.signal);
    this.config.addOwnedResource({ name: 'questions of agents', release: stopAsking });
    this.automaticTurns.follow();
  }

  restoreHistory(history: readonly Content[]): void {
    if (this.gates.isClosing() || this.gates.hasActiveTurn()) {
      throw invalidParams('Cannot restore history while a prompt is running');
    }
    this.config.getLlmClient()?.setHistory(structuredClone([...history]));
  }

  dispose(): void {
    this.gates.disposed = true;
    this.cancel();
    this.automaticTurns.stop();
  }

  // What the client chooses

  setMode(modeId: string): void {
    this.lastMode = changeMode(this.config, modeId);
    this.client.notify(MODE_UPDATE_METHOD, describeMode(this.config, this.id));
    this.tellOptions();
  }

  /** After each turn: a tool or an answer of the user may have changed the mode. */
  async tellOwnModeChange(): Promise<void> {
    const currentModeId = this.config.getApprovalMode();
    if (currentModeId === this.lastMode) return;
    this.lastMode = currentModeId;
    const legacyFrameSent = await this.client
      .sendUpdate(this.id, { sessionUpdate: 'current_mode_update', currentModeId })
      .then(
        () => true,
        error => {
          logger.debug('current_mode_update notification failed', error);
          return false;
        },
      );
    const description = describeMode(this.config, this.id);
    this.client.notify(MODE_UPDATE_METHOD, { ...description, legacyFrameSent });
    this.tellOptions();
  }

  /** Gives the id under which the model is listed. */
  async setModel(modelId: string): Promise<string> {
    try {
      await this.config.setModel(modelId);
    } catch (error) {
      throw invalidParams(getErrorMessage(error));
    }
    await recordDaemonSessionModelFromConfig(this.config);
    this.tellOptions();
    return readCurrentModelId(this.config) ?? modelId;
  }

  tellOptions(): void {
    const configOptions = buildConfigOptions(this.config, this.reasoningSelection);
    this.client
      .sendUpdate(this.id, { sessionUpdate: 'config_option_update', configOptions })
      .catch(error => logger.debug('config_option_update failed', error));
  }

  async sendAvailableCommandsUpdate(): Promise<void> {
    const { availableCommands, availableSkills } = await buildAvailableCommandsSnapshot(
      this.config,
    );
    await this.client.sendUpdate(this.id, {
      ...{ sessionUpdate: 'available_commands_update', availableCommands },
      ...(availableSkills && { _meta: { availableSkills } }),
    });
  }

  async tellFailedToolServers(): Promise<void> {
    await this.config.waitForMcpReady();
    // Their prompts are commands, and the client has the list of before.
    const hasPrompts = Boolean(this.config.getPromptRegistry()?.getAllPrompts().length);
    if (hasPrompts && !this.gates.disposed) await this.sendAvailableCommandsUpdate();
    const failed = this.config.getFailedMcpServerNames();
    if (failed.length === 0 || this.gates.disposed) return;
    await this.messages.emitNotice(
      `These tool servers could not be started: ${failed.join(', ')}. Their tools are missing.`,
      'warning',
    );
  }

  /** After the history was shown: what was said then is not said anew. */
  installRewriter(): void {
    const rewrite = loadRewriteConfig(this.settings.merged);
    if (!rewrite?.enabled) return;
    logger.info('Message rewrite middleware enabled');
    this.messageRewriter = new MessageRewriteMiddleware(this.config, rewrite, update =>
      this.sendUpdate(update),
    );
  }

  // Hooks

  /** Nobody waits for the hook; its sequence is for the terminal of the client. */
  fireNotificationHook(message: string, type: string, title?: string): void {
    if (!this.config.hasHooksForEvent('Notification')) return;
    void fireNotificationHook(this.config.getMessageBus(), message, type, title).then(
      ({ terminalSequence }) => {
        if (!terminalSequence) return;
        this.client.notify(NOTIFY_METHODS.terminalSequence, {
          ...{ v: NOTIFICATION_VERSION, sessionId: this.id, terminalSequence },
        });
      },
    );
  }
}

const logger = createDebugLogger('ACP');
