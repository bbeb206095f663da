import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import type { PromptRequest, TurnResult } from './answers/prompts.ts';
import type { DaemonRecord } from './answers/readAnswer.ts';
import type { StandaloneSession } from './answers/standaloneSessions.ts';
import { deviceFlowRoutes } from './auth/deviceFlowRoutes.ts';
import { DaemonHttpError } from './daemonClientErrors.ts';
import { liveRoutes } from './live/liveRoutes.ts';
import { permissionRoutes } from './prompts/permissionVotes.ts';
import { isNonBlockingAccepted, promptRoutes } from './prompts/promptRequests.ts';
import {
  awaitTurnOnStream,
  followTurn,
  submitAndWait,
  type TurnWait,
  withdrawPrompt,
} from './prompts/turnWaiter.ts';
import { urlEncode } from './queryStrings.ts';
import { channelRoutes } from './routes/channelRoutes.ts';
import {
  type GenerationEvent,
  generateContentEvents,
  parseGenerationEvent,
} from './routes/generationStream.ts';
import { localMachineRoutes } from './routes/localMachineRoutes.ts';
import { panelRoutes } from './routes/panelRoutes.ts';
import { editPermissionRules } from './routes/permissionRuleEdits.ts';
import { type CallOptions, route, withRoutes } from './routes/route.ts';
import { scheduleRoutes } from './routes/scheduleRoutes.ts';
import { sessionRoutes } from './routes/sessionRoutes.ts';
import {
  createStandaloneSession,
  type StandaloneSessionRequest,
  standaloneSessionRoutes,
} from './routes/standaloneSessionRoutes.ts';
import { terminalRoutes } from './routes/terminalRoutes.ts';
import { toolServerRoutes } from './routes/toolServerRoutes.ts';
import {
  type PermissionRulesSnapshot,
  voiceRoutes,
  workspaceConfigRoutes,
} from './routes/workspaceConfigRoutes.ts';
import { workspaceServiceRoutes } from './routes/workspaceServiceRoutes.ts';
import { DaemonTerminal, type TerminalListeners } from './session/daemonTerminal.ts';
import { isAbortError } from './stream/abortSignals.ts';
import { DaemonRequests } from './transport/requests.ts';
import type { SubscribeEventsOptions } from './transport/restSseTransport.ts';

/** Each row is a method of the client. */
export const daemonRoutes = {
  ...sessionRoutes,
  ...standaloneSessionRoutes,
  ...promptRoutes,
  ...permissionRoutes,
  ...workspaceServiceRoutes,
  ...workspaceConfigRoutes,
  ...channelRoutes,
  ...liveRoutes,
  ...voiceRoutes,
  ...deviceFlowRoutes,
  /** How the daemon is. `detail: "full"` also tells of tool servers, skills and models. */
  daemonStatus: route('GET /daemon/status', ({ detail }: { detail?: 'full' } = {}) => ({
    query: { detail },
  })),
  /** Whether a phone may come in, from which networks, and by which link. */
  localControl: route('GET /local-control'),
  /** Each time with another link. `target` is the page that it opens. */
  enableLocalControl: route(
    'POST /local-control',
    (options: { address?: string; target?: string } = {}) => ({
      body: options,
      feature: 'local_control',
    }),
  ),
  disableLocalControl: route('DELETE /local-control'),
  ...panelRoutes,
  ...localMachineRoutes,
  ...scheduleRoutes,
  ...terminalRoutes,
  ...toolServerRoutes,
  /** What models have cost, over all projects. */
  usageDashboard: route(
    'GET /usage/dashboard',
    ({ range, heatmapDays }: { range?: string; heatmapDays?: number } = {}) => ({
      query: { range, heatmapDays },
    }),
  ),
};

/** One daemon, and all that it can be asked. It holds no connection, so it needs no end. */
export class DaemonClient extends withRoutes(DaemonRequests, daemonRoutes) {
  /**
   * What happens in a session, until the connection ends. `DaemonSessionClient.events` makes it again and misses
   * nothing.
   */
  subscribeEvents(
    sessionId: string,
    options: SubscribeEventsOptions = {},
  ): AsyncIterableIterator<DaemonEventEnvelope, void> {
    const connectTimeoutMs = this.fetchTimeoutMs || undefined;
    return this.transport.subscribeEvents(sessionId, { ...options, connectTimeoutMs });
  }

