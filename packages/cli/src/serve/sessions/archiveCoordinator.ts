import { SessionArchivingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';

/** Orders what closes, moves or deletes sessions, for all ways by which clients ask for it. */
export const archiveCoordinator = hostedService(
  'holds on sessions',
  (_daemon: ServeDaemon) => new ArchiveCoordinator(),
);

export class ArchiveCoordinator {
  private readonly queues = new Map<string, Hold[]>();

  /** Nothing else happens to these sessions meanwhile. */
  runExclusiveMany<Result>(
    sessionIds: readonly string[],
    work: () => Promise<Result>,
  ): Promise<Result> {
    return this.run(sessionIds, true, work);
  }

  /** They stay where they are meanwhile; others may work with them, too. */
  runSharedMany<Result>(
    sessionIds: readonly string[],
    work: () => Promise<Result>,
  ): Promise<Result> {
    return this.run(sessionIds, false, work);
  }

  /** For work that can't wait. */
  assertNotTransitioning(sessionId: string): void {
    if (this.queues.get(sessionId)?.some(({ isExclusive }) => isExclusive)) {
      throw new SessionArchivingError(sessionId);
    }
  }

  /** All places in the queues are taken in one step, so two callers never wait for each other. */
  private async run<Result>(
    sessionIds: readonly string[],
    isExclusive: boolean,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const { promise: released, resolve: release } = createDeferred<void>();
    const hold: Hold = { isExclusive, released };
    const ids = new Set(sessionIds);
    const before: Hold[] = [];
    for (const id of ids) {
      const queue = this.queues.get(id) ?? [];
      before.push(...queue.filter(other => isExclusive || other.isExclusive));
      this.queues.set(id, [...queue, hold]);
    }
    try {
      await Promise.all(before.map(other => other.released));
      return await work();
    } finally {
      for (const id of ids) this.leave(id, hold);
      release();
    }
  }

  private leave(sessionId: string, hold: Hold): void {
    const rest = this.queues.get(sessionId)?.filter(other => other !== hold) ?? [];
    if (rest.length > 0) this.queues.set(sessionId, rest);
    else this.queues.delete(sessionId);
  }
}

interface Hold {
  isExclusive: boolean;
  released: Promise<void>;
}
