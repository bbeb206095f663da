import type { RequestHandler } from 'express';
import { boundedDiagnosticString } from '../http/sseFrames.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import {
  countSuppressed,
  createSuppressedCounts,
  type SuppressedCounts,
} from './accessLogCounts.ts';
import { isRefused } from './gate.ts';

/** Who has asked for what. The query of a request may hold a secret, so it is left out. */
export function createAccessLog(log: Pick<DaemonLog, 'info'>): RequestHandler {
  const report = (name: string) => (counts: SuppressedCounts) =>
    log.info(`more ${name} requests`, { ...counts });
  const answered = new AccessLines(MAX_ANSWERED, report('answered'));
  const refused = new AccessLines(MAX_REFUSED, report('refused'));
  return (request, response, next) => {
    const { method, path } = request;
    const startedAt = performance.now();
    response.once('close', () => {
      const { statusCode: status, headersSent } = response;
      const lines = isRefused(response) ? refused : answered;
      lines.add(status, () =>
        log.info(`${method} ${boundedDiagnosticString(path)}`, {
          status: headersSent ? status : 'client gone',
          durationMs: Math.round(performance.now() - startedAt),
          remoteAddress: request.socket.remoteAddress,
        }),
      );
    });
    next();
  };
}

/** So many lines a minute. The others are counted, and the counts told with the next request after it. */
export class AccessLines {
  private readonly limit: number;
  private readonly report: (counts: SuppressedCounts) => void;
  private counts = createSuppressedCounts();
  private minute = 0;
  private written = 0;

  constructor(limit: number, report: (counts: SuppressedCounts) => void) {
    this.limit = limit;
    this.report = report;
  }

  add(status: number, write: () => void, now = Date.now()): void {
    const minute = Math.floor(now / 60_000);
    if (minute !== this.minute) {
      if (this.counts.suppressed > 0) this.report(this.counts);
      this.counts = createSuppressedCounts();
      this.minute = minute;
      this.written = 0;
    }
    if (this.written++ < this.limit) write();
    else countSuppressed(this.counts, status);
  }
}

/** Pages ask every few seconds. */
const MAX_ANSWERED = 200;
/** A stranger who tries again and again must not fill the disk. */
const MAX_REFUSED = 20;
