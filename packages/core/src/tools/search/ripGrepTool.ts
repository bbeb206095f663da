/*
 * Runs a text search through ripgrep and turns the printed records into lines with absolute paths.
 * `search` builds the arguments from the place, `run` starts the process and may start it again
 * without git rules, `readMatches` parses the output, and `dropIgnored` holds the matches against
 * the ignore rules once more. Matches printed before a failure are still used. An error that
 * consists only of unreadable paths is handed on as a list of them. Both long loops give way to
 * the event loop now and then.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { Config } from '../../config/config.ts';
import {
  normalizeTarnCustomIgnoreFileNames,
  TARN_IGNORE_FILE_NAME,
} from '../../files/ignoreFileNames.ts';
import { createIgnoreCheck, type SearchedPlace } from '../../files/search/searchedFiles.ts';
import { TarnIgnoreParser } from '../../files/tarnIgnoreParser.ts';
import { RipgrepRuntimeRecoveryEvent } from '../../telemetry/events/toolEvents.ts';
import { logRipgrepRuntimeRecovery } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import type { TelemetryConfig } from '../../telemetry/telemetryConfig.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { hasEndlessRulesAbove, hasEndlessRulesBelow, isEndless } from './endlessRules.ts';
import { describeFoundLine, type FoundLine } from './foundLines.ts';
import { GrepInvocation, type GrepParams, GrepTool, type SearchOutcome } from './grepInvocation.ts';
import { type RipgrepResult, runRipgrep } from './ripgrepRunner.ts';
import { findIgnoreRoot, type SearchConfig } from './searchScope.ts';

export type RipGrepConfig = SearchConfig & TelemetryConfig & Pick<Config, 'getUseBuiltinRipgrep'>;

export class RipGrepTool extends GrepTool<RipGrepConfig> {
  protected createInvocation(params: GrepParams): GrepToolInvocation {
    return new GrepToolInvocation(this.config, params);
  }
}

export class GrepToolInvocation extends GrepInvocation {
  /**
   * Kept under the wider type, which telemetry and the choice of the ripgrep program need.
   */
  private readonly ripgrepConfig: RipGrepConfig;

  constructor(config: RipGrepConfig, params: GrepParams) {
    super(config, params);
    this.ripgrepConfig = config;
  }

  getIgnoreRootForSearchPath(searchPath: string): string | undefined {
    return findIgnoreRoot(this.config, searchPath);
  }

  /**
   * Keeps the order of the lines. A path is judged once per call and a root's rules are loaded
   * once, so 50 matches in one file cost one judgement.
   */
  filterTarnIgnoredMatches<Line extends { filePath: string }>(
    lines: readonly Line[],
    searchPaths: readonly string[],
    resolvedPathCache: Map<string, string>,
    customIgnoreFiles: readonly string[],
  ): Line[] {
    // These two maps last for one call, while `resolvedPathCache` belongs to the caller and can
    // serve several.
    const rules = new Map<string, (file: string) => boolean>();
    const verdicts = new Map<string, boolean>();
    const judge = (filePath: string): boolean => {
      const file = toAbsoluteResultPath(filePath, searchPaths, resolvedPathCache);
      const root = this.getIgnoreRootForSearchPath(file);
      // Without a root there are no rules to hold the file against, so it stays visible.
      if (root === undefined) return false;
      const isIgnored = rules.get(root) ?? new TarnIgnoreParser(root, customIgnoreFiles).look();
      rules.set(root, isIgnored);
      return isIgnored(file);
    };
    return lines.filter(({ filePath }) => {
      // It has to be `??`: false is a verdict too, and `||` would judge each visible file again
      // for every line.
      const verdict = verdicts.get(filePath) ?? judge(filePath);
      verdicts.set(filePath, verdict);
      return !verdict;
    });
  }

  logRipgrepRuntimeRecovery({ recovery, incomplete, error }: Partial<RipgrepResult>): void {
    if (!recovery?.failureKind) return;
    // Passes over a failure that had no effect: no second run, nothing missing and no error.
    if (!recovery.retryTriggered && !incomplete && !error) return;
    const event = new RipgrepRuntimeRecoveryEvent({
      selection_mode: recovery.selectionMode,
      retry_triggered: recovery.retryTriggered,
      retry_succeeded: recovery.retrySucceeded,
      failure_kind: recovery.failureKind,
    });
    reportSafely(() => logRipgrepRuntimeRecovery(this.ripgrepConfig, event));
  }

  protected async search(
    place: SearchedPlace,
    pattern: string,
    signal: AbortSignal,
  ): Promise<SearchOutcome> {
    const { glob } = this.params;
    // The process needs a folder to run in. For a single file that is the one around it, and
    // printed relative paths are resolved against the same folder.
    const folder = place.isFolder ? place.path : path.dirname(place.path);
    // `-e` keeps a pattern such as `-v` from being read as an option, and `--` does the same for
    // the path. New options must therefore go before these.
    const args = [
      ...FIXED_ARGS,
      ...chooseIgnoreArgs(place, folder),
      ...(glob && place.isFolder ? [`--glob=${glob}`] : []),
      '-e',
      pattern,
      '--',
      place.path,
    ];
    const result = await this.run(args, folder, signal);
    this.logRipgrepRuntimeRecovery(result);

    // Runs before the error is looked at, because a failed run may have printed matches as well.
    const lines = await this.dropIgnored(await readMatches(result.stdout, pattern), place, folder);
    const unreadable = findUnreadablePaths(result.error, place.path);
    // The outcome has either the unreadable paths or the error, not both. After a run without
    // failure the error is undefined.
    return unreadable ? { lines, unreadable } : { lines, error: result.error };
  }

  /**
   * Starts ripgrep and, if it is still busy after two seconds, looks for endless rules below the
   * folder. When there are some, the run is ended and a second one does without git rules.
   */
  private async run(
    args: readonly string[],
    folder: string,
    signal: AbortSignal,
  ): Promise<RipgrepResult> {
    const useBuiltin = this.ripgrepConfig.getUseBuiltinRipgrep();
    // `stuck` ends ripgrep and `end` ends the look for rules. They are separate because either can
    // finish first.
    const stuck = new AbortController();
    const end = new AbortController();
    const timer = setTimeout(async () => {
      if (await hasEndlessRulesBelow(folder, end.signal)) stuck.abort();
    }, SLOW_MS);
    const either = AbortSignal.any([signal, stuck.signal]);
    const result = await runRipgrep(args, either, useBuiltin, folder).finally(() => {
      // Clearing the timer covers a run that ends within two seconds, and `end` covers one that
      // ends during the look. Both also happen when the run throws.
      clearTimeout(timer);
      end.abort();
    });
    // The caller's abort wins: then no second run starts, even if the first was stuck.
    if (!stuck.signal.aborted || signal.aborted) return result;
    // Gets `signal` alone. `stuck` is already aborted here, so `either` would end this run at
    // once.
    return await runRipgrep([WITHOUT_GIT_RULES, ...args], signal, useBuiltin, folder);
  }

  /** A pattern for names makes ripgrep forget what is ignored. */
  private async dropIgnored(
    printed: readonly FoundLine[],
    place: SearchedPlace,
    folder: string,
  ): Promise<FoundLine[]> {
    const { respectTarnIgnore, customIgnoreFiles } = place;
    // The Tarn rules are switched off in this check because `filterTarnIgnoredMatches` applies
    // them in the loop below.
    const isIgnoredByGit = createIgnoreCheck({ ...place, respectTarnIgnore: false });
    // Shared by the batches, so a path that comes up again isn't looked for on the disk a second
    // time.
    const paths = new Map<string, string>();
    const kept: FoundLine[] = [];
    for (let start = 0; start < printed.length; start += LINES_AT_ONCE) {
      const lines = printed.slice(start, start + LINES_AT_ONCE);
      const visible = respectTarnIgnore
        ? this.filterTarnIgnoredMatches(lines, [folder], paths, customIgnoreFiles)
        : lines;
      for (const line of visible) {
        const filePath = toAbsoluteResultPath(line.filePath, [folder], paths);
        if (!isIgnoredByGit(filePath)) kept.push({ ...line, filePath });
      }
      await setImmediate();
    }
    return kept;
  }
}

