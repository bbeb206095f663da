/**
 * Sessions that come too late. The caller has its error when the time is over; the agent may open the
 * session all the same, and is then asked to close it. An agent that doesn't come to an end with that
 * gets no new sessions.
 */
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { readText } from '@tarn-code/core/utils/json/members';
import { BridgeTimeoutError, SessionRestoreTimeoutError } from '../../errors/serveErrors.ts';
import {
  hasNoChannelWork,
  killChannelWithLog,
  reapPendingEmptyChannel,
  settleChannelWork,
} from '../agentChannels.ts';
import type { BridgeState, ChannelInfo } from '../bridgeState.ts';
import { closeInAgent } from './endSession.ts';
import type { NewSessionToken } from './quarantine.ts';

/** Gives the agent's answer. Without one in time, the request is abandoned. */
export async function requestNewSession(
  state: BridgeState,
  channel: ChannelInfo,
  params: object,
  sessionId: string | undefined,
): Promise<unknown> {
  const { initTimeoutMs } = state.limits;
  // Without a limit of its own: what comes later has to be known.
  const answer = channel.child.request('session/new', params);
  if (await settlesWithin(answer, initTimeoutMs)) return answer;
  if (recordNewSessionPublicTimeout(state, channel, sessionId)) {
    answer.catch(() => {});
    void killChannelWithLog(state, channel, 'newSession timeout');
  } else void awaitAbandonedNewSession(state, channel, { sessionId }, answer);
  throw new BridgeTimeoutError('session/new', initTimeoutMs);
}

/** Whether nothing else needs the agent, so that it can be ended. */
export function recordNewSessionPublicTimeout(
  state: BridgeState,
  channel: ChannelInfo,
  sessionId: string | undefined,
): boolean {
  const wasEmpty = hasNoChannelWork(state, channel, { ignoreCurrentSessionSpawn: true });
  const { initTimeoutMs } = state.limits;
  state.telemetry.event('session.new.public_result', {
    [`${NEW_SESSION}.result`]: 'timeout',
    [`${NEW_SESSION}.timeout_ms`]: initTimeoutMs,
    [CHANNEL_ID]: channel.id,
    [`${NEW_SESSION}.channel_was_empty`]: String(wasEmpty),
    ...(sessionId !== undefined && { 'session.id': sessionId }),
  });
  const decision = wasEmpty ? 'kill_empty' : 'fence_shared';
  state.log(
    `newSession timed out after ${initTimeoutMs}ms${describeId(sessionId)} on channel ${channel.id}; decision=${decision}`,
  );
  return wasEmpty;
}

async function awaitAbandonedNewSession(
  state: BridgeState,
  channel: ChannelInfo,
  token: NewSessionToken,
  answer: Promise<unknown>,
): Promise<void> {
  channel.unsettledAbandonedNewSessions.add(token);
  armNewSessionSettlementGrace(state, channel, token);
  const sessionId = await answer.then(
    late => readText(late, 'sessionId'),
    () => undefined,
  );
  const isClean = await closeLate(state, channel, sessionId, 'new_session_cleanup_failed');
  clearTimeout(channel.newSessionSettlementTimers.get(token));
  channel.newSessionSettlementTimers.delete(token);
  channel.overdueAbandonedNewSessions.delete(token);
  if (isClean) channel.unsettledAbandonedNewSessions.delete(token);
  await settleChannelWork(state, 'abandoned session start');
}

export function armNewSessionSettlementGrace(
  state: BridgeState,
  channel: ChannelInfo,
  token: NewSessionToken,
): void {
  const { newSessionSettlementGraceMs: graceMs, initTimeoutMs } = state.limits;
  const { sessionId } = token;
  const isDue = () => channel.unsettledAbandonedNewSessions.has(token) && isServing(state, channel);
  arm(channel.newSessionSettlementTimers, token, graceMs, isDue, () => {
    channel.overdueAbandonedNewSessions.add(token);
    state.log(describeOverdue(`newSession${describeId(sessionId)}`, graceMs, channel));
    state.telemetry.event('session.new.settlement_overdue', {
      [`${NEW_SESSION}.timeout_ms`]: initTimeoutMs,
      [`${NEW_SESSION}.settlement_grace_ms`]: graceMs,
      [CHANNEL_ID]: channel.id,
      ...(sessionId !== undefined && { 'session.id': sessionId }),
    });
    void reapPendingEmptyChannel(state, channel);
  });
}

