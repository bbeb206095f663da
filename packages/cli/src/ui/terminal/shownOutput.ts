/**
 * Whether the user can have seen what was written. Over a connection that stands still, keys arrive that he
 * has pressed in front of an older screen. A terminal does one thing after the other: its answer to a
 * question comes once all that was written before is drawn, and behind the keys from before that.
 */
import { writeToTerminal } from './consolePatch.ts';
import { afterReading } from './queryLimit.ts';

/** One behind a slow connection needs as long for its first answer. */
export const FIRST_ANSWER_LIMIT_MS = 2000;

let answers = false;
let firstAsked: number | undefined;

/** Has the terminal say what it is, as every one does. Other questions may stand in front. */
export function askForAttributes(before = ''): void {
  firstAsked ??= performance.now();
  writeToTerminal(`${before}\x1b[c`);
}

/** Whether the text, as it comes from the terminal, holds its answer to the query. */
export function hasAttributes(received: string): boolean {
  const isThere = /\x1b\[\?[\d;]*c/.test(received);
  if (isThere) answers = true;
  return isThere;
}

/**
 * Runs when all that was written so far is shown, unless the given function is called before. A terminal that
 * has not answered in time since it was first asked is not waited for.
 */
export function whenShown(stdin: NodeJS.ReadStream, act: () => void): () => void {
  const now = performance.now();
  const restMs = (firstAsked ?? now) + FIRST_ANSWER_LIMIT_MS - now;
  const isTerminal = process.stdin.isTTY && process.stdout.isTTY;
  if (!isTerminal || (!answers && restMs <= 0)) {
    act();
    return () => {};
  }
  let received = '';
  // Only looks: whoever reads the input drops the answer from it.
  const look = (data: Buffer | string) => {
    received = received.slice(-MAX_ANSWER_LENGTH) + data.toString('latin1');
    if (hasAttributes(received)) end();
  };
  const end = () => {
    stop();
    act();
  };
  const stopWaiting = answers ? () => {} : afterReading(restMs, end);
  const stop = () => {
    stdin.off('data', look);
    stopWaiting();
  };
  stdin.on('data', look);
  askForAttributes();
  return stop;
}

const MAX_ANSWER_LENGTH = 100;
