/*
 * Gives one way to search a fixed list, whether the matcher runs in this thread or on a worker.
 * Creating a handle picks a transport by the size of the list, then waits for its `ready` promise
 * under a time limit; a transport that fails or is too slow is disposed of before the error goes
 * on to the caller. Both transports let searches be asked for before they are ready, and both
 * reject new searches once disposed of. On the worker side, answers find their callers by request
 * number.
 */
import type { Worker } from 'node:worker_threads';
import type { AsyncFzf, AsyncFzfOptions } from 'fzf';
import { startWorker } from '../../runtime/workerFiles.ts';
import { normalizeError } from '../../utils/errors/errors.ts';
import type { FuzzyAnswer, FuzzyRequest } from './fuzzyWorker.ts';

export type MatcherOptions = AsyncFzfOptions<string>;

/** How one matcher is reached. */
export interface MatcherTransport {
  /** Fails when the matcher could not be built. */
  ready: Promise<void>;
  find(pattern: string, limit?: number): Promise<string[]>;
  dispose(): void;
}

export type TransportFactory = (
  files: readonly string[],
  options: MatcherOptions,
) => MatcherTransport | Promise<MatcherTransport>;

/** Finds rows of one fixed list; a large one is searched on a thread of its own. */
export class FzfWorkerHandle {
  private readonly transport: MatcherTransport;

  private constructor(transport: MatcherTransport) {
    this.transport = transport;
  }

  /** The list must not be changed afterwards. */
  static async create(
    files: readonly string[],
    options: MatcherOptions = {},
    createTransport: TransportFactory = chooseTransport,
  ): Promise<FzfWorkerHandle> {
    const transport = await createTransport(files, options);
    // A tenth of a millisecond for each row, but at least ten seconds: 50,000 rows get 10,000 ms,
    // 200,000 rows get 20,000 ms.
    const timeoutMs = Math.max(MIN_READY_TIMEOUT_MS, files.length / 10);
    let timer: NodeJS.Timeout | undefined;
    const tooLate = new Promise<never>((_, reject) => {
      const message = `fzf worker init timed out after ${timeoutMs}ms (${files.length} files)`;
      timer = setTimeout(() => reject(new Error(message)), timeoutMs);
    });
    try {
      // The time limit covers only the building of the matcher, since the transport itself was
      // awaited before the timer started.
      await Promise.race([transport.ready, tooLate]);
      return new FzfWorkerHandle(transport);
    } catch (error) {
      transport.dispose();
      throw error;
    } finally {
      // A timer left running would keep the process alive until it fires.
      clearTimeout(timer);
    }
  }

  /** The best matches first. */
  find(pattern: string, limit?: number): Promise<string[]> {
    return this.transport.find(pattern, limit);
  }

  dispose(): void {
    this.transport.dispose();
  }
}

const MIN_READY_TIMEOUT_MS = 10_000;
export const WORKER_THRESHOLD = 20_000;

async function chooseTransport(
  files: readonly string[],
  options: MatcherOptions,
): Promise<MatcherTransport> {
  // A list of exactly 20,000 rows already goes to a worker. When no worker can be started, the
  // search falls back to this thread instead of failing.
  if (files.length >= WORKER_THRESHOLD) {
    const worker = await startWorker('fuzzyWorker').catch(() => undefined);
    if (worker) return createWorkerTransport(worker, files, options);
  }
  return createInProcessTransport(files, options);
}

export function createInProcessTransport(
  files: readonly string[],
  options: MatcherOptions,
): MatcherTransport {
  // Building starts at once and is not awaited here; if it fails, both `ready` and every search
  // made before disposal reject with that error.
  const building = buildMatcher(files, options);
  building.catch(() => {});
  let matcher: Promise<AsyncFzf<readonly string[]>> | undefined = building;
  /** The library gives up a search when the next one begins. */
  let last: Promise<unknown> = building.catch(() => {});
  return {
    ready: building.then(() => {}),
    find(pattern, limit) {
      const found = last.then(async () => {
        // Checked when the search gets its turn, not when it was asked for, so disposing also
        // fails the searches that still wait in the queue.
        if (!matcher) throw new Error('fzf not initialized');
        const entries = await (await matcher).find(pattern);
        return entries.slice(0, limit).map(({ item }) => item);
      });
      // The queue goes on after a failed search; only its own caller sees the error.
      last = found.catch(() => {});
      return found;
    },
    dispose() {
      matcher = undefined;
    },
  };
}

async function buildMatcher(files: readonly string[], options: MatcherOptions) {
  const { AsyncFzf } = await import('fzf');
  return new AsyncFzf(files, options);
}

function createWorkerTransport(
  worker: Worker,
  files: readonly string[],
  options: MatcherOptions,
): MatcherTransport {
  // Searches that were sent and not yet answered, by request number.
  const waiting = new Map<number, Settlement<string[]>>();
  let start: Settlement<void> | undefined;
  const ready = new Promise<void>((resolve, reject) => {
    start = { resolve, reject };
  });
  // A rejection that comes before anybody listens to `ready` would otherwise count as unhandled
  // and could end the process.
  ready.catch(() => {});
  let lastId = 0;
  let failure: Error | undefined;
  const fail = (error: Error) => {
    // The first reason is kept: when an error is followed by the exit of the thread, callers still
    // see the error.
    failure ??= error;
    start?.reject(failure);
    for (const search of waiting.values()) search.reject(failure);
    waiting.clear();
  };
  const send = (request: FuzzyRequest) => worker.postMessage(request);
  const settle = (id: number) => {
    // Gives nothing for a number that is no longer waiting, so an answer that arrives after `fail`
    // has emptied the map is ignored.
    const search = waiting.get(id);
    waiting.delete(id);
    return search;
  };

  // The search alone must not keep the program alive.
  worker.unref();
  worker.on('error', error => fail(normalizeError(error)));
  worker.on('exit', () => fail(new Error('fzf not initialized')));
  worker.on('message', (answer: FuzzyAnswer) => {
    switch (answer.type) {
      case 'ready':
        return start?.resolve();
      case 'init-error':
        return fail(new Error(answer.message));
      case 'result':
        return settle(answer.reqId)?.resolve(answer.items.map(({ item }) => item));
      case 'find-error':
        return settle(answer.reqId)?.reject(new Error(answer.message));
    }
  });
  // Posted before any search can be, and messages keep their order, so the worker has its list
  // when the first search arrives.
  send({ type: 'init', files: [...files], options });

  return {
    ready,
    find(pattern, limit) {
      if (failure) return Promise.reject(failure);
      const reqId = ++lastId;
      send({ type: 'find', reqId, pattern, ...(limit !== undefined && { limit }) });
      // Registering after sending is early enough, because an answer can only be delivered once
      // the running code has finished.
      return new Promise((resolve, reject) => waiting.set(reqId, { resolve, reject }));
    },
    dispose() {
      if (!failure) send({ type: 'dispose' });
      // Open searches are rejected right away instead of when the thread exits. As the failure is
      // now set, a second call sends nothing.
      fail(new Error('fzf not initialized'));
    },
  };
}

interface Settlement<Result> {
  resolve: (result: Result) => void;
  reject: (error: Error) => void;
}
