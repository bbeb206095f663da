/** What a user types behind `/review`. */

import { pullRequestKey } from '@tarn-code/core/git/platforms/pullRequestKeys';
import { parsePRReference } from '@tarn-code/core/git/worktrees/worktreeNames';
import type { ReviewEffort } from '../diff/planTypes.ts';
import { asEffort, readLastReviewEffort, writeLastReviewEffort } from './effortMemory.ts';
import { fileTarget, localTarget, pullRequestTarget } from './reviewPaths.ts';
import { operatorReviewSettings } from './reviewSettings.ts';
import { ArgumentError } from './stepArguments.ts';

/**
 * Turns the text behind `/review` into a target, an effort and switches. The text is cut into
 * tokens, options are taken out, the first word left becomes the target and the others the wish.
 * When no effort was named but one is remembered, the same text is parsed again with it, so the
 * order of precedence stands in one place. Options and addresses that can't be understood end in
 * an ArgumentError.
 */
export type ReviewTarget =
  | { type: 'pr-number'; number: number }
  | { type: 'pr-url'; number: number; url: string }
  | { type: 'file'; path: string }
  | { type: 'local' };

export interface ReviewArguments {
  target: ReviewTarget;
  effort: ReviewEffort;
  /** Post the review. */
  comment: boolean;
  /** Go on with a review that was broken off. */
  resume: boolean;
  /** What else the user has typed, such as "look at the locking". */
  wish?: string;
  severityFloor?: string;
}

export interface ReviewDefaults {
  effort?: string;
  comment: boolean;
  severityFloor?: string;
  /**
   * Filled in for the second parse by parseReviewArgsWithMemory; reviewDefaultsFromSettings leaves
   * it out.
   */
  lastUsedEffort?: ReviewEffort;
}

export function reviewDefaultsFromSettings(): ReviewDefaults {
  const { effort, comment, severityFloor } = operatorReviewSettings();
  // `auto` in any spelling of its letters counts as not set, like an empty text. The key is then
  // left out, so that an effort can still follow from the target.
  const isSet = (value: string | undefined) => value && value.toLowerCase() !== 'auto';
  return {
    comment,
    ...(effort && isSet(effort) && { effort }),
    ...(severityFloor && isSet(severityFloor) && { severityFloor }),
  };
}

/** An effort that the user names holds for the project until he names another one. */
export function parseReviewArgsWithMemory(
  raw: string,
  defaults: ReviewDefaults,
  effortPath: string,
): ReviewArguments {
  const { explicitEffort, ...parsed } = parseReviewArgs(raw, defaults);
  if (explicitEffort) {
    writeLastReviewEffort(effortPath, explicitEffort, parsed.effort);
    return parsed;
  }
  const lastUsedEffort = readLastReviewEffort(effortPath);
  if (!lastUsedEffort) return parsed;
  // The remembered effort ranks below the option but above the setting, which is decided inside of
  // parseReviewArgs.
  const { explicitEffort: _, ...again } = parseReviewArgs(raw, { ...defaults, lastUsedEffort });
  return again;
}

