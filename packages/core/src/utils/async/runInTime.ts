import { closeSync, openSync } from 'node:fs';
import { devNull } from 'node:os';
import { type Context, createContext, runInContext } from 'node:vm';
import { readMember } from '../json/members.ts';

export class OutOfTimeError extends Error {
  override readonly name = 'OutOfTimeError';
}

/**
 * For work that may take years, such as an unlucky regular expression. Nothing else of this process runs
 * meanwhile, not even its timers; only a script of its own can be stopped.
 */
export function runInTime<Result>(work: () => Result, limitMs: number): Result {
  assertFreeHandles();
  const results: Result[] = [];
  // Making one takes longer than most of the work.
  context ??= createContext({});
  const outerRun = context['run'];
  context['run'] = () => void results.push(work());
  try {
    runInContext('run()', context, { timeout: limitMs });
  } catch (error) {
    // Made in the other context, it is no `Error` of this one.
    if (readMember(error, 'code') !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error;
    throw new OutOfTimeError(`Given up after ${limitMs} ms.`);
  } finally {
    context['run'] = outerRun;
  }
  return results[0]!;
}

let context: Context | undefined;

/** The watch over the time needs some, and without them Node.js ends the whole process. */
function assertFreeHandles(): void {
  const handles: number[] = [];
  try {
    while (handles.length < NEEDED_HANDLES) handles.push(openSync(devNull, 'r'));
  } finally {
    for (const handle of handles) closeSync(handle);
  }
}

const NEEDED_HANDLES = 8;
