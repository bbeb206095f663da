import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import type { WorkerOrder, WorkerReport } from './workerMessages.ts';

/** The daemon gives the agent the tools by which it makes loops; this process answers for them. */
export class LoopToolOffers {
  private readonly open = new Map<string, () => void>();
  private readonly report: (report: WorkerReport) => void;

  constructor(report: (report: WorkerReport) => void) {
    this.report = report;
  }

  /** Completes when the session has them, or when that takes too long. */
  readonly offer = async (sessionId: string): Promise<void> => {
    const settled = new Promise<void>(resolve => this.open.set(sessionId, resolve));
    this.report({ type: 'loop_tools', sessionId });
    await Promise.race([settled, delay(OFFER_TIMEOUT_MS).promise]);
    this.open.delete(sessionId);
  };

  take(order: WorkerOrder): void {
    if (order.type === 'loop_tools_settled') this.open.get(order.sessionId)?.();
  }
}

const OFFER_TIMEOUT_MS = 5_000;
