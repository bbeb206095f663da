import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { AgentHandlers, BridgeState } from '../bridge/bridgeState.ts';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';
import { SessionNotFoundError } from '../errors/serveErrors.ts';
import type { EventBus, EventInput } from '../events/eventBus.ts';
import { SESSION_EVENTS } from '../events/eventTypes.ts';
import { AGENT_NOTIFICATIONS, type ToldNotification } from './agentNotifications.ts';
import { AGENT_REQUESTS } from './agentRequests.ts';
import { EarlyEvents } from './earlyEvents.ts';
import { sanitizeSessionUpdateArtifacts } from './sessionArtifacts.ts';

/** The client that one agent talks to: it brings what the agent says to the right session. */
export class BridgeClient {
  /** Stored sessions on their way back. Their history goes to a bus that has no session yet. */
  readonly inFlightRestores = new Map<string, EventBus>();
  /** Nobody waits for them any more, whatever the agent still says. */
  readonly abandonedRestoreIds = new Set<string>();
  private readonly state: BridgeState;
  private readonly earlyEvents = new EarlyEvents();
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
  }

  createHandlers(): AgentHandlers {
    const rows = Object.entries(AGENT_REQUESTS).filter(
      ([, { isOffered }]) => isOffered?.(this.state) ?? true,
    );
    return {
      handlers: Object.fromEntries(
        rows.map(([method, { answer }]) => [
          method,
          (params: unknown, signal: AbortSignal) =>
            answer(this.state, this.requireOwned(params), params, signal),
        ]),
      ),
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

  private take(method: string, params: unknown): void {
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
    const bus = this.findEntry(sessionId)?.events ?? this.inFlightRestores.get(sessionId);
    if (bus) bus.publish(frame);
    else if (this.isStartingSession()) this.earlyEvents.add(sessionId, frame);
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

  private requireOwned(params: unknown): SessionEntry {
    const sessionId = readText(params, 'sessionId') ?? readText(params, 'callerSessionId') ?? '';
    const entry = this.findEntry(sessionId);
    if (!entry) throw new SessionNotFoundError(sessionId);
    return entry;
  }
}
