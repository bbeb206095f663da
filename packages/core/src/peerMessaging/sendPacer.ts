/** Keeps this session within what the inboxes of others accept. */
import { createHash } from 'node:crypto';
import { PEER_ADMISSION_LIMITS } from './peerAdmission.ts';
import { canonicalizeMsgId } from './peerFrames.ts';

interface PacedRecord {
  messageId: string;
  hash: string;
  at: number;
  tokenSpent: boolean;
  generation: number;
}

/** One for each inbox that was written to. */
export interface PacedTarget {
  sessionId: string;
  tokens: number;
  lastRefill: number;
  sentInBurst: number;
  burstStartedAt: number;
  bodies: PacedRecord[];
  /** Counts the sessions that have had this inbox. */
  generation: number;
}

/** Who was written to last stands last. */
const targets = new Map<string, PacedTarget>();

export type Pacing = { kind: 'go' } | { kind: 'wait'; seconds: number } | { kind: 'repeated' };

/** Takes what the message costs, if it may go out now. */
export function spendSendToken(
  path: string,
  sessionId: string,
  { messageId, text }: { messageId: string; text: string },
  now = performance.now(),
): Pacing {
  const { refillPerSecond, repeatWindowMs, globalBucketCapacity } = PEER_ADMISSION_LIMITS;
  const target = pacedTargetFor(path, sessionId, now);
  refill(target, now);
  target.bodies = target.bodies.filter(({ at }) => now - at < repeatWindowMs);
  const hash = createHash('sha256').update(text).digest('base64');
  if (target.bodies.some(body => body.hash === hash)) return { kind: 'repeated' };
  if (target.tokens < 1) {
    return { kind: 'wait', seconds: Math.ceil((1 - target.tokens) / refillPerSecond) };
  }
  if (now - target.burstStartedAt >= BURST_MS) {
    Object.assign(target, { sentInBurst: 0, burstStartedAt: now });
  }
  // Receipts give tokens back, which must not lead to an endless attempt.
  if (target.sentInBurst >= globalBucketCapacity) {
    const left = target.burstStartedAt + BURST_MS - now;
    return { kind: 'wait', seconds: Math.ceil(left / 1_000) };
  }
  target.tokens--;
  target.sentInBurst++;
  const { generation } = target;
  const id = canonicalizeMsgId(messageId);
  target.bodies.push({ messageId: id, hash, at: now, tokenSpent: true, generation });
  return { kind: 'go' };
}

const BURST_MS = 60_000;

export function pacedTargetFor(path: string, sessionId: string, now: number): PacedTarget {
  const known = targets.get(path);
  targets.delete(path);
  if (known?.sessionId === sessionId) {
    targets.set(path, known);
    return known;
  }
  while (targets.size >= MAX_PACED_TARGETS) evictOne(now);
  const target: PacedTarget = {
    sessionId,
    tokens: PEER_ADMISSION_LIMITS.bucketCapacity,
    lastRefill: now,
    sentInBurst: 0,
    burstStartedAt: now,
    bodies: [],
    generation: known ? known.generation + 1 : 0,
  };
  targets.set(path, target);
  return target;
}

const MAX_PACED_TARGETS = 256;

/** Of a full bucket nothing is lost. */
function evictOne(now: number): void {
  const full = [...targets].find(([, target]) => {
    refill(target, now);
    return target.tokens >= PEER_ADMISSION_LIMITS.bucketCapacity;
  });
  const [path] = full ?? [...targets][0] ?? [];
  if (path !== undefined) targets.delete(path);
}

function refill(target: PacedTarget, now: number): void {
  const { refillPerSecond, bucketCapacity } = PEER_ADMISSION_LIMITS;
  const added = (Math.max(0, now - target.lastRefill) / 1_000) * refillPerSecond;
  target.tokens = Math.min(bucketCapacity, target.tokens + added);
  target.lastRefill = now;
}

/** It was not read: nothing is spent, and the same text may go out again. */
export function refundSendPacerMessage(path: string, messageId: string): void {
  refund(path, messageId, { forgetsBody: true });
}

/** It was read and cost nothing; the same text would be a repetition. */
export function refundSendPacerToken(path: string, messageId: string): void {
  refund(path, messageId, { forgetsBody: false });
}

/** It has cost its token, and the same text may go out again. */
export function forgetPacedBody(path: string, messageId: string): void {
  const target = targets.get(path);
  const id = canonicalizeMsgId(messageId);
  if (target) target.bodies = target.bodies.filter(body => body.messageId !== id);
}

/** It never went out. */
export function refundPacedMessage(path: string, messageId: string): void {
  refund(path, messageId, { forgetsBody: true, decrementBurst: true });
}

function refund(
  path: string,
  messageId: string,
  { forgetsBody, decrementBurst }: { forgetsBody: boolean; decrementBurst?: boolean },
): void {
  const target = targets.get(path);
  const id = canonicalizeMsgId(messageId);
  const record = target?.bodies.find(body => body.messageId === id);
  if (!target || !record) return;
  refundPacedRecord(target, record, decrementBurst);
  if (forgetsBody) forgetPacedBody(path, messageId);
}

export function refundPacedRecord(
  target: PacedTarget,
  record: PacedRecord,
  decrementBurst = false,
): void {
  if (!record.tokenSpent) return;
  record.tokenSpent = false;
  if (decrementBurst) target.sentInBurst = Math.max(0, target.sentInBurst - 1);
  // The session that it was meant for is gone, and the bucket is that of another one.
  if (record.generation !== target.generation) return;
  target.tokens = Math.min(PEER_ADMISSION_LIMITS.bucketCapacity, target.tokens + 1);
}
