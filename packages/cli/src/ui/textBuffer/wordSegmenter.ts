/** Words as people see them. Chinese, Japanese and Korean are written without blanks between them. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { cpLen, cpSlice, toCodePoints } from '../../text/textWidth.ts';

type SegmenterState =
  { state: 'untried' | 'unavailable' } | { state: 'ready'; segmenter: Intl.Segmenter };

let current: SegmenterState = { state: 'untried' };

/** Does its work once; a platform that has no segmenter won't get one later. */
export function ensureSegmenterLoaded(): void {
  if (current.state !== 'untried') return;
  try {
    current = { state: 'ready', segmenter: new Intl.Segmenter('zh', { granularity: 'word' }) };
    logger.info('The word segmenter is ready.');
  } catch (error) {
    current = { state: 'unavailable' };
    logger.warn('There is no word segmenter, words are found by simple rules:', error);
  }
}

/** The end of the word at or behind a column of a line, or the end of the line. */
export function findWordEnd(line: string, column: number): number {
  const words = segmentWords(line, column);
  const lastEnd = Math.min(column + LONGEST_WORD, cpLen(line));
  if (words) return words.find(({ end }) => end > column)?.end ?? lastEnd;
  const characters = toCodePoints(line);
  let at = column;
  while (at < characters.length && !isWordCharacter(characters[at])) at++;
  const end = findWordEndFallback(characters, at);
  // Where the script changes, the scan stops on the last character and not behind it.
  const stopsInside = getScript(characters[end]) !== undefined && !isCjk(characters[end - 1]);
  return end === at || stopsInside ? Math.min(end + 1, characters.length) : end;
}

/** The start of the word before a column of a line, or the start of the line. */
export function findWordStart(line: string, column: number): number {
  const words = segmentWords(line, column);
  const firstStart = Math.max(0, column - LONGEST_WORD);
  if (words) return words.findLast(({ start }) => start < column)?.start ?? firstStart;
  const characters = toCodePoints(line);
  let at = column;
  while (at > 0 && !isWordCharacter(characters[at - 1])) at--;
  if (at > 0) at--;
  while (at > 0 && !isCjk(characters[at]) && isSameScript(characters[at - 1], characters[at])) at--;
  return at;
}

export function findWordEndFallback(characters: readonly string[], start: number): number {
  let at = start;
  while (at < characters.length) {
    const character = characters[at];
    const next = characters[at + 1];
    if (!isWordCharacter(character)) return at;
    if (isWordCharacter(next) && !isSameScript(character, next)) return at;
    at++;
    if (isCjk(character) && isCjk(next)) return at;
  }
  return at;
}

const LONGEST_WORD = 1_000;

interface Word {
  start: number;
  end: number;
}

/** Only those near a column: for some ten thousand characters the segmenter needs seconds. */
function segmentWords(line: string, near: number): Word[] | undefined {
  ensureSegmenterLoaded();
  if (current.state !== 'ready') return undefined;
  const words: Word[] = [];
  let column = Math.max(0, near - LONGEST_WORD);
  const text = cpSlice(line, column, near + LONGEST_WORD);
  for (const { segment, isWordLike } of current.segmenter.segment(text)) {
    const start = column;
    column += cpLen(segment);
    if (isWordLike) words.push({ start, end: column });
  }
  return words;
}

function isWordCharacter(character: string | undefined): boolean {
  return getScript(character) !== undefined;
}

function isSameScript(one: string | undefined, other: string | undefined): boolean {
  return getScript(one) === getScript(other);
}

function isCjk(character: string | undefined): boolean {
  return getScript(character) === 'cjk';
}

function getScript(character: string | undefined): string | undefined {
  if (character === undefined) return undefined;
  return SCRIPTS.find(([, pattern]) => pattern.test(character))?.[0];
}

const SCRIPTS: ReadonlyArray<readonly [name: string, pattern: RegExp]> = [
  ['cjk', /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u],
  ['cyrillic', /\p{Script=Cyrillic}/u],
  ['arabic', /\p{Script=Arabic}/u],
  ['latin', /[\p{L}\p{N}\p{M}_]/u],
];

const logger = createDebugLogger('TEXT_BUFFER');
