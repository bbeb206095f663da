import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';

/** Holds back messages while the agent is being replaced. Open at first. */
export class ReadinessGate {
  private closed: Deferred<void> | undefined;

  /** Nothing while it is open. */
  readonly current = (): Promise<void> | undefined => this.closed?.promise;

  block(): void {
    this.closed ??= createDeferred();
  }

  release(): void {
    this.closed?.resolve();
    this.closed = undefined;
  }
}
