import { EventEmitter } from 'node:events';
import { EVENT_API_RESPONSE } from '../events/eventNames.ts';
import {
  copySessionMetrics,
  countEvent,
  countSkillCall,
  createSessionMetrics,
  isCountedEvent,
  type SessionMetrics,
  subtractSessionMetrics,
  type UiTelemetryEvent,
} from './sessionMetrics.ts';

export interface UiTelemetryUpdate {
  /** The live record: it changes with the next event. */
  metrics: SessionMetrics;
  lastPromptTokenCount: number;
}

/** The state around a session that is about to be replayed, to go back to when that fails. */
export interface ReplaySnapshot {
  metrics: SessionMetrics;
  sessions: SavedSession[];
  lastPromptTokenCount: number;
  lastCachedContentTokenCount: number;
  sessionStartTime: number;
}

interface SavedSession {
  id: string;
  open?: SessionMetrics;
  closed?: SessionMetrics;
}

const MAX_CLOSED_SESSIONS = 1_000;

/**
 * The running figures that statistics, footer and headless results show: one record for the whole
 * process and one for each session. Listeners of "update" hear of every change.
 */
export class UiTelemetryService extends EventEmitter<{ update: [UiTelemetryUpdate] }> {
  private metrics = createSessionMetrics();
  private readonly sessionMetrics = new Map<string, SessionMetrics>();
  /**
   * What ended sessions contributed, in the order in which they ended. Loading one of them again
   * counts its events again, so its old share has to go.
   */
  private readonly closedSessions = new Map<string, SessionMetrics>();
  private lastPromptTokenCount = 0;
  private lastCachedContentTokenCount = 0;
  private sessionStartTime = Date.now();

  addEvent(event: UiTelemetryEvent, sessionId?: string): void {
    if (!isCountedEvent(event)) return;
    countEvent(this.metrics, event);
    const session = this.openSession(sessionId);
    if (session) countEvent(session, event, sessionId);
    // Footer and chat ask about the conversation, not about what its subagents read.
    if (event['event.name'] === EVENT_API_RESPONSE && !event.subagent_name) {
      this.lastPromptTokenCount = event.input_token_count ?? 0;
      this.lastCachedContentTokenCount = event.cached_content_token_count ?? 0;
    }
    this.emitUpdate();
  }

  recordSkillInvocation(skillName: string, success: boolean, sessionId?: string): void {
    countSkillCall(this.metrics, skillName, success);
    const session = this.openSession(sessionId);
    if (session) countSkillCall(session, skillName, success);
    this.emitUpdate();
  }

  getMetrics(): SessionMetrics {
    return this.metrics;
  }

  /** Nothing for a session without figures and for one that has ended. */
  getSessionMetrics(sessionId: string): SessionMetrics | undefined {
    return this.sessionMetrics.get(sessionId);
  }

  /** When these figures began to be counted. */
  getSessionStartTime(): number {
    return this.sessionStartTime;
  }

  getLastPromptTokenCount(): number {
    return this.lastPromptTokenCount;
  }

  setLastPromptTokenCount(count: number): void {
    if (count === this.lastPromptTokenCount) return;
    this.lastPromptTokenCount = count;
    this.emitUpdate();
  }

  getLastCachedContentTokenCount(): number {
    return this.lastCachedContentTokenCount;
  }

  snapshotForReplay(sessionId: string, outgoingSessionId?: string): ReplaySnapshot {
    const ids = outgoingSessionId === undefined ? [sessionId] : [sessionId, outgoingSessionId];
    return {
      metrics: copySessionMetrics(this.metrics),
      sessions: ids.map(id => ({
        id,
        open: copyOf(this.sessionMetrics.get(id)),
        closed: copyOf(this.closedSessions.get(id)),
      })),
      lastPromptTokenCount: this.lastPromptTokenCount,
      lastCachedContentTokenCount: this.lastCachedContentTokenCount,
      sessionStartTime: this.sessionStartTime,
    };
  }

  /** Sessions that the snapshot doesn't hold stay as they are. */
  restoreFromReplaySnapshot(snapshot: ReplaySnapshot): void {
    this.metrics = copySessionMetrics(snapshot.metrics);
    for (const { id, open, closed } of snapshot.sessions) {
      restoreEntry(this.sessionMetrics, id, open);
      restoreEntry(this.closedSessions, id, closed);
    }
    this.lastPromptTokenCount = snapshot.lastPromptTokenCount;
    this.lastCachedContentTokenCount = snapshot.lastCachedContentTokenCount;
    this.sessionStartTime = snapshot.sessionStartTime;
    this.emitUpdate();
  }

  reset(): void {
    this.metrics = createSessionMetrics();
    this.sessionMetrics.clear();
    this.closedSessions.clear();
    this.lastPromptTokenCount = 0;
    this.lastCachedContentTokenCount = 0;
    this.sessionStartTime = Date.now();
    this.emitUpdate();
  }

  /** Makes a session ready for a replay of its events, after which each of them counts once. */
  resetSession(sessionId: string): void {
    const share = this.sessionMetrics.get(sessionId) ?? this.closedSessions.get(sessionId);
    this.sessionMetrics.delete(sessionId);
    this.closedSessions.delete(sessionId);
    if (!share) return;
    // No transcript holds the calls of skills, so a replay would not bring them back.
    const { skills, ...replayed } = share;
    subtractSessionMetrics(this.metrics, replayed);
    if (skills) this.sessionMetrics.set(sessionId, { ...createSessionMetrics(), skills });
    this.emitUpdate();
  }

  /** Whatever still arrives for an ended session only counts for the process. */
  removeSession(sessionId: string): void {
    const share = this.sessionMetrics.get(sessionId) ?? this.closedSessions.get(sessionId);
    this.sessionMetrics.delete(sessionId);
    this.closedSessions.delete(sessionId);
    this.closedSessions.set(sessionId, share ?? createSessionMetrics());
    const [oldest] = this.closedSessions.keys();
    if (this.closedSessions.size > MAX_CLOSED_SESSIONS) this.closedSessions.delete(oldest!);
  }

  private openSession(sessionId: string | undefined): SessionMetrics | undefined {
    if (!sessionId || this.closedSessions.has(sessionId)) return undefined;
    const metrics = this.sessionMetrics.get(sessionId) ?? createSessionMetrics();
    this.sessionMetrics.set(sessionId, metrics);
    return metrics;
  }

  private emitUpdate(): void {
    this.emit('update', {
      metrics: this.metrics,
      lastPromptTokenCount: this.lastPromptTokenCount,
    });
  }
}

/** What this process has done so far. */
export const uiTelemetryService = new UiTelemetryService();

export function recordSkillInvocation(
  config: { getSessionId(): string },
  { skillName, success }: { skillName: string; success: boolean },
): void {
  uiTelemetryService.recordSkillInvocation(skillName, success, config.getSessionId());
}

function copyOf(metrics: SessionMetrics | undefined): SessionMetrics | undefined {
  return metrics && copySessionMetrics(metrics);
}

function restoreEntry(
  map: Map<string, SessionMetrics>,
  id: string,
  metrics: SessionMetrics | undefined,
): void {
  if (metrics) map.set(id, copySessionMetrics(metrics));
  else map.delete(id);
}
