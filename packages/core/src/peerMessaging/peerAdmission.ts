/** Keeps one sender, or all of them together, from filling the conversation. */
import { createHash } from 'node:crypto';
import type { PeerOrigin } from './peerAuthentication.ts';
import { canonicalizeMsgId, type DropReason, type PeerUserFrame } from './peerFrames.ts';

/** A sender keeps to the first two by itself, so that a well-behaved one is never turned away. */
export const PEER_ADMISSION_LIMITS = {
  bucketCapacity: 5,
  refillPerSecond: 1 / 5,
  globalBucketCapacity: 20,
  globalRefillPerSecond: 4 / 5,
  /** As long the same text counts as a repetition. */
  repeatWindowMs: 10 * 60 * 1_000,
  maxSenders: 256,
};

interface SenderMeter {
  tokens: number;
  lastRefill: number;
  bodies: Array<{ hash: string; messageId: string; at: number }>;
}

export interface PeerAdmissionOptions {
  now?: () => number;
  limits?: Partial<typeof PEER_ADMISSION_LIMITS>;
}

export class PeerAdmission {
  private readonly now: () => number;
  private readonly limits: typeof PEER_ADMISSION_LIMITS;
  /** Who has written last stands last. */
  private readonly senders = new Map<string, SenderMeter>();
  private globalTokens: number;
  private globalRefill: number;

  constructor({ now = () => performance.now(), limits }: PeerAdmissionOptions = {}) {
    this.now = now;
    this.limits = { ...PEER_ADMISSION_LIMITS, ...limits };
    this.globalTokens = this.limits.globalBucketCapacity;
    this.globalRefill = now();
  }

  /** A message that is turned away costs its sender nothing. */
  admit(
    senderKey: string,
    { msgId, message }: PeerUserFrame,
  ): 'admitted' | Exclude<DropReason, 'queue-full'> {
    const now = this.now();
    const meter = this.refill(senderKey, now);
    // Asked first: whoever floods must not make us read all of it.
    if (meter.tokens < 1 || this.globalTokens < 1) return 'rate-limited';
    const hash = createHash('sha256').update(message.content).digest('base64');
    meter.bodies = meter.bodies.filter(({ at }) => now - at < this.limits.repeatWindowMs);
    if (meter.bodies.some(body => body.hash === hash)) return 'duplicate';
    meter.tokens--;
    this.globalTokens--;
    meter.bodies.push({ hash, messageId: canonicalizeMsgId(msgId), at: now });
    return 'admitted';
  }

  /** The same text may come again. */
  forgetMessage(senderKey: string, messageId: string): void {
    const meter = this.senders.get(senderKey);
    if (!meter) return;
    const id = canonicalizeMsgId(messageId);
    meter.bodies = meter.bodies.filter(body => body.messageId !== id);
  }

  /** For a new conversation. */
  reset(): void {
    this.senders.clear();
    this.globalTokens = this.limits.globalBucketCapacity;
    this.globalRefill = this.now();
  }

  private refill(senderKey: string, now: number): SenderMeter {
    const { limits, senders } = this;
    const add = (tokens: number, since: number, perSecond: number, capacity: number) =>
      Math.min(capacity, tokens + (Math.max(0, now - since) / 1_000) * perSecond);
    this.globalTokens = add(
      this.globalTokens,
      this.globalRefill,
      limits.globalRefillPerSecond,
      limits.globalBucketCapacity,
    );
    this.globalRefill = now;
    const meter = senders.get(senderKey) ?? {
      tokens: limits.bucketCapacity,
      lastRefill: now,
      bodies: [],
    };
    meter.tokens = add(
      meter.tokens,
      meter.lastRefill,
      limits.refillPerSecond,
      limits.bucketCapacity,
    );
    meter.lastRefill = now;
    senders.delete(senderKey);
    senders.set(senderKey, meter);
    // All of them together have a bucket, so a sender wins nothing by new names.
    for (const key of senders.keys()) {
      if (senders.size <= limits.maxSenders) break;
      senders.delete(key);
    }
    return meter;
  }
}

export function peerSenderKey({ from = '' }: PeerUserFrame, origin: PeerOrigin): string {
  if (origin.controller) return `controller:${origin.controller.id}`;
  return `${origin.selfSent ? 'own' : 'peer'}:${from.slice(0, MAX_SENDER_KEY_CHARS)}`;
}

export const MAX_SENDER_KEY_CHARS = 256;
