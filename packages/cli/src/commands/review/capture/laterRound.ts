/** Of a change that was reviewed before: what is new, and what imports it. */
import { gitProbe } from '@tarn-code/core/git/strictGit';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { IncrementalReview } from '../diff/planTypes.ts';
import {
  assembleSections,
  type CommitProbe,
  type MergeBase,
  resolveIncrementalAnchor,
  selectNarrowing,
  widenScope,
} from './incrementalScope.ts';
import { readDiff } from './pullRequestTree.ts';
import type { TreeReader } from './treeReader.ts';

/**
 * Cuts the diff of a change down to what came after a commit that was already reviewed, widened by
 * files that depend on it. The anchor is settled first, with git asked through small probes.
 * Without a diff base, or when the new part cannot be matched with the whole, the full diff goes
 * back together with the incremental record, so the caller has something to review either way.
 */
export interface LaterRound {
  /** The commit that the round before has seen. */
  since: string;
  head: string;
  mergeBase: MergeBase;
  /** The diff of the whole change. */
  full: Buffer;
  readFile: TreeReader;
}

export function narrowToNews(
  root: string,
  { since, head, mergeBase, full, readFile }: LaterRound,
): { diff: Buffer; incremental: IncrementalReview } {
  const { incremental, diffBase } = resolveIncrementalAnchor(
    since,
    head,
    probeFor(root),
    mergeBase,
  );
  if (incremental.reason) {
    writeStderrLine(
      `NOTE: everything is reviewed again, since ${since} is no base for a shorter round (${incremental.reason}).`,
    );
  }
  if (diffBase === undefined) return { diff: full, incremental };
  const selection = selectNarrowing(full, readDiff(root, diffBase, head));
  if (!selection) {
    writeStderrLine('NOTE: everything is reviewed again: the new part does not fit the whole.');
    return { diff: full, incremental };
  }
  const { paths, scope } = widenScope(diffBase, selection, readFile);
  // When no sections can be put together the full diff stands in, but the scope is recorded all
  // the same.
  const diff = assembleSections(selection, paths) ?? full;
  return { diff, incremental: { ...incremental, scope } };
}

function probeFor(root: string): CommitProbe {
  // The suffix peels an annotated tag to its commit and fails for a tree or a blob.
  return {
    exists: commit => gitProbe(root, ['cat-file', '-e', `${commit}^{commit}`]).status === 0,
    resolve: commit => gitProbe(root, ['rev-parse', '--verify', `${commit}^{commit}`]).out,
    isAncestor: (ancestor, commit) =>
      gitProbe(root, ['merge-base', '--is-ancestor', ancestor, commit]).status === 0,
  };
}
