/**
 * `.tarn/review-context.json` tells what has to be known about parts of a repository: which tests belong
 * to them, and what no test can prove. Its patterns name paths; they have rules of their own.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { RepositoryContext } from '../diff/planTypes.ts';
import { MAX_PATH_LENGTH, validateBoundedStringArray } from '../lib/validators.ts';

/**
 * Validates the manifest text and merges the entries whose patterns match a changed path into one
 * context for the plan. selectContext sends each entry through readContext before it filters, so a
 * malformed entry fails the call even if its paths match nothing. validateGlob refuses empty
 * segments and mixed `**`, and globMatches relies on that when it compares pattern and path
 * segment by segment. Nothing is kept between calls.
 */
export const CONTEXT_MANIFEST = '.tarn/review-context.json';

const PREFIX = 'repository context manifest ';
const TEXT_LISTS = [
  'domains',
  'recommendedTests',
  'requiredConfigurations',
  'unverifiedDimensions',
  'verificationNotes',
] as const;
const LISTS = [...TEXT_LISTS, 'relatedPaths'] as const;
const MAX_TEXT_CHARS = 500;
const MAX_CONTEXTS = 100;

/** Nothing when no part of the manifest speaks of these paths. */
export function selectContext(
  manifest: string,
  changed: readonly string[],
): RepositoryContext | undefined {
  const value = parseJson(manifest);
  if (!isRecord(value)) throw new Error(`${PREFIX}must be a JSON object`);
  const { label, contexts } = value;
  validateBoundedStringArray([label], 'label', 100, PREFIX);
  if (!Array.isArray(contexts) || contexts.length > MAX_CONTEXTS) {
    throw new Error(`${PREFIX}contexts is invalid`);
  }
  const parts = contexts.map(readContext);
  const matching = parts.filter(({ paths }) =>
    paths.some(pattern => changed.some(path => globMatches(pattern, path))),
  );
  // No match gives undefined, not empty lists; runRepoContext takes that as the sign to leave the
  // plan without a context.
  if (matching.length === 0) return undefined;
  // A Set keeps the first place of each text, so entries with [a, b] and [b, c] give [a, b, c].
  const collect = (name: (typeof LISTS)[number]) => [
    ...new Set(matching.flatMap(({ lists }) => lists[name])),
  ];
  return {
    label: String(label),
    domains: collect('domains'),
    relatedPaths: collect('relatedPaths'),
    recommendedTests: collect('recommendedTests'),
    requiredConfigurations: collect('requiredConfigurations'),
    unverifiedDimensions: collect('unverifiedDimensions'),
    verificationNotes: collect('verificationNotes'),
  };
}

function readContext(context: unknown) {
  if (!isRecord(context)) throw new Error(`${PREFIX}contexts is invalid`);
  const paths: unknown = context['paths'];
  validateGlobArray(paths, 'paths', true);
  const read = (name: (typeof LISTS)[number]): string[] => {
    // A list that is absent or null counts as empty; paths gets no such default.
    const list: unknown = context[name] ?? [];
    // Related paths are patterns too, but they may begin with a wildcard, because they do not
    // decide whether an entry applies.
    if (name === 'relatedPaths') validateGlobArray(list, name, false);
    else validateBoundedStringArray(list, name, MAX_TEXT_CHARS, PREFIX);
    return list;
  };
  const lists = {
    domains: read('domains'),
    relatedPaths: read('relatedPaths'),
    recommendedTests: read('recommendedTests'),
    requiredConfigurations: read('requiredConfigurations'),
    unverifiedDimensions: read('unverifiedDimensions'),
    verificationNotes: read('verificationNotes'),
  };
  return { paths, lists };
}

function validateGlobArray(
  value: unknown,
  field: string,
  needsFolder: boolean,
): asserts value is string[] {
  validateBoundedStringArray(value, field, MAX_PATH_LENGTH, PREFIX);
  for (const pattern of value) {
    validateGlob(pattern, field);
    if (needsFolder && /[*?]/.test(pattern.split('/')[0] ?? '')) {
      throw new Error(`${PREFIX}${field} requires a directory prefix`);
    }
  }
}

export function validateGlob(pattern: string, field: string): void {
  const segments = pattern.split('/');
  const isUnsafe =
    pattern.length > MAX_PATH_LENGTH ||
    /[\x00-\x1f\x7f-\x9f\\{}[\]()]|^(?:\/|!|[A-Za-z]:)/.test(pattern) ||
    segments.some(
      segment => ['', '.', '..'].includes(segment) || (segment !== '**' && segment.includes('**')),
    );
  if (isUnsafe) throw new Error(`${PREFIX}${field} contains unsafe glob`);
  // Whole segments are compared in lower case: `src/Build/x` is refused, `src/builder/x` is not.
  if (segments.some(segment => SKIPPED_FOLDERS.has(segment.toLowerCase()))) {
    throw new Error(`${PREFIX}${field} enters a skipped directory`);
  }
}

const SKIPPED_FOLDERS: ReadonlySet<string> = new Set(['.git', 'node_modules', 'dist', 'build']);

/** `**` stands for any number of folders, `*` and `?` for characters within one name. */
export function globMatches(pattern: string, path: string): boolean {
  const [wanted, given] = [pattern.split('/'), path.split('/')];
  // Remembers the answer for each pair of positions; with several `**` the same pair would
  // otherwise be tried again and again.
  const known = new Map<number, boolean>();
  const matches = (at: number, index: number): boolean => {
    if (at === wanted.length) return index === given.length;
    // The index runs from 0 to given.length, hence the width of one more: for a path of 3
    // segments, at 1 and index 2 give 4 + 2 = 6, which no other pair shares.
    const place = at * (given.length + 1) + index;
    const earlier = known.get(place);
    if (earlier !== undefined) return earlier;
    const segment = wanted[at] ?? '';
    const result =
      segment === '**'
        ? matches(at + 1, index) || (index < given.length && matches(at, index + 1))
        : index < given.length &&
          matchesName(segment, given[index] ?? '') &&
          matches(at + 1, index + 1);
    known.set(place, result);
    return result;
  };
  return matches(0, 0);
}

/** Goes back to the last `*` when something does not fit, so it takes no more than the product of both lengths. */
function matchesName(pattern: string, name: string): boolean {
  let [at, index, star, retry] = [0, 0, -1, 0];
  while (index < name.length) {
    if (pattern[at] === '*') [star, retry] = [at++, index];
    else if (pattern[at] === '?' || pattern[at] === name[index]) [at, index] = [at + 1, index + 1];
    else if (star >= 0) [at, index] = [star + 1, ++retry];
    else return false;
  }
  // What is left of the pattern may only be stars, which can stand for nothing: `a*` matches `a`,
  // `a?` does not.
  return /^\**$/.test(pattern.slice(at));
}