/** Like `requestNewSession`, for a stored session. */
export async function requestRestore(
  state: BridgeState,
  channel: ChannelInfo,
  params: { sessionId: string },
  action: string,
  timeoutMs: number,
): Promise<unknown> {
  const { sessionId } = params;
  const answer = channel.child.request('session/load', params);
  if (await settlesWithin(answer, timeoutMs)) return answer;
  // The history of a live session is read anew after a rewind. Late or not, the session stays.
  if (state.byId.has(sessionId)) answer.catch(() => {});
  else void awaitAbandonedRestore(state, channel, sessionId, action, answer);
  throw new SessionRestoreTimeoutError(sessionId, state.limits.sessionRestoreTimeoutMs);
}

async function awaitAbandonedRestore(
  state: BridgeState,
  channel: ChannelInfo,
  sessionId: string,
  action: string,
  answer: Promise<unknown>,
): Promise<void> {
  const { abandonedRestoreIds } = channel.client;
  channel.unsettledAbandonedRestores.add(sessionId);
  // What is still told of it must not wait for the next session of this id.
  abandonedRestoreIds.add(sessionId);
  armRestoreSettlementGrace(state, channel, sessionId, action);
  const openedId = await answer.then(
    () => sessionId,
    () => undefined,
  );
  const isClean = await closeLate(state, channel, openedId, 'restore_cleanup_failed');
  clearTimeout(channel.restoreSettlementTimers.get(sessionId));
  channel.restoreSettlementTimers.delete(sessionId);
  channel.overdueAbandonedRestores.delete(sessionId);
  if (isClean) {
    channel.unsettledAbandonedRestores.delete(sessionId);
    abandonedRestoreIds.delete(sessionId);
  }
  await settleChannelWork(state, 'abandoned session restore');
}

export function armRestoreSettlementGrace(
  state: BridgeState,
  channel: ChannelInfo,
  sessionId: string,
  action: string,
): void {
  const { restoreSettlementGraceMs: graceMs, sessionRestoreTimeoutMs } = state.limits;
  const isDue = () =>
    channel.unsettledAbandonedRestores.has(sessionId) && isServing(state, channel);
  arm(channel.restoreSettlementTimers, sessionId, graceMs, isDue, () => {
    channel.overdueAbandonedRestores.add(sessionId);
    state.log(describeOverdue(`session/${action}${describeId(sessionId)}`, graceMs, channel));
    state.telemetry.event('session.restore.settlement_overdue', {
      [`${RESTORE}.action`]: action,
      [`${RESTORE}.timeout_ms`]: sessionRestoreTimeoutMs,
      [`${RESTORE}.settlement_grace_ms`]: graceMs,
      [CHANNEL_ID]: channel.id,
      'session.id': sessionId,
    });
    void reapPendingEmptyChannel(state, channel, { ignoreRestoreId: sessionId });
  });
}

/** Once for each key. What it waits for may have settled, and the agent ended, when the time is over. */
function arm<Key>(
  timers: Map<Key, NodeJS.Timeout>,
  key: Key,
  graceMs: number,
  isDue: () => boolean,
  run: () => void,
): void {
  if (timers.has(key)) return;
  const timer = setTimeout(() => {
    timers.delete(key);
    if (isDue()) run();
  }, graceMs).unref();
  timers.set(key, timer);
}

/** Whether nothing of the late session is left in the agent. */
async function closeLate(
  state: BridgeState,
  channel: ChannelInfo,
  sessionId: string | undefined,
  reason: 'restore_cleanup_failed' | 'new_session_cleanup_failed',
): Promise<boolean> {
  if (sessionId === undefined || !isServing(state, channel)) return true;
  try {
    await closeInAgent(state, { channel, sessionId });
    return true;
  } catch (error) {
    channel.failedCleanups.add(reason);
    state.log(
      `session ${JSON.stringify(sessionId)} came too late and was not closed: ${String(error)}`,
    );
    return false;
  }
}

function isServing({ aliveChannels }: BridgeState, channel: ChannelInfo): boolean {
  return !channel.isDying && aliveChannels.has(channel);
}

async function settlesWithin(answer: Promise<unknown>, limitMs: number): Promise<boolean> {
  const late = createDeferred<false>();
  const timer = setTimeout(() => late.resolve(false), limitMs);
  const isSettled = answer.then(
    () => true,
    () => true,
  );
  const result = await Promise.race([isSettled, late.promise]);
  clearTimeout(timer);
  return result;
}

function describeId(sessionId: string | undefined): string {
  return sessionId === undefined ? '' : ` for ${JSON.stringify(sessionId)}`;
}

function describeOverdue(what: string, graceMs: number, { id }: ChannelInfo): string {
  return `abandoned ${what} has not settled ${graceMs}ms after its deadline; refusing fresh sessions on channel ${id} until it settles or drains`;
}

const NEW_SESSION = 'tarn-code.daemon.session_new';
const RESTORE = 'tarn-code.daemon.session_restore';
const CHANNEL_ID = 'tarn-code.daemon.acp_channel.id';
