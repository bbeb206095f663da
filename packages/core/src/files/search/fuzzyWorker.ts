/** Finds files by a typed pattern, on a thread of its own: in a large project it takes too long. */
import { parentPort } from 'node:worker_threads';
import { AsyncFzf, type AsyncFzfOptions } from 'fzf';
import { getErrorMessage } from '../../utils/errors/errors.ts';

export type FuzzyRequest =
  | { type: 'init'; files: string[]; options?: AsyncFzfOptions<string> }
  | { type: 'find'; reqId: number; pattern: string; limit?: number }
  | { type: 'dispose' };

export type FuzzyAnswer =
  | { type: 'ready' }
  | { type: 'init-error'; message: string }
  | { type: 'result'; reqId: number; items: Array<{ item: string }> }
  | { type: 'find-error'; reqId: number; message: string };

if (!parentPort) throw new Error('The fuzzy file search runs on a worker thread only.');
const port = parentPort;

interface Matcher {
  find(pattern: string): Promise<ReadonlyArray<{ item: string }>>;
}

let matcher: Matcher | undefined;

// Requests are taken in the order they were posted. One without a known type tag is dropped with
// no answer, so a sender must not wait for it.
port.on('message', (message: unknown) => {
  if (!isRequest(message)) return;
  if (message.type === 'init') init(message);
  else if (message.type === 'find') void find(message);
  else {
    matcher = undefined;
    // The open port is what keeps the thread running; once it is closed, the thread ends by itself
    // with code 0.
    port.close();
  }
});

function init({ files, options }: Extract<FuzzyRequest, { type: 'init' }>): void {
  try {
    // The assignment happens only after the matcher was built, so a list that makes the library
    // throw leaves the earlier matcher in use.
    matcher = createMatcher(files, options);
    answer({ type: 'ready' });
  } catch (error) {
    answer({ type: 'init-error', message: getErrorMessage(error) });
  }
}

/** The library gives up a search when the next one begins, so they wait for each other. */
function createMatcher(files: string[], options: AsyncFzfOptions<string> = {}): Matcher {
  const fzf = new AsyncFzf(files, options);
  let last: Promise<unknown> = Promise.resolve();
  return {
    find(pattern) {
      // The call to the library waits until the previous search has settled; the caller still gets
      // the outcome of its own search.
      const found = last.then(() => fzf.find(pattern));
      // The failure is swallowed for the queue only. Without this, one failed search would make
      // every later one fail, too.
      last = found.catch(() => {});
      return found;
    },
  };
}

async function find(request: Extract<FuzzyRequest, { type: 'find' }>): Promise<void> {
  const { reqId, pattern, limit } = request;
  try {
    if (!matcher) throw new Error('The fuzzy matcher is not initialized.');
    // The variable is read before anything is awaited, so an init that arrives later does not
    // change the list this search runs on.
    const found = await matcher.find(pattern);
    // Without a limit `slice` keeps all rows, and with 0 it keeps none. The library's entries also
    // carry scores and positions, which are left out of the message.
    const items = found.slice(0, limit).map(({ item }) => ({ item }));
    answer({ type: 'result', reqId, items });
  } catch (error) {
    answer({ type: 'find-error', reqId, message: getErrorMessage(error) });
  }
}

function answer(message: FuzzyAnswer): void {
  port.postMessage(message);
}

/**
 * Only the tag is tested, not the other fields: an init with `files: null` passes here and fails
 * in `init`, which answers with an error.
 */
function isRequest(message: unknown): message is FuzzyRequest {
  return (
    typeof message === 'object' &&
    message !== null &&
    'type' in message &&
    (message.type === 'init' || message.type === 'find' || message.type === 'dispose')
  );
}