/**
 * Nothing when more than that went wrong. Many projects have a folder of another user of the machine,
 * such as a database's: no search would ever be complete.
 */
function findUnreadablePaths(error: Error | undefined, searched: string): string[] | undefined {
  if (!error) return undefined;
  const lines = error.message.split('\n');
  const paths = lines.flatMap(line => UNREADABLE.exec(line)?.[1] ?? []);
  // A single line of another kind, such as a complaint about the pattern, makes the lengths
  // differ, and the error stays an error. So it does when the searched place itself can't be read,
  // as nothing was searched then.
  return paths.length === lines.length && !paths.includes(searched) ? paths : undefined;
}

/** Not permitted, gone, or denied, by the numbers of all platforms. */
const UNREADABLE = /^rg: (.+): .{1,100} \(os error (?:1|2|5|13)\)$/;

/** There may be 100,000, and key presses must get through. */
const LINES_AT_ONCE = 1_000;

/** Only the rules that all other tools know count, so that a file is ignored everywhere or nowhere. */
const FIXED_ARGS = [
  '--json',
  '--no-config',
  '--hidden',
  '--glob=!.git',
  '--no-require-git',
  '--engine=auto',
  '--crlf',
  '--no-ignore-dot',
  '--no-ignore-global',
];

/** The matches are held against the rules again. */
const WITHOUT_GIT_RULES = '--no-ignore-vcs';
/**
 * A search that ends sooner is spared the look through the folders below.
 */
const SLOW_MS = 2_000;