  /** One that `createWorkspaceTerminal` has started, also when another page did that. */
  openTerminal(terminalId: string, listeners: TerminalListeners): Promise<DaemonTerminal> {
    return DaemonTerminal.open(this, `/workspace/terminals/${urlEncode(terminalId)}`, listeners);
  }

  /** Sends a prompt and waits for the end of its turn. Cancelling the signal withdraws it. */
  async prompt(
    sessionId: string,
    request: PromptRequest,
    signal?: AbortSignal,
    clientId?: string,
  ): Promise<TurnResult> {
    const releaseSlot = this.reservePromptSlot(sessionId);
    const describe = (answer: unknown): TurnWait | undefined =>
      isNonBlockingAccepted(answer)
        ? {
            sessionId,
            promptId: answer.promptId,
            lastEventId: answer.lastEventId,
            epoch: answer.eventEpoch,
            clientId,
            signal,
          }
        : undefined;
    try {
      return await submitAndWait(
        {
          submit: () => this.promptNonBlocking(sessionId, request, undefined, clientId),
          wait: async answer => {
            const wait = describe(answer);
            return wait ? followTurn(this, wait) : readFinishedTurn(answer);
          },
          withdraw: async answer => {
            const wait = describe(answer);
            if (wait) await withdrawPrompt(this, wait);
          },
        },
        signal,
      );
    } finally {
      releaseSlot();
    }
  }

  /** Waits on a stream of its own, once. */
  async _awaitTurnComplete(
    sessionId: string,
    promptId: string,
    lastEventId: number,
    signal?: AbortSignal,
    clientId?: string,
    epoch?: string,
  ): Promise<TurnResult> {
    const wait = { sessionId, promptId, lastEventId, signal, clientId, epoch };
    try {
      return await awaitTurnOnStream(this, wait);
    } catch (error) {
      if (signal?.aborted && isAbortError(error)) withdrawPrompt(this, wait).catch(() => {});
      throw error;
    }
  }

  /** Leaves a session, which goes on without this client. */
  async detachSession(sessionId: string, clientId?: string): Promise<void> {
    if (clientId) await this.detachClient(sessionId, clientId);
  }

  createStandaloneSession(options?: StandaloneSessionRequest): Promise<StandaloneSession> {
    return createStandaloneSession(this, options);
  }

  addWorkspacePermissionRule(
    scope: string,
    ruleType: string,
    rule: string,
    options?: CallOptions,
  ): Promise<PermissionRulesSnapshot> {
    return editPermissionRules(this, 'add', { scope, ruleType, rule }, options);
  }

  removeWorkspacePermissionRule(
    scope: string,
    ruleType: string,
    rule: string,
    options?: CallOptions,
  ): Promise<PermissionRulesSnapshot> {
    return editPermissionRules(this, 'remove', { scope, ruleType, rule }, options);
  }

  /** The definition of an agent, while a model writes it. */
  generateWorkspaceAgentEvents(
    description: string,
    options?: CallOptions,
  ): AsyncGenerator<GenerationEvent, void> {
    return generateContentEvents(this, {
      path: '/workspace/agents/generate',
      label: 'POST /workspace/agents/generate',
      body: { description },
      parse: parseGenerationEvent,
      requireTerminal: true,
      ...(options && { options }),
    });
  }
}

/** Old daemons answer a prompt when its turn is over. */
function readFinishedTurn(answer: DaemonRecord | object): TurnResult {
  if ('stopReason' in answer && typeof answer.stopReason === 'string') {
    return { ...answer, stopReason: answer.stopReason };
  }
  const label = 'POST /session/:id/prompt';
  const message = `${label}: the answer neither accepts the prompt nor says how its turn has ended`;
  throw new DaemonHttpError(200, answer, message, { label });
}
