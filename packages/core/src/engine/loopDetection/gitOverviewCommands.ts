/** Commands that only look over a repository: asked again and again, they give the same answer. */
import { readGitCall } from '../../shell/lines/gitOptions.ts';
import { readStartedPrograms, type StartedProgram } from '../../shell/lines/startedPrograms.ts';

export function isGitOverviewInspectionCommand(commandLine: string): boolean {
  if (!/git/i.test(commandLine)) return false;
  const programs = readStartedPrograms(commandLine);
  return programs.length > 0 && programs.every(isOverview);
}

/** Of `git diff`, the arguments after it: without a path, the difference is one of everything. */
export function isOverviewGitDiff(diffArguments: string): boolean {
  const tokens = diffArguments.split(/\s+/).filter(Boolean);
  const separator = tokens.indexOf('--');
  if (separator >= 0 && separator < tokens.length - 1) return false;
  const named = separator < 0 ? tokens : tokens.slice(0, separator);
  return named.every(token => token.startsWith('-') || isRevision(token));
}

function isOverview({ name, words }: StartedProgram): boolean {
  const args = words.slice(1);
  const [subcommand = '', ...rest] = args.slice(readGitCall(args).subcommand);
  if (name !== 'git' || !/^(?:status|diff|ls-files)$/i.test(subcommand)) return false;
  return subcommand.toLowerCase() !== 'diff' || isOverviewGitDiff(rest.join(' '));
}

/** A branch could also be a path; only names that are hardly ever one count. */
function isRevision(token: string): boolean {
  return token.split(/\.{2,3}/).every(end => end === '' || REVISION.test(end));
}

const REVISION =
  /^(?:(?:origin\/|upstream\/)?(?:HEAD|main|master|develop|trunk)|@|[0-9a-f]{7,40})(?:[~^]\d*|@\{[^}]*\})*$/i;
