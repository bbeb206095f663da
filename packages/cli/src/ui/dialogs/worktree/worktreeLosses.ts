/*
 * Judges and words what a worktree's removal would destroy, where an undefined value means that it
 * could not be counted.
 */
import {
  nameIgnoredFiles,
  type WorktreeLosses,
} from '@tarn-code/core/git/worktrees/worktreeLosses';
import { t } from '../../../i18n/translate.ts';

export function hasNoLosses({ changes, commits, ignored }: WorktreeLosses): boolean {
  // Strict comparisons keep unknown values from counting as zero.
  return changes === 0 && commits === 0 && ignored?.length === 0;
}

/** What would be gone with a worktree, in one line. */
export function describeWorktreeLosses(losses: WorktreeLosses): string {
  if (hasNoLosses(losses)) return t('Nothing in it would be lost.');
  const show = (count: number | undefined) => (count === undefined ? '?' : String(count));
  const counts = t('Uncommitted changes: {{changes}}. Commits on no other branch: {{commits}}.', {
    changes: show(losses.changes),
    commits: show(losses.commits),
  });
  // An empty list adds no sentence, an unknown one adds "?". Two changes, unknown commits and no
  // ignored files give "Uncommitted changes: 2. Commits on no other branch: ?."
  const { ignored } = losses;
  if (ignored?.length === 0) return counts;
  const files = ignored ? `${ignored.length} (${nameIgnoredFiles(ignored)})` : '?';
  return `${counts} ${t('Files that git ignores: {{files}}.', { files })}`;
}
