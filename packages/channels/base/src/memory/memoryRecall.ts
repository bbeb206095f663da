/** Picks the entries of a memory that have to do with a message, by the words that both share. */
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { type MemoryEntry, normalizeMemoryText } from './memoryDocument.ts';

interface RecallCandidate {
  entry: MemoryEntry;
  entryTerms: ReadonlySet<string>;
  /**
   * Of the normalized text, in code points. It decides whether an entry is short enough to be told
   * without a shared word.
   */
  normalizedLength: number;
}

export type RecallIndex = readonly RecallCandidate[];

export function createChannelMemoryRecallIndex(entries: readonly MemoryEntry[]): RecallIndex {
  return entries.map(entry => {
    const normalized = normalizeMemoryText(entry.text);
    return {
      entry: { ...entry },
      entryTerms: terms(normalized),
      normalizedLength: [...normalized].length,
    };
  });
}

/** The best first; then short ones, which cost little and may matter all the same. */
export function selectRelevantChannelMemoryFromIndex(
  message: string,
  index: RecallIndex,
): MemoryEntry[] {
  // Has to be normalized like the entries, or equal words would not meet.
  const wanted = terms(normalizeMemoryText(message));
  const scored = index.map(candidate => ({
    ...candidate,
    score: [...candidate.entryTerms].filter(term => wanted.has(term)).length,
  }));
  // The score counts different shared terms, not how often they occur. The sort is stable, so
  // entries with equal scores keep their order in the memory.
  const relevant = scored.filter(({ score }) => score > 0).sort((a, b) => b.score - a.score);
  const short = scored.filter(
    ({ score, normalizedLength }) =>
      score === 0 && normalizedLength <= CHANNEL_MEMORY_RECALL_FALLBACK_CODE_POINTS,
  );
  const selected: MemoryEntry[] = [];
  let left = CHANNEL_MEMORY_RECALL_MAX_CODE_POINTS;
  for (const { entry, score } of [...relevant, ...short]) {
    if (selected.length === CHANNEL_MEMORY_RECALL_MAX_ENTRIES) break;
    const size = [...entry.text].length;
    // An entry that doesn't fit is passed over, and shorter ones after it are still tried. With
    // 300 code points left, one of 400 is skipped and one of 200 taken.
    if (size <= left) {
      selected.push(entry);
      left -= size;
    } else if (score > 0 && selected.length === 0) {
      // Nothing has been taken yet, so the full 2,000 code points are left. The best match is cut
      // to them and not dropped.
      return [{ ...entry, text: truncateCodePoints(entry.text, left) }];
    }
  }
  return selected;
}

/** Words and numbers; pairs of characters where a script puts no blanks between its words. */
export function terms(normalized: string): Set<string> {
  const found = new Set<string>();
  for (const [run] of normalized.matchAll(TERM_RUN_PATTERN)) {
    const characters = [...run];
    // A run holds one script only, so its first character tells the kind. What none of the five
    // patterns knows can only be Hangul.
    const kind = SCRIPTS.find(([, pattern]) => pattern.test(characters[0] ?? ''))?.[0] ?? 'hangul';
    if (kind === 'latin' || kind === 'number') {
      // Single letters and digits say too little: "v2 release" gives just "latin:release".
      if (characters.length > 1) found.add(`${kind}:${run}`);
      continue;
    }
    // A run of three characters gives two overlapping pairs, and a single character gives none.
    for (let at = 1; at < characters.length; at++) {
      found.add(`${kind}:${characters[at - 1]}${characters[at]}`);
    }
  }
  return found;
}

const TERM_RUN_PATTERN =
  /\p{Script=Latin}+|\p{Nd}+|\p{Script=Han}+|\p{Script=Hiragana}+|\p{Script=Katakana}+|\p{Script=Hangul}+/gu;
/**
 * Without the "g" flag, test() keeps no position between calls, so these patterns can be shared.
 */
const SCRIPTS: ReadonlyArray<readonly [string, RegExp]> = [
  ['latin', /^\p{Script=Latin}/u],
  ['number', /^\p{Nd}/u],
  ['han', /^\p{Script=Han}/u],
  ['hiragana', /^\p{Script=Hiragana}/u],
  ['katakana', /^\p{Script=Katakana}/u],
];
const CHANNEL_MEMORY_RECALL_MAX_ENTRIES = 8;
const CHANNEL_MEMORY_RECALL_MAX_CODE_POINTS = 2_000;
const CHANNEL_MEMORY_RECALL_FALLBACK_CODE_POINTS = 80;
