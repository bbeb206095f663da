import { statSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { readOutputTail } from '../execution/outputText.ts';

/**
 * A server says its address, or why it can't start, right after its start. The answer to its start
 * tells that, and the next call finds the server up.
 */
export async function readFirstOutput(
  outputPath: string,
  hasEnded: () => boolean,
  signal: AbortSignal,
): Promise<string> {
  const end = Date.now() + LONGEST_WAIT_MS;
  let size = 0;
  let quietSince = Date.now();
  while (!hasEnded() && !signal.aborted && Date.now() < end) {
    await delay(STEP_MS);
    const now = statSync(outputPath, { throwIfNoEntry: false })?.size ?? 0;
    if (now !== size) quietSince = Date.now();
    else if (size > 0 && Date.now() - quietSince >= QUIET_MS) break;
    size = now;
  }
  const tail = readOutputTail(outputPath);
  return tail && 'text' in tail ? tail.text : '';
}

const STEP_MS = 50;
const QUIET_MS = 500;
const LONGEST_WAIT_MS = 2_000;
