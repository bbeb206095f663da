/** Commits that the agent itself has made. Only those may be amended without a question. */
const commits = new Set<string>();

export function recordSessionCommit(commitId: string): void {
  commits.add(commitId);
}

export function isSessionCommit(commitId: string): boolean {
  return commits.has(commitId);
}

export function hasSessionCommits(): boolean {
  return commits.size > 0;
}
