import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { MemoryMutation } from './memoryIntentClassifier.ts';

/** Changes of a memory that wait for the "yes" of their member. The last one of each counts, for a minute. */
export class PendingMutations {
  private readonly waiting = new Map<string, { mutation: MemoryMutation; expiresAt: number }>();
  /** Those whose question is still being sent. */
  private readonly deliveries = new Map<string, MemoryMutation>();

  /** Fails when the question did not arrive. Then nothing waits. */
  async deliver(
    envelope: ChannelEnvelope,
    mutation: MemoryMutation,
    send: () => Promise<void>,
  ): Promise<void> {
    for (const [key, { expiresAt }] of this.waiting) {
      if (expiresAt <= Date.now()) this.waiting.delete(key);
    }
    const key = makeKey(envelope);
    this.waiting.delete(key);
    this.deliveries.set(key, mutation);
    try {
      await send();
      const isLast = this.deliveries.get(key) === mutation;
      if (isLast) this.waiting.set(key, { mutation, expiresAt: Date.now() + WAITING_MS });
    } finally {
      if (this.deliveries.get(key) === mutation) this.deliveries.delete(key);
    }
  }

  has(envelope: ChannelEnvelope): boolean {
    const found = this.waiting.get(makeKey(envelope));
    return found !== undefined && found.expiresAt > Date.now();
  }

  take(envelope: ChannelEnvelope): MemoryMutation | undefined {
    const key = makeKey(envelope);
    const found = this.waiting.get(key);
    this.waiting.delete(key);
    return found && found.expiresAt > Date.now() ? found.mutation : undefined;
  }
}

function makeKey({ chatId, threadId, senderId }: ChannelEnvelope): string {
  return JSON.stringify([chatId, threadId, senderId]);
}

const WAITING_MS = 60_000;
