import { ACTIVE_WORK_HOLD_CATEGORIES } from '../../protocol/activeWork.ts';
import type { BridgeState, ChannelInfo } from '../bridgeState.ts';
import type { SessionEntry } from './sessionEntries.ts';

/** "unsupported" and "unknown": the agent has not said enough for "idle". */
export type ActiveWorkState = 'active' | 'idle' | 'unknown' | 'unsupported';

export function getActiveWorkState(entry: SessionEntry): ActiveWorkState {
  const { channel } = entry;
  if (hasLocalWork(entry) || entry.hasChildHolds) return 'active';
  if (!channel.activeWork) return 'unsupported';
  return isCovered(entry, channel) ? 'idle' : 'unknown';
}

/** What the daemon itself has still to do for the session. */
export function hasLocalWork(entry: SessionEntry): boolean {
  return (
    entry.pendingPromptCount > 0 ||
    entry.operationsInFlight > 0 ||
    entry.midTurnMessageQueue.length > 0 ||
    entry.pendingAgentNotificationCount > 0
  );
}

/** For how many sessions it is known what their agents do. */
export function measureActiveWorkCoverage({ byId }: BridgeState) {
  const entries = [...byId.values()];
  const covered = entries.filter(entry => isCovered(entry, entry.channel));
  const reports = covered.flatMap(({ childHoldsAt }) => childHoldsAt ?? []);
  return {
    total: entries.length,
    onNegotiatedChannel: entries.filter(({ channel }) => channel.activeWork).length,
    covered: covered.length,
    oldestCoveredReportAt: reports.length > 0 ? Math.min(...reports) : null,
  };
}

/** The agent tells of all kinds of work, and has done so just now. */
function isCovered({ childHoldsAt }: SessionEntry, { activeWork }: ChannelInfo): boolean {
  const isComplete = ACTIVE_WORK_HOLD_CATEGORIES.every(each =>
    activeWork?.categories.includes(each),
  );
  return isComplete && childHoldsAt !== undefined && Date.now() - childHoldsAt < FRESH_MS;
}

/** The agent reports every 15 seconds. */
const FRESH_MS = 45_000;