function chooseIgnoreArgs(place: SearchedPlace, folder: string): string[] {
  const args: string[] = [];
  // Endless rules above the folder are found before the start; those below are looked for only
  // when the search proves slow, in `run`.
  if (!place.respectGitIgnore || hasEndlessRulesAbove(folder)) args.push(WITHOUT_GIT_RULES);
  // Without a repository the rules of the folders above, such as the home folder, mean others.
  else if (!isInRepository(place.path)) args.push('--no-ignore-parent');
  // The matches are checked for these again. But what is not even opened costs no time.
  if (place.respectTarnIgnore && place.path === place.ignoreRoot) {
    // Only when the search starts at the ignore root, because ripgrep takes the patterns of an
    // `--ignore-file` relative to the folder it runs in.
    const names = normalizeTarnCustomIgnoreFileNames(place.customIgnoreFiles);
    for (const name of [TARN_IGNORE_FILE_NAME, ...names]) {
      const file = path.join(place.path, name);
      if (existsSync(file) && !isEndless(file)) args.push(`--ignore-file=${file}`);
    }
  }
  return args;
}

function isInRepository(target: string): boolean {
  // The top folder is its own parent, which ends the climb. In a worktree `.git` is a file, and
  // the test for existence accepts that too.
  const parent = path.dirname(target);
  return existsSync(path.join(target, '.git')) || (parent !== target && isInRepository(parent));
}

/** As printed: one JSON record a line. A run that was ended may have left half of one. */
async function readMatches(stdout: string, pattern: string): Promise<FoundLine[]> {
  const lines: FoundLine[] = [];
  // Moves through the text by position, so that no array of all records has to exist beside it.
  let start = 0;
  for (let count = 1; start < stdout.length; count++) {
    const end = stdout.indexOf('\n', start);
    const record = stdout.slice(start, end < 0 ? stdout.length : end);
    start = end < 0 ? stdout.length : end + 1;
    // Records of other types, such as the summary, are dropped by their first characters, without
    // the cost of parsing.
    if (!record.startsWith(MATCH_START)) continue;
    const match = parseJson(record);
    const found = isRipgrepJsonMatch(match) && toFoundLine(match.data, pattern);
    if (found) lines.push(found);
    if (count % LINES_AT_ONCE === 0) await setImmediate();
  }
  return lines;
}

/**
 * Relies on ripgrep writing the type first and without spaces.
 */
const MATCH_START = '{"type":"match"';

/** Text that is no valid UTF-8 comes as bytes, in Base64. */
type RipgrepText = { text: string } | { bytes: string };

/**
 * `isRipgrepJsonMatch` doesn't check `lines` and `submatches`, so code that reads them must cope
 * with their absence.
 */
export interface RipgrepJsonMatch {
  type: 'match';
  data: {
    path: RipgrepText;
    line_number: number;
    lines?: RipgrepText;
    submatches?: Array<{ start: number }>;
  };
}

export function isRipgrepJsonMatch(value: unknown): value is RipgrepJsonMatch {
  // `Object` makes an empty object of null and undefined, so each step down can read fields from a
  // value of any shape without throwing.
  const { type, data }: Record<string, unknown> = Object(value);
  const { path: file, line_number: line }: Record<string, unknown> = Object(data);
  const { text, bytes }: Record<string, unknown> = Object(file);
  const hasPath = typeof text === 'string' || typeof bytes === 'string';
  return type === 'match' && hasPath && typeof line === 'number';
}

function toFoundLine(
  { path: file, line_number: line, lines, submatches }: RipgrepJsonMatch['data'],
  pattern: string,
): FoundLine | undefined {
  const whole = lines ? decodeRipgrepText(lines) : '';
  const text = describeFoundLine(whole, findStart(whole, submatches), pattern);
  // A line for which `describeFoundLine` gives no text is left out of the matches.
  return text === undefined ? undefined : { filePath: decodeRipgrepText(file), line, text };
}

/** ripgrep counts bytes. */
function findStart(text: string, [first]: ReadonlyArray<{ start: number }> = []): number {
  // Equal lengths mean one byte for each character, so the offset can be used as it is.
  if (!first || text.length === Buffer.byteLength(text)) return first?.start ?? 0;
  // In `é=x` the `x` starts at byte 3. The three bytes before it decode to `é=`, so the answer is
  // 2.
  return Buffer.from(text).toString('utf8', 0, first.start).length;
}

function decodeRipgrepText(value: RipgrepText): string {
  return 'text' in value ? value.text : Buffer.from(value.bytes, 'base64').toString('utf8');
}

/** The first of the searched folders in which the path exists decides. */
export function toAbsoluteResultPath(
  filePath: string,
  searchPaths: readonly string[],
  cache: Map<string, string>,
): string {
  // The key is the printed path alone, so one cache must only serve calls with the same
  // `searchPaths`.
  const known = cache.get(filePath);
  if (known !== undefined) return known;
  const resolved = resolveResultPath(filePath, searchPaths);
  cache.set(filePath, resolved);
  return resolved;
}

function resolveResultPath(filePath: string, searchPaths: readonly string[]): string {
  // A path with a drive letter counts as absolute on other platforms as well, where
  // `path.isAbsolute` would say no.
  if (path.isAbsolute(filePath) || path.win32.isAbsolute(filePath)) return filePath;
  const candidates = searchPaths.map(searchPath => path.resolve(searchPath, filePath));
  // If the path exists in none of the folders the first one is taken, and without folders it stays
  // as printed.
  return candidates.find(candidate => existsSync(candidate)) ?? candidates[0] ?? filePath;
}
