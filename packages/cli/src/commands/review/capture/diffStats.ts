/** For platforms that count nothing themselves. */
export function computeDiffStats(diff: string): {
  additions: number;
  deletions: number;
  changedFiles: number;
} {
  const stats = { additions: 0, deletions: 0, changedFiles: 0 };
  // Keeps the --- and +++ lines of a file header out of the counts, while a removed line that
  // itself begins with dashes still counts inside a hunk.
  let isInHunk = false;
  for (const line of diff.split('\n')) {
    if (line.startsWith('diff --git')) {
      stats.changedFiles++;
      isInHunk = false;
    } else if (line.startsWith('@@')) isInHunk = true;
    else if (isInHunk && line.startsWith('+')) stats.additions++;
    else if (isInHunk && line.startsWith('-')) stats.deletions++;
  }
  return stats;
}
