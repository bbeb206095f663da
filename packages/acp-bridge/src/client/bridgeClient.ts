import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { AgentHandlers, BridgeState } from '../bridge/bridgeState.ts';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';
import { SessionNotFoundError } from '../errors/serveErrors.ts';
import { SESSION_EVENTS } from '../events/eventTypes.ts';
import type { AgentRequestHandler } from '../process/agentChild.ts';
import { NOTIFY_METHODS, SERVE_CONTROL_EXT_METHODS } from '../protocol/extMethods.ts';
import { projectAcpToolResultUpdate } from '../replay/toolResultProjection.ts';
import { separateA2uiCommands } from './a2uiText.ts';
import { ActiveWorkReports } from './activeWorkReport.ts';
import { AGENT_NOTIFICATIONS } from './agentNotifications.ts';
import { AGENT_REQUESTS } from './agentRequests.ts';
import { upsertAndPublishArtifacts } from './artifactIngestion.ts';
import { EarlyEvents } from './earlyEvents.ts';
import { WORKSPACE_REQUESTS } from './extRequests.ts';
import { invalidParams } from './requestRefusals.ts';
import {
  type ArtifactBatch,
  extractHookArtifacts,
  extractSessionUpdateArtifacts,
  sanitizeSessionUpdateArtifacts,
  type TurnAttribution,
} from './sessionArtifacts.ts';
import { noteTitle } from './sessionTitle.ts';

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
    for (const { method, params } of this.earlyEvents.take(entry.sessionId)) {
      this.publish(entry, method, params);
    }
  }

  /** The session has not come to be. What was said of it must not reach the next one of its id. */
  dropEarlyEvents(sessionId: string): void {
    this.earlyEvents.take(sessionId);
  }

  /** The history of a session that has come back. `isListed`: its artifacts are known already. */
  seedSessionUpdates(
    entry: SessionEntry,
    updates: readonly unknown[],
    { isListed = false } = {},
  ): void {
    const { sessionId } = entry;
    entry.events.seedReplayEvents(
      updates.map(update => ({
        type: SESSION_EVENTS.update,
        data: { sessionId, update: prepareUpdate(update) },
      })),
    );
    if (isListed) return;
    for (const update of updates) this.ingestArtifacts(entry, update, {});
  }

  private take(method: string, params: unknown): void {
    if (method === SERVE_CONTROL_EXT_METHODS.activeWork) {
      this.activeWork.take(params);
      return;
    }
    const sessionId = readText(params, 'sessionId');
    if (sessionId === undefined || !isRecord(params) || !isPublished(method)) return;
    if (this.abandonedRestoreIds.has(sessionId)) return;
    const entry = this.findEntry(sessionId);
    if (entry) this.publish(entry, method, params);
    else if (this.inFlightRestoreIds.has(sessionId) || this.isStartingSession()) {
      this.earlyEvents.add(sessionId, { method, params });
    } else {
      this.state.log(
        `[demux] session=${sessionId} type=${method} action=dropped reason=session_not_owned`,
      );
    }
  }

  private publish(entry: SessionEntry, method: string, params: Record<string, unknown>): void {
    const { sessionId, events } = entry;
    const turn = readTurn(entry);
    if (method === UPDATE_METHOD) {
      const update = readMember(params, 'update');
      noteTitle(entry, update);
      const data = { sessionId, update: prepareUpdate(update) };
      events.publish({ type: SESSION_EVENTS.update, data, ...turn });
      this.ingestArtifacts(entry, update, turn);
    } else if (method === NOTIFY_METHODS.artifacts) {
      this.store(entry, extractHookArtifacts(params, this.describeExtraction(entry)), turn);
    } else {
      const told = AGENT_NOTIFICATIONS[method]?.(params, entry);
      if (!told) return;
      const { type, data, isTurnScoped, change } = told;
      const { originatorClientId } = change ?? turn;
      const originator = originatorClientId === undefined ? {} : { originatorClientId };
      events.publish({ type, data, ...(isTurnScoped ? turn : originator) });
    }
  }

  private ingestArtifacts(entry: SessionEntry, update: unknown, turn: TurnAttribution): void {
    if (!entry.artifacts) return;
    const artifacts = extractSessionUpdateArtifacts(update, this.describeExtraction(entry));
    this.store(entry, artifacts, turn, isPublisher(update));
  }

  private store(
    entry: SessionEntry,
    artifacts: ArtifactBatch['artifacts'],
    turn: TurnAttribution,
    trustedPublisher = false,
  ): void {
    void upsertAndPublishArtifacts(this.state, entry, {
      artifacts,
      options: { trustedPublisher },
      turn,
    });
  }

  private describeExtraction({ sessionId, artifacts }: SessionEntry) {
    return { sessionId, limit: artifacts?.inputBatchLimit ?? 0, log: this.state.log };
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

function isPublished(method: string): boolean {
  return (
    method === UPDATE_METHOD ||
    method === NOTIFY_METHODS.artifacts ||
    Object.hasOwn(AGENT_NOTIFICATIONS, method)
  );
}

/** What clients get of an update of the agent. */
function prepareUpdate(update: unknown): unknown {
  return projectAcpToolResultUpdate(separateA2uiCommands(sanitizeSessionUpdateArtifacts(update)));
}

/** The tool of ours that publishes pages. One of a tool server may have the same name. */
function isPublisher(update: unknown): boolean {
  const meta = readMember(update, '_meta');
  return readText(meta, 'toolName') === PUBLISHER_TOOL && readText(meta, 'serverId') === undefined;
}

function readTurn(entry: SessionEntry): TurnAttribution {
  const { activePromptId: promptId, activePromptOriginatorClientId: originatorClientId } = entry;
  return {
    ...(promptId !== undefined && { promptId }),
    ...(originatorClientId !== undefined && { originatorClientId }),
  };
}

const UPDATE_METHOD = 'session/update';
const PUBLISHER_TOOL = 'artifact';
