/** Finds out what a command line does with git and GitHub, without running it. */
import { createDebugLogger } from '../log/debugLogger.ts';
import { parseShellSegment, splitCommands } from '../shell/commands/commandSplitting.ts';
import {
  getCommandSegments,
  normalizeExecutableName,
  unwrapExecutionPrefixes,
} from '../shell/commands/commandWrappers.ts';

/** Offsets in the text of the command line. */
export interface SegmentRange {
  start: number;
  end: number;
}

export interface GitInvocation {
  subcommand?: string;
  /** It may work in another repository than that of the folder. */
  changesDirectory: boolean;
}

/** The first token is `git`. */
export function parseGitInvocation(tokens: readonly string[]): GitInvocation {
  let changesDirectory = false;
  for (let index = 1; index < tokens.length; index++) {
    const token = tokens[index] ?? '';
    if (GIT_OPTIONS_WITH_VALUE.has(token)) {
      const value = tokens[++index] ?? '';
      if (token === '-C') changesDirectory ||= !staysInPlace(value);
      else changesDirectory ||= REDIRECTING_OPTIONS.has(token);
    } else if (/^--(?:git-dir|work-tree)=/.test(token)) changesDirectory = true;
    else if (/^-C./.test(token)) changesDirectory ||= !staysInPlace(token.slice(2));
    else if (!token.startsWith('-')) return { subcommand: token, changesDirectory };
  }
  return { changesDirectory };
}

const GIT_OPTIONS_WITH_VALUE: ReadonlySet<string> = new Set([
  '-C',
  '-c',
  '--git-dir',
  '--work-tree',
  '--namespace',
  '--exec-path',
  '--super-prefix',
  '--config-env',
]);
const REDIRECTING_OPTIONS: ReadonlySet<string> = new Set(['--git-dir', '--work-tree']);

function staysInPlace(value: string): boolean {
  return /^(?:\.\/*)?$/.test(value);
}

/** For `cd` and `pushd`: whether the target may lie in another repository. */
export function cdTargetMayChangeRepo(tokens: readonly string[]): boolean {
  const target = tokens.slice(1).find(token => !token.startsWith('-'));
  return target === undefined || /^[/~]|\$|^\.\.$|^\.\.[/\\]|[/\\]\.\./.test(target);
}

/** Whether a line makes a commit, and whether that is certainly in the repository of the folder. */
export function gitCommitContext(command: string): {
  hasCommit: boolean;
  attributableInCwd: boolean;
} {
  let isElsewhere = false;
  const context = { hasCommit: false, attributableInCwd: false };
  for (const tokens of readSegments(getCommandSegments(command))) {
    const change = readGitStep(tokens);
    if (!change) continue;
    if (change.subcommand === 'commit') {
      context.hasCommit = true;
      if (!isElsewhere && !change.changesDirectory) context.attributableInCwd = true;
    } else if (!context.hasCommit) isElsewhere ||= change.changesDirectory;
  }
  return context;
}

/** Whether the first commit in the repository of the folder replaces the one before. */
export function isAmendCommit(command: string): boolean {
  let isElsewhere = false;
  for (const tokens of readSegments(getCommandSegments(command))) {
    const change = readGitStep(tokens);
    if (change?.subcommand === 'commit' && !isElsewhere && !change.changesDirectory) {
      return tokens.some(token => token === '--amend' || token.startsWith('--amend='));
    }
    isElsewhere ||= change?.changesDirectory ?? false;
  }
  return false;
}

/** The first commit that is certainly made in the repository of the folder. */
export function findAttributableCommitSegment(command: string): SegmentRange | null {
  let isElsewhere = false;
  for (const { tokens, range } of locateSegments(command, 'findAttributableCommitSegment')) {
    const change = readGitStep(tokens);
    if (change?.subcommand === 'commit' && !isElsewhere && !change.changesDirectory) return range;
    isElsewhere ||= change?.changesDirectory ?? false;
  }
  return null;
}

/** Where a pull request is opened, in whichever folder. */
export function findGhPrCreateSegment(command: string): SegmentRange | null {
  for (const { tokens, range } of locateSegments(command, 'findGhPrCreateSegment')) {
    if (normalizeExecutableName(tokens[0] ?? '') !== 'gh') continue;
    const [group, action] = parseGhInvocation(tokens);
    if (group === 'pr' && (action === 'create' || action === 'new')) return range;
  }
  return null;
}

/** What follows the options that every `gh` command takes. */
export function parseGhInvocation(tokens: readonly string[]): string[] {
  let index = 1;
  while (tokens[index]?.startsWith('-')) index += GH_OPTIONS_WITH_VALUE.has(tokens[index]!) ? 2 : 1;
  return tokens.slice(index);
}

const GH_OPTIONS_WITH_VALUE: ReadonlySet<string> = new Set(['--repo', '-R', '--hostname']);

/**
 * Estimates how many characters a commit has changed in each file, from what `--numstat` prints.
 */
export function parseNumstat(numstatOutput: string): Map<string, number> {
  const sizes = new Map<string, number>();
  for (const line of numstatOutput.split('\n')) {
    const [, added = '', removed = '', written = ''] = /^(\d+|-)\t(\d+|-)\t(.+)$/.exec(line) ?? [];
    if (!written) continue;
    // A renamed file counts under its new name.
    const joined = written.trim().replace(/\{[^{}]* => ([^{}]*)\}/g, '$1');
    const path = joined.slice(joined.includes(' => ') ? joined.indexOf(' => ') + 4 : 0);
    const isBinary = added === '-' && removed === '-';
    const size = isBinary
      ? BINARY_FILE_CHARACTERS
      : (Number(added) + Number(removed)) * CHARACTERS_PER_LINE;
    if (Number.isFinite(size)) sizes.set(path.replaceAll('//', '/'), size);
  }
  return sizes;
}

const BINARY_FILE_CHARACTERS = 1_024;
const CHARACTERS_PER_LINE = 40;

/** What a simple command has to do with git. Nothing when it can't matter. */
function readGitStep(tokens: readonly string[]): GitInvocation | undefined {
  switch (normalizeExecutableName(tokens[0] ?? '')) {
    case 'git':
      return parseGitInvocation(tokens);
    case 'cd':
    case 'pushd':
      return { changesDirectory: cdTargetMayChangeRepo(tokens) };
    case 'popd':
      return { changesDirectory: true };
    default:
      return undefined;
  }
}

function readSegments(segments: readonly string[]): string[][] {
  return segments.map(readTokens).filter(tokens => tokens.length > 0);
}

function readTokens(segment: string): string[] {
  return unwrapExecutionPrefixes(parseShellSegment(segment) ?? []);
}

function locateSegments(
  command: string,
  caller: string,
): Array<{ tokens: string[]; range: SegmentRange }> {
  let position = 0;
  return splitCommands(command).flatMap(segment => {
    const start = command.indexOf(segment, position);
    if (start < 0) {
      debugLogger.warn(
        `${caller}: cannot map segment "${segment.slice(0, 60)}" back to the original command (likely line-continuation / whitespace mismatch).`,
      );
      return [];
    }
    position = start + segment.length;
    const tokens = readTokens(segment);
    return tokens.length > 0 ? [{ tokens, range: { start, end: position } }] : [];
  });
}

const debugLogger = createDebugLogger('ATTRIBUTION');
