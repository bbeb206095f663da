/*
 * Runs the text search on a worker thread and hands its lines to the shared grep code, which
 * filters and words them. The pattern is compiled here first, so a faulty one never starts a
 * thread. The thread sends lines in batches and then `end`; a time limit, a size limit or an abort
 * can finish the search sooner, and the thread is terminated in every case.
 */
import type { SearchedPlace } from '../../files/search/searchedFiles.ts';
import { startWorker } from '../../runtime/workerFiles.ts';
import { getUsedKeys } from '../../secrets/usedKeys.ts';
import { getErrorMessage, normalizeError } from '../../utils/errors/errors.ts';
import type { ToolResult } from '../base/toolTypes.ts';
import type { FallbackGrepMessage, FallbackGrepTask } from './fallbackGrepWorker.ts';
import type { FoundLine } from './foundLines.ts';
import { GrepInvocation, type GrepParams, GrepTool, type SearchOutcome } from './grepInvocation.ts';
import { compileSearchPattern } from './searchPattern.ts';
import type { SearchConfig } from './searchScope.ts';

/** Searches without ripgrep. */
export class FallbackGrepTool extends GrepTool<SearchConfig> {
  protected createInvocation(params: GrepParams): GrepToolInvocation {
    return new GrepToolInvocation(this.config, params);
  }
}

export class GrepToolInvocation extends GrepInvocation {
  override async execute(signal: AbortSignal): Promise<ToolResult> {
    const result = await super.execute(signal);
    // The flag belongs to the module, so the advice comes once for all invocations together and
    // not once for each.
    if (process.platform !== 'android' || hasAdvised) return result;
    hasAdvised = true;
    return { ...result, returnDisplay: `${result.returnDisplay} ${INSTALL_ADVICE}` };
  }

  protected async search(
    place: SearchedPlace,
    pattern: string,
    signal: AbortSignal,
  ): Promise<SearchOutcome> {
    const { glob } = this.params;
    try {
      // The result is thrown away, as the thread compiles the pattern again. A fault is returned
      // and not thrown, since `execute` of the base class reads its message to decide on a second
      // search for the plain text.
      compileSearchPattern(pattern, true);
    } catch (error) {
      return { lines: [], error: new Error(getErrorMessage(error)) };
    }
    return await searchOnThread({ place, pattern, glob, usedKeys: getUsedKeys() }, signal);
  }
}

let hasAdvised = false;
const INSTALL_ADVICE = 'Searches are faster with ripgrep: pkg install ripgrep';

/** What was found before the thread had to be ended still counts. */
async function searchOnThread(
  workerData: FallbackGrepTask,
  signal: AbortSignal,
): Promise<SearchOutcome> {
  const worker = await startWorker('fallbackGrepWorker', { workerData });
  const lines: FoundLine[] = [];
  let length = 0;
  let timer: NodeJS.Timeout | undefined;
  let cancel = () => {};
  try {
    // The first call of `end` settles this and later ones do nothing, so the exit that follows a
    // finished search is no error. It never rejects: a failure becomes a value beside the lines.
    const error = await new Promise<Error | undefined>(end => {
      cancel = () => end(undefined);
      // A signal that was aborted before would not fire the event any more.
      if (signal.aborted) cancel();
      signal.addEventListener('abort', cancel);
      timer = setTimeout(() => end(new Error('It took longer than 20 seconds.')), TIMEOUT_MS);
      worker.on('error', problem => end(normalizeError(problem)));
      worker.on('exit', () => end(new Error('The search thread ended early.')));
      worker.on('message', (message: FallbackGrepMessage) => {
        if (message === 'end') return end(undefined);
        for (const line of message) {
          lines.push(line);
          length += line.text.length;
        }
        // Looked at after a whole message, so the lines of the last one stay in even when they
        // pass the limit.
        if (length > MAX_LENGTH) end(new Error('There was more than 20 MiB of matching lines.'));
      });
    });
    return { lines, error };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
    await worker.terminate();
  }
}

const TIMEOUT_MS = 20_000;
const MAX_LENGTH = 20 * 1024 * 1024;
