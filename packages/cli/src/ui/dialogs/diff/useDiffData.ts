/*
 * Reads the statistics and the hunks of a folder side by side and gives them to a component as one
 * state with a loading mark. An effect starts the reading again when the folder or its trust
 * changes, and a flag of each run keeps late answers out. Failures go to the debug log and leave
 * empty data, so the caller gets no exception.
 */
import type { DiffHunk } from '@tarn-code/core/git/diffParser';
import { fetchGitDiff, fetchGitDiffHunks, type GitDiff } from '@tarn-code/core/git/gitDiff';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { useEffect, useState } from 'react';

export interface DiffData {
  result: GitDiff | undefined;
  hunks: ReadonlyMap<string, readonly DiffHunk[]>;
  loading: boolean;
}

/** The changes in a folder since the last commit. Loaded anew for another folder. */
export function useDiffData(directory: string | undefined, isTrusted: boolean): DiffData {
  // Loading is set from the first drawing on, before the effect has run, so missing data is not
  // taken for a result.
  const [data, setData] = useState<DiffData>({ ...NOTHING, loading: directory !== undefined });
  useEffect(() => {
    let isCurrent = true;
    const show = (next: DiffData) => {
      if (isCurrent) setData(next);
    };
    if (directory === undefined) show(NOTHING);
    else {
      show({ ...NOTHING, loading: true });
      load(directory, isTrusted).then(show, error => {
        log.debug('useDiffData pipeline failed: ', error);
        show(NOTHING);
      });
    }
    return () => {
      isCurrent = false;
    };
  }, [directory, isTrusted]);
  return data;
}

const NOTHING: DiffData = { result: undefined, hunks: new Map(), loading: false };

async function load(directory: string, isTrusted: boolean): Promise<DiffData> {
  // Each reading catches its own error; otherwise Promise.all would reject at the first failure
  // and the other result would be lost.
  const [result, hunks] = await Promise.all([
    fetchGitDiff(directory, { isTrusted }).catch(error => {
      log.debug('fetchGitDiff failed: ', error);
      return null;
    }),
    fetchGitDiffHunks(directory, { isTrusted }).catch(error => {
      log.debug('fetchGitDiffHunks failed: ', error);
      return new Map<string, DiffHunk[]>();
    }),
  ]);
  return { result: result ?? undefined, hunks, loading: false };
}

const log = createDebugLogger('DIFF');