function parseReviewArgs(
  raw: string,
  defaults: ReviewDefaults,
): ReviewArguments & { explicitEffort?: ReviewEffort } {
  const words: string[] = [];
  const flags = new Set<string>();
  let explicitEffort: ReviewEffort | undefined;
  const tokens = tokenizeArgs(raw);
  for (let index = 0; index < tokens.length; index++) {
    const token = tokens[index] ?? '';
    // `--effort=high` gives `--effort` and `high`. Without a `=` the value is undefined, and only
    // then is the next token used up, so `--effort=` doesn't swallow the word behind it.
    const [name = '', value] = token.startsWith('--') ? token.split(/=(.*)/s, 2) : [token];
    if (name === '--effort') {
      explicitEffort = readEffort(value ?? tokens[++index]);
    } else if (FLAGS.has(token)) flags.add(token);
    else if (token.startsWith('-')) {
      // Flags are compared as whole tokens, so `--comment=true` ends here. So does a quoted word
      // such as "-x", since its quotes are gone by now.
      throw new ArgumentError(
        `parse-args: unknown option ${JSON.stringify(token)}. /review takes --effort <level>, --comment and --resume.`,
      );
    } else if (token !== '') words.push(token);
  }
  const [word, ...wish] = words;
  const target = readTarget(word);
  // The last resort: `7` gives medium, a path or no word at all gives low. A setting that asEffort
  // doesn't know falls through to it, whereas a wrong option has already thrown.
  const usual = target.type === 'pr-number' || target.type === 'pr-url' ? 'medium' : 'low';
  const { lastUsedEffort, severityFloor } = defaults;
  return {
    target,
    effort: explicitEffort ?? lastUsedEffort ?? asEffort(defaults.effort) ?? usual,
    comment: flags.has('--comment') || defaults.comment,
    resume: flags.has('--resume'),
    ...(wish.length > 0 && { wish: wish.join(' ') }),
    ...(severityFloor && { severityFloor }),
    ...(explicitEffort && { explicitEffort }),
  };
}

const FLAGS: ReadonlySet<string> = new Set(['--comment', '--resume']);

function readEffort(value: string | undefined): ReviewEffort {
  const level = asEffort(value);
  if (level) return level;
  throw new ArgumentError(
    `parse-args: --effort must be low, medium or high, got ${JSON.stringify(value ?? '')}`,
  );
}

/** `7`, `#7`, the address of a pull request, or a path. */
export function readTarget(word: string | undefined): ReviewTarget {
  if (word === undefined) return { type: 'local' };
  const number = parsePRReference(/^\d+$/.test(word) ? `#${word}` : word);
  // An address has to yield its number below or fail; it is never taken for a path.
  if (!/^https?:\/\//i.test(word)) {
    return number === null ? { type: 'file', path: word } : { type: 'pr-number', number };
  }
  const found = pullRequestKey(word)?.number ?? readMergeRequest(word);
  if (found !== undefined) return { type: 'pr-url', number: found, url: word };
  throw new ArgumentError(`parse-args: ${word} is no address of a pull request`);
}

/** `https://host/group/sub/app/merge_requests/7`. */
function readMergeRequest(address: string): number | undefined {
  // The number must fill its segment and not begin with a zero: `/merge_requests/7/diffs` gives 7,
  // while `/merge_requests/07` and `/merge_requests/7a` give nothing.
  const digits = /\/(?:-\/)?merge_requests?\/([1-9]\d*)(?:[/?#]|$)/.exec(address)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

/** The name of a target in the files of its review. */
export function nameTarget(target: ReviewTarget): string {
  if (target.type === 'local') return localTarget();
  if (target.type === 'file') return fileTarget('file', target.path);
  // `#7` and an address of pull request 7 both become `pr-7`, so they share their files.
  return pullRequestTarget(target.number);
}

/** Like a shell, but nothing is special inside of quotes. */
export function tokenizeArgs(raw: string): string[] {
  const tokens: string[] = [];
  let [token, quote, hasQuotes] = ['', '', false];
  const end = () => {
    // Without hasQuotes, a quoted empty text would vanish like the gap between two spaces.
    if (token !== '' || hasQuotes) tokens.push(token);
    [token, hasQuotes] = ['', false];
  };
  for (const character of raw) {
    // Only the same quote character ends a quote, and quotes don't end a token: `a"b c"d` becomes
    // the single token `ab cd`.
    if (quote !== '') {
      if (character === quote) quote = '';
      else token += character;
    } else if (character === '"' || character === "'") [quote, hasQuotes] = [character, true];
    else if (/\s/.test(character)) end();
    else token += character;
  }
  // No whitespace need follow the last token. A quote left open isn't refused; it runs to the end
  // of the text.
  end();
  return tokens;
}
