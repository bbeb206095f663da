/** Commands that only look over a repository: asked again and again, they give the same answer. */

export function isGitOverviewInspectionCommand(commandLine: string): boolean {
  const segments = commandLine
    .split(/&&|\|\||[;&|\n]/)
    .map(segment => segment.trim())
    .filter(Boolean);
  return segments.length > 0 && segments.every(isOverviewSegment);
}

/** Of `git diff`, the arguments after it: without a path, the difference is one of everything. */
export function isOverviewGitDiff(diffArguments: string): boolean {
  const tokens = diffArguments.split(/\s+/).filter(Boolean);
  const separator = tokens.indexOf('--');
  if (separator >= 0 && separator < tokens.length - 1) return false;
  const named = separator < 0 ? tokens : tokens.slice(0, separator);
  return named.every(token => token.startsWith('-') || isRevision(token));
}

function isOverviewSegment(segment: string): boolean {
  const match = OVERVIEW.exec(segment);
  if (!match) return false;
  const [, subcommand = '', rest = ''] = match;
  return subcommand.toLowerCase() !== 'diff' || isOverviewGitDiff(rest);
}

const OVERVIEW = /^git(?:\s+(?:-C\s+\S+|--no-pager))*\s+(status|diff|ls-files)(?![\w-])(.*)$/is;

/** A branch could also be a path; only names that are hardly ever one count. */
function isRevision(token: string): boolean {
  return token.split(/\.{2,3}/).every(end => end === '' || REVISION.test(end));
}

const REVISION =
  /^(?:(?:origin\/|upstream\/)?(?:HEAD|main|master|develop|trunk)|@|[0-9a-f]{7,40})(?:[~^]\d*|@\{[^}]*\})*$/i;
