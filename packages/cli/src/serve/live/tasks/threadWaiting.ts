/** Waits for news of sessions that work by themselves. */
import { SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { getThreadStatus } from './threadListing.ts';

export type WakeReason = 'turn_completed' | 'turn_failed' | 'permission_request' | 'closed';

export interface WaitTarget {
  threadId: string;
  /** From an earlier look at the thread: what has happened since then is news, too. */
  afterCursor: string | undefined;
  runtime: WorkspaceRuntime;
}

export interface ThreadNews {
  reason: WakeReason | 'timeout';
  threadId?: string;
  hostId?: 'local';
}

/** Ends with the first news of any of them. */
export async function waitForThreads(
  targets: readonly WaitTarget[],
  timeoutMs: number,
): Promise<ThreadNews> {
  const ended = new AbortController();
  const timer = setTimeout(() => ended.abort(), timeoutMs).unref();
  try {
    return await Promise.race(targets.map(target => waitForTarget(target, ended.signal)));
  } finally {
    clearTimeout(timer);
    ended.abort();
  }
}

async function waitForTarget(
  { threadId, afterCursor, runtime: { bridge } }: WaitTarget,
  signal: AbortSignal,
): Promise<ThreadNews> {
  const tell = (reason: WakeReason): ThreadNews => ({ reason, threadId, hostId: 'local' });
  if (!bridge.hasSession(threadId)) return tell('closed');
  const position = decodeCursor(afterCursor, threadId);
  const epoch = bridge.getSessionEventEpoch(threadId);
  const isKnown = position?.eventEpoch === epoch;
  if (!isKnown) {
    // A turn that has ended before anybody waited for it brings no event any more.
    const standing = STANDING_REASONS[getThreadStatus(bridge.getSessionSummary(threadId))];
    const isAtRest = bridge.getPendingPrompts(threadId, {}).length === 0;
    if (standing && (isAtRest || standing === 'permission_request')) return tell(standing);
  }
  const lastEventId = isKnown ? position.eventId : bridge.getSessionLastEventId(threadId);
  for await (const { type } of bridge.subscribeEvents(threadId, { lastEventId, epoch, signal })) {
    const reason = WAKE_REASONS[type];
    if (reason) return tell(reason);
  }
  return signal.aborted ? { reason: 'timeout' } : tell('closed');
}

const STANDING_REASONS: Readonly<Record<string, WakeReason | undefined>> = {
  waiting: 'permission_request',
  failed: 'turn_failed',
  idle: 'turn_completed',
};

const WAKE_REASONS: Readonly<Record<string, WakeReason | undefined>> = {
  [SESSION_EVENTS.turnComplete]: 'turn_completed',
  [SESSION_EVENTS.turnError]: 'turn_failed',
  [SESSION_EVENTS.permissionRequest]: 'permission_request',
  [SESSION_EVENTS.closed]: 'closed',
  [SESSION_EVENTS.died]: 'closed',
};

interface WaitPosition {
  eventEpoch: string;
  eventId: number;
}

/** Nothing for a session that no agent has open: it has no events. */
export function encodeCursor({ bridge }: WorkspaceRuntime, threadId: string): string | undefined {
  if (!bridge.hasSession(threadId)) return undefined;
  const eventEpoch = bridge.getSessionEventEpoch(threadId);
  const eventId = bridge.getSessionLastEventId(threadId);
  return Buffer.from(JSON.stringify({ threadId, eventEpoch, eventId })).toString('base64url');
}

/** A cursor that is none, or of another thread, counts as none. */
export function decodeCursor(value: unknown, threadId: string): WaitPosition | undefined {
  if (typeof value !== 'string') return undefined;
  const cursor = parseJson(Buffer.from(value, 'base64url').toString());
  const eventEpoch = readText(cursor, 'eventEpoch');
  const eventId = readMember(cursor, 'eventId');
  const isOfThread = readText(cursor, 'threadId') === threadId;
  if (!isOfThread || eventEpoch === undefined || !Number.isSafeInteger(eventId)) return undefined;
  return { eventEpoch, eventId: Number(eventId) };
}
