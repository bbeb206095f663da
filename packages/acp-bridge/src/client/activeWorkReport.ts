/*
 * Keeps the bridge's record of which sessions still have work going on in an agent, fed by
 * numbered snapshots. A snapshot is first checked as a whole, then applied session by session, and
 * a session whose last hold is gone may be reported as at rest.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { BridgeState } from '../bridge/bridgeState.ts';
import {
  ACTIVE_WORK_HEARTBEAT_VERSION,
  ACTIVE_WORK_HOLD_CATEGORIES,
  ACTIVE_WORK_MAX_SESSION_HOLDS,
  ACTIVE_WORK_MAX_SNAPSHOT_SESSIONS,
  type ActiveWorkHold,
  type ActiveWorkReport,
} from '../protocol/activeWork.ts';

/** What one agent tells of its work. Each report takes the place of the one before. */
export class ActiveWorkReports {
  private readonly state: BridgeState;
  private readonly owned: ReadonlySet<string>;
  /**
   * Valid numbers start at 1, so the first report passes. Repeated or late ones are ignored.
   */
  private lastSeq = 0;

  constructor(state: BridgeState, owned: ReadonlySet<string>) {
    this.state = state;
    this.owned = owned;
  }

  take(params: unknown): void {
    const report = parseActiveWorkSnapshot(params);
    if (!report || report.seq <= this.lastSeq) return;
    this.lastSeq = report.seq;
    for (const { sessionId, holds } of report.sessions) {
      // An agent can only speak for sessions it owns; others, and those already gone, are passed
      // over.
      const entry = this.owned.has(sessionId) ? this.state.byId.get(sessionId) : undefined;
      if (!entry) continue;
      // Has to be worked out before the flag is overwritten below. It is true only on the change
      // from some holds to none, so repeated empty reports do not signal rest again.
      const hasEnded = entry.hasChildHolds && holds.length === 0;
      entry.childHoldsAt = Date.now();
      entry.hasChildHolds = holds.length > 0;
      // What went on after the last prompt, such as a shell, kept the session until now.
      if (hasEnded && entry.pendingPromptCount === 0) this.state.onSessionAtRest?.(entry);
    }
  }
}

/** A report with anything wrong is dropped whole. */
export function parseActiveWorkSnapshot(params: unknown): ActiveWorkReport | undefined {
  if (!isRecord(params) || params['v'] !== ACTIVE_WORK_HEARTBEAT_VERSION) return undefined;
  const { seq, sessions: given } = params;
  if (typeof seq !== 'number' || !Number.isSafeInteger(seq) || seq <= 0) return undefined;
  const sessions = readList(given, ACTIVE_WORK_MAX_SNAPSHOT_SESSIONS, ({ sessionId, holds }) => {
    const known = readList(holds, ACTIVE_WORK_MAX_SESSION_HOLDS, readHold);
    return typeof sessionId === 'string' && known ? { sessionId, holds: known } : undefined;
  });
  return sessions && { v: ACTIVE_WORK_HEARTBEAT_VERSION, seq, sessions };
}

function readHold({ category: given, id }: Record<string, unknown>): ActiveWorkHold | undefined {
  const category = ACTIVE_WORK_HOLD_CATEGORIES.find(each => each === given);
  return category && typeof id === 'string' ? { category, id } : undefined;
}

/**
 * Refuses a list over the limit before reading any entry. Entries that fail are dropped, and the
 * shorter length then refuses the whole list.
 */
function readList<Item>(
  given: unknown,
  limit: number,
  read: (value: Record<string, unknown>) => Item | undefined,
): Item[] | undefined {
  if (!Array.isArray(given) || given.length > limit) return undefined;
  const items = given.flatMap(value => (isRecord(value) ? (read(value) ?? []) : []));
  return items.length === given.length ? items : undefined;
}
