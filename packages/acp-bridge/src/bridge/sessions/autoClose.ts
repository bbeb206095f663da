/** Closes sessions that nobody watches and in which nothing goes on. */
import { readMember } from '@tarn-code/core/utils/json/members';
import { ACTIVE_WORK_HOLD_CATEGORIES } from '../../protocol/activeWork.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import { askAgent, type BridgeState, type ChannelInfo, isLive } from '../bridgeState.ts';
import { hasLocalWork } from './activeWork.ts';
import { runClose } from './closeState.ts';
import { closeInAgent, finishClose, killSession } from './endSession.ts';
import { findQuarantineReason } from './quarantine.ts';
import type { SessionEntry } from './sessionEntries.ts';

/**
 * Judges by what the bridge knows, without asking the agent. Registered clients play no part here:
 * `maybeCloseIdleSession` checks them itself, and the reaper closes in spite of them.
 */
export function entryIsAutoCloseCandidate(state: BridgeState, entry: SessionEntry): boolean {
  const { channel, sessionId, activeWorkCloseRetryAt, promptSettledAt } = entry;
  const { sessionPromptSettledCloseGraceMs: graceMs } = state.limits;
  const now = Date.now();
  if (!isLive(state, entry) || isClosingOrAuthorizingClose(entry)) return false;
  if (entry.events.subscriberCount > 0 || entryHasLocalWork(state, entry)) return false;
  if (channel.pendingRestoreIds.has(sessionId)) return false;
  if (channel.activeWork) {
    // An agent that doesn't tell of all kinds of work can't prove that there is none.
    const { categories } = channel.activeWork;
    if (!ACTIVE_WORK_HOLD_CATEGORIES.every(each => categories.includes(each))) return false;
    // After a refused or failed close the agent isn't asked again before this time.
    if (activeWorkCloseRetryAt !== null && now < activeWorkCloseRetryAt) return false;
  }
  // With a grace of 50 ms, a prompt that settled 30 ms ago still keeps the session open. A grace
  // of 0 holds nothing back.
  if (promptSettledAt !== null && graceMs > 0 && now - promptSettledAt < graceMs) return false;
  return !entry.hasChildHolds;
}

/**
 * An open permission question counts as work: closing now would end the session under someone who
 * may still answer.
 */
function entryHasLocalWork({ permissions }: BridgeState, entry: SessionEntry): boolean {
  return hasLocalWork(entry) || permissions.listOf(entry.sessionId).length > 0;
}

/**
 * In both cases a close is already under way, and a second one must not start beside it.
 */
function isClosingOrAuthorizingClose({ closing, closeOutcome }: SessionEntry): boolean {
  return closing || closeOutcome !== undefined;
}

// After a prompt

export function schedulePromptSettledClose(state: BridgeState, entry: SessionEntry): void {
  // There is one timer for each session, so the grace begins anew with the latest prompt.
  cancelPromptSettledTimer(entry);
  entry.promptSettledAt = Date.now();
  startPromptSettledTimer(state, entry, state.limits.sessionPromptSettledCloseGraceMs);
}

export function cancelPromptSettledTimer(entry: SessionEntry): void {
  clearTimeout(entry.promptSettledCloseTimer);
  entry.promptSettledCloseTimer = undefined;
}

/** For the rest of the grace that a viewer has stopped. */
export function rearmPromptSettledClose(state: BridgeState, entry: SessionEntry): void {
  const { promptSettledAt, promptSettledCloseTimer } = entry;
  // The time is null before a prompt has settled and again once the check has run, so there is no
  // grace to resume. A timer that still runs is left as it is.
  if (promptSettledAt === null || promptSettledCloseTimer || !isLive(state, entry)) return;
  const graceMs = state.limits.sessionPromptSettledCloseGraceMs;
  // With a grace of 50 ms and a prompt settled 20 ms ago, 30 ms are left. If the grace has passed,
  // the check runs at once.
  startPromptSettledTimer(state, entry, graceMs - (Date.now() - promptSettledAt));
}

function startPromptSettledTimer(state: BridgeState, entry: SessionEntry, delayMs: number): void {
  const check = () => {
    entry.promptSettledCloseTimer = undefined;
    // Cleared before the check, which could otherwise still find the grace running if the timer
    // fires slightly early.
    entry.promptSettledAt = null;
    void maybeCloseIdleSession(state, entry, 'prompt_settled');
  };
  if (delayMs <= 0) check();
  else entry.promptSettledCloseTimer = setTimeout(check, delayMs).unref();
}

// The checks

export async function maybeCloseIdleSession(
  state: BridgeState,
  entry: SessionEntry,
  trigger: string,
): Promise<void> {
  const { sessionId } = entry;
  const isOpen = isLive(state, entry) && !isClosingOrAuthorizingClose(entry);
  // A kill that was put off is made up for once no attach is counted. It comes before the
  // candidate check, so viewers or running work don't delay it further.
  if (isOpen && entry.spawnOwnerWantedKill && entry.attachCount === 0) {
    state.log(`completing deferred kill of session ${JSON.stringify(sessionId)} (${trigger})`);
    await killSession(state, sessionId).catch(() => {});
    return;
  }
  // A registered client is enough to keep the session here, even if it isn't watching.
  if (!entryIsAutoCloseCandidate(state, entry) || entry.clientIds.size > 0) return;
  await closeIfChildUnheld(state, entry, trigger, 'last_client_detached');
}

