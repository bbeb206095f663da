import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { AgentHandlers, BridgeState } from '../bridge/bridgeState.ts';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';
import { SessionNotFoundError } from '../errors/serveErrors.ts';
import type { EventInput } from '../events/eventBus.ts';
import { SESSION_EVENTS } from '../events/eventTypes.ts';
import type { AgentRequestHandler } from '../process/agentChild.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../protocol/extMethods.ts';
import { ActiveWorkReports } from './activeWorkReport.ts';
import { AGENT_NOTIFICATIONS, type ToldNotification } from './agentNotifications.ts';
import { AGENT_REQUESTS } from './agentRequests.ts';
import { EarlyEvents } from './earlyEvents.ts';
import { WORKSPACE_REQUESTS } from './extRequests.ts';
import { invalidParams } from './requestRefusals.ts';
import { sanitizeSessionUpdateArtifacts } from './sessionArtifacts.ts';

/** The client that one agent talks to: it brings what the agent says to the right session. */
export class BridgeClient {
  /** Stored sessions on their way back. What is said of them follows on their history. */
  readonly inFlightRestoreIds = new Set<string>();
  /** Nobody waits for them any more, whatever the agent still says. */
  readonly abandonedRestoreIds = new Set<string>();
  private readonly state: BridgeState;
  private readonly earlyEvents = new EarlyEvents();
  private readonly activeWork: ActiveWorkReports;
  /** The sessions of this agent, by the channel that hosts it. */
  private readonly owned: ReadonlySet<string>;
  private readonly isStartingSession: () => boolean;

  constructor(
    state: BridgeState,
    owned: ReadonlySet<string>,
    { isStartingSession }: { isStartingSession: () => boolean },
  ) {
    this.state = state;
    this.owned = owned;
    this.isStartingSession = isStartingSession;
    this.activeWork = new ActiveWorkReports(state, owned);
  }

  createHandlers(): AgentHandlers {
    const { state } = this;
    const handlers: Record<string, AgentRequestHandler> = {};
    for (const [method, { isOffered, answer, callerRefusal }] of Object.entries(AGENT_REQUESTS)) {
      if (isOffered?.(state) === false) continue;
      handlers[method] = (params, signal) =>
        state.shuttingDown
          ? waitForEnd(signal)
          : answer(state, this.requireOwned(params, callerRefusal), params, signal);
    }
    for (const [method, { isOffered, answer }] of Object.entries(WORKSPACE_REQUESTS)) {
      if (isOffered(state)) handlers[method] = params => answer(state, params);
    }
    return {
      handlers,
      // Nothing here waits, so the events of a session keep the order in which its agent has told them.
      onNotification: (method, params) => this.take(method, params),
    };
  }

  /** Called at once when the session is in the registry. */
  drainEarlyEvents(entry: SessionEntry): void {
    for (const frame of this.earlyEvents.take(entry.sessionId)) {
      if (frame.type === SESSION_EVENTS.recordingDegraded) entry.recordingDegraded = true;
      entry.events.publish(frame);
    }
  }

  /** The session has not come to be. What was said of it must not reach the next one of its id. */
  dropEarlyEvents(sessionId: string): void {
    this.earlyEvents.take(sessionId);
  }

  private take(method: string, params: unknown): void {
    if (method === SERVE_CONTROL_EXT_METHODS.activeWork) {
      this.activeWork.take(params);
      return;
    }
    const sessionId = readText(params, 'sessionId');
    if (sessionId === undefined || !isRecord(params)) return;
    if (method === 'session/update') {
      this.publish(sessionId, this.frameUpdate(sessionId, readMember(params, 'update')));
      return;
    }
    const told = AGENT_NOTIFICATIONS[method]?.(params, this.findEntry(sessionId));
    if (told) this.publish(sessionId, this.frameNotification(sessionId, told));
  }

  private publish(sessionId: string, frame: EventInput): void {
    if (this.abandonedRestoreIds.has(sessionId)) return;
    const entry = this.findEntry(sessionId);
    if (entry) entry.events.publish(frame);
    else if (this.inFlightRestoreIds.has(sessionId) || this.isStartingSession())
      this.earlyEvents.add(sessionId, frame);
    else {
      this.state.log(
        `[demux] session=${sessionId} type=${frame.type} action=dropped reason=session_not_owned`,
      );
    }
  }

  private frameUpdate(sessionId: string, update: unknown): EventInput {
    const data = { sessionId, update: sanitizeSessionUpdateArtifacts(update) };
    const { activePromptId, activePromptOriginatorClientId } = this.findEntry(sessionId) ?? {};
    return {
      type: SESSION_EVENTS.update,
      data,
      ...(activePromptId !== undefined && { promptId: activePromptId }),
      ...(activePromptOriginatorClientId !== undefined && {
        originatorClientId: activePromptOriginatorClientId,
      }),
    };
  }

  private frameNotification(sessionId: string, told: ToldNotification): EventInput {
    const { activePromptId, activePromptOriginatorClientId } = this.findEntry(sessionId) ?? {};
    return {
      type: told.type,
      data: told.data,
      ...(told.isTurnScoped && activePromptId !== undefined && { promptId: activePromptId }),
      ...(activePromptOriginatorClientId !== undefined && {
        originatorClientId: activePromptOriginatorClientId,
      }),
    };
  }

  /** Another agent's session is none of its business, whatever id it names. */
  private findEntry(sessionId: string): SessionEntry | undefined {
    return this.owned.has(sessionId) ? this.state.byId.get(sessionId) : undefined;
  }

  private requireOwned(params: unknown, refusal?: string): SessionEntry {
    const sessionId = readText(params, 'sessionId') ?? readText(params, 'callerSessionId') ?? '';
    const entry = this.findEntry(sessionId);
    if (!entry) throw refusal ? invalidParams(refusal) : new SessionNotFoundError(sessionId);
    return entry;
  }
}

/** An agent that is about to end gets no answer: it would take a refusal for that of the user. */
function waitForEnd(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
}
