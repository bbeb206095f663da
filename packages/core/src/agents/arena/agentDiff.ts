/** What one agent of an arena has changed. */
import type { GitWorktreeService } from '../../git/worktrees/gitWorktreeService.ts';

export interface DiffSummary {
  /** Paths from the top of the repository. */
  files: string[];
  additions: number;
  deletions: number;
}

export interface AgentDiff {
  diff: string;
  /** Missing when git could not tell. */
  diffSummary?: DiffSummary;
}

export async function readAgentDiff(
  service: GitWorktreeService,
  worktreePath: string,
): Promise<AgentDiff> {
  const [diff, diffSummary] = await Promise.all([
    service.getWorktreeDiff(worktreePath),
    service.getWorktreeDiffSummary(worktreePath),
  ]);
  return { diff, ...(diffSummary && { diffSummary }) };
}

/**
 * Read from the lines of a diff, for a result without a summary. Git writes unusual names in another form
 * there, so this is second best.
 */
export function summarizeDiff(diff: string): DiffSummary {
  const lines = diff.split('\n');
  return {
    files: lines.flatMap(line => readChangedPath(line) ?? []),
    additions: lines.filter(line => line.startsWith('+') && !line.startsWith('+++')).length,
    deletions: lines.filter(line => line.startsWith('-') && !line.startsWith('---')).length,
  };
}

function readChangedPath(line: string): string | undefined {
  if (!line.startsWith('diff --git a/')) return undefined;
  const separator = line.lastIndexOf(' b/');
  return (separator < 0 ? '' : line.slice(separator + 3)) || undefined;
}