/** Never fails. Who comes while the agent is asked waits for the outcome. */
export function closeIfChildUnheld(
  state: BridgeState,
  entry: SessionEntry,
  trigger: string,
  closeReason: string,
): Promise<void> {
  return runClose(entry, async () => {
    try {
      // The session may have ended in another way while the agent was asked, so it is looked up
      // again before `finishClose`.
      if (!(await confirmChildUnheld(state, entry)) || !isLive(state, entry)) return;
      finishClose(state, entry, closeReason);
    } catch (error) {
      // A failure counts like a refusal. On channels with `activeWork`, this keeps the reaper from
      // asking again in each round.
      entry.activeWorkCloseRetryAt = Date.now() + HELD_RETRY_MS;
      const id = JSON.stringify(entry.sessionId);
      state.log(`deferred close (${trigger}) failed for ${id}: ${describeFailure(error)}`);
    }
  });
}

/** The agent looks and closes in one step, so that nothing can begin between the two. */
async function confirmChildUnheld(state: BridgeState, entry: SessionEntry): Promise<boolean> {
  const { channel, sessionId } = entry;
  const timeoutMs = channelIsCondemned(channel) ? ACTIVE_WORK_CLOSE_TIMEOUT_MS : undefined;
  // Such an agent has not agreed to report its work, so there is no conditional close. The session
  // is closed outright, on the strength of the bridge's own checks.
  if (!channel.activeWork) {
    await closeInAgent(state, entry, timeoutMs);
    return true;
  }
  const method = SERVE_CONTROL_EXT_METHODS.sessionClose;
  const options = timeoutMs === undefined ? {} : { timeoutMs };
  const answer = await askAgent(state, channel, method, { sessionId, ifIdle: true }, options);
  // Only a literal true confirms the close. Every other answer means that the session is still
  // held, and sets the time for the next attempt.
  if (readMember(answer, 'closed') === true) return true;
  entry.activeWorkCloseRetryAt = Date.now() + HELD_RETRY_MS;
  return false;
}

/** It gets nothing new, and may not answer at all. */
function channelIsCondemned(channel: ChannelInfo): boolean {
  const { isDying, retireWhenSessionsDrain } = channel;
  return isDying || retireWhenSessionsDrain || findQuarantineReason(channel) !== undefined;
}

function describeFailure(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error);
}

// On request

/** Whether the session is closed afterwards. One that has something to do stays, whoever looks on. */
export async function closeIdleSession(
  state: BridgeState,
  sessionId: string,
  reason: string,
): Promise<boolean> {
  const entry = state.byId.get(sessionId);
  if (!entry) return true;
  // A close that is already under way may settle the matter, so whether the session lives is
  // looked at only after it.
  if (entry.closeOutcome) await entry.closeOutcome;
  // Skips `entryIsAutoCloseCandidate`, so viewers, the grace and the retry time don't hold this
  // back. An agent with `activeWork` can still refuse.
  if (isLive(state, entry) && !entryHasLocalWork(state, entry)) {
    await closeIfChildUnheld(state, entry, reason, reason);
  }
  return !isLive(state, entry);
}

// The reaper

/** Called with each session; one reaper looks after all. */
export function startSessionReaper(state: BridgeState): void {
  const { sessionReapIntervalMs: intervalMs, sessionIdleTimeoutMs: idleMs } = state.limits;
  // An interval of 0 switches the reaper off. The check for an existing one makes repeated calls
  // harmless.
  if (intervalMs <= 0 || state.sessionReaper || state.shuttingDown) return;
  state.log(`session reaper started (interval ${intervalMs}ms, idle threshold ${idleMs}ms)`);
  // The timer is unreferenced, so it alone doesn't keep the process running.
  state.sessionReaper = setInterval(() => reapIdleSessions(state, idleMs), intervalMs).unref();
}

export function stopSessionReaper(state: BridgeState): void {
  // Forgetting the timer as well lets `startSessionReaper` begin a new one later.
  clearInterval(state.sessionReaper);
  state.sessionReaper = undefined;
}

/** Goes by viewers and signs of life: a registered client may have gone without a word. */
function reapIdleSessions(state: BridgeState, idleMs: number): void {
  if (state.shuttingDown || idleMs <= 0) return;
  const now = Date.now();
  for (const entry of state.byId.values()) {
    // Noted before the candidate check, which turns watched sessions away. Once the viewer has
    // left, idle time counts from the last round that saw one.
    if (entry.events.subscriberCount > 0) entry.lastWatchedAt = now;
    if (!entryIsAutoCloseCandidate(state, entry)) continue;
    const { sessionId, sessionLastSeenAt, createdAt, lastWatchedAt } = entry;
    // Without a heartbeat the time of creation stands in. Last seen at 1,000 ms and last watched
    // at 4,000 ms, a session is idle for 6,000 ms at 10,000 ms, and is reaped if the threshold is
    // 5,000 ms.
    const lastSeenAt = Math.max(sessionLastSeenAt ?? Date.parse(createdAt), lastWatchedAt);
    const idleForMs = now - lastSeenAt;
    if (idleForMs < idleMs) continue;
    const [idle, threshold] = [idleForMs, idleMs].map(each => Math.round(each / 1000));
    state.log(
      `reaping idle session ${JSON.stringify(sessionId)} (idle for ${idle}s, threshold ${threshold}s)`,
    );
    // Not awaited, so an agent that is slow to answer doesn't hold up the other sessions.
    void closeIfChildUnheld(state, entry, 'idle_timeout', 'idle_timeout');
  }
}

/**
 * Bounds the wait for a channel that is on its way out, whose agent may stay silent.
 */
const ACTIVE_WORK_CLOSE_TIMEOUT_MS = 10_000;
/** How long an agent that has something to do is left in peace. */
const HELD_RETRY_MS = 60_000;
