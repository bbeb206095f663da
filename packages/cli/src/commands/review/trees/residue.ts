/** What lies in a review's worktree and does not belong to the change, such as the output of a build. */
import { listGit } from '@tarn-code/core/git/strictGit';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import type { PlanReport } from '../diff/planTypes.ts';
import { readFilters } from './readFilters.ts';

export interface WorktreeResidue {
  paths: string[];
  /**
   * Counted before the list is cut: 25 files give 20 paths and a total of 25.
   */
  total: number;
  /** Why nothing could be measured. */
  unmeasured?: string;
}

export function worktreeResidueOf({
  worktreePath,
  headSha,
}: Pick<PlanReport, 'worktreePath' | 'headSha'>): WorktreeResidue {
  if (!worktreePath) return { paths: [], total: 0 };
  // A full object id in lower case is required, so a short id, a branch name or a missing value
  // ends with a reason instead of a clean-looking zero.
  if (!/^[\da-f]{40,64}$/.test(headSha ?? '')) {
    return {
      paths: [],
      total: 0,
      unmeasured:
        'the plan carries no usable record of the fetched head sha — every worktree-mode fetch writes one, so its absence means tampering or corruption, and measuring without it would certify whichever index the .git gitfile names',
    };
  }
  const tree = getRealPath(worktreePath);
  const variables = readFilters(tree);
  // Comparing with the commit instead of the index also shows edits that were staged or committed
  // on top of it.
  const changed = listGit(
    tree,
    ['diff', '--name-only', '--no-ext-diff', '-z', `${headSha}`, '--'],
    {
      variables,
    },
  );
  // Untracked files are missing from the diff, hence this second query. Files that match an ignore
  // rule are not counted.
  const added = listGit(tree, ['ls-files', '--others', '--exclude-standard', '-z'], { variables });
  if (!changed || !added) return { paths: [], total: 0, unmeasured: 'git could not list them' };
  const paths = [...changed, ...added];
  return { paths: paths.slice(0, RESIDUE_PATH_CAP), total: paths.length };
}

const RESIDUE_PATH_CAP = 20;
