import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';
import { DaemonDrainingError } from './conversationRuntimeErrors.ts';

/** Lets what has begun come to its end, and nothing new begin, before another daemon takes over. */
export class ConversationRuntimeActivityGate {
  private sealed = false;
  private active = 0;
  private drained: Deferred<void> | undefined;

  async run<Result>(task: () => Promise<Result>): Promise<Result> {
    if (this.sealed) throw new DaemonDrainingError();
    this.active++;
    try {
      return await task();
    } finally {
      this.active--;
      if (this.active === 0) this.drained?.resolve();
    }
  }

  async sealAndWait(): Promise<void> {
    this.sealed = true;
    if (this.active === 0) return;
    this.drained ??= createDeferred();
    await this.drained.promise;
  }
}
