/** Which texts may be proposed to the user as his next prompt. */

export type SuggestionFault =
  'empty' | 'control_characters' | 'command' | 'length' | 'sentences' | 'voice' | 'repeated';

/** What speaks against a text; nothing when it may be shown. */
export function findSuggestionFault(text: string, lastPrompt = ''): SuggestionFault | undefined {
  if (text === '') return 'empty';
  if (INVISIBLE.test(text)) return 'control_characters';
  // Taken over, it would be run and not sent.
  if (/^[/!@?]/.test(text)) return 'command';
  const words = countWords(text);
  if (words < MIN_WORDS || words > MAX_WORDS || text.length > MAX_LENGTH) return 'length';
  if (hasSentenceBoundary(text)) return 'sentences';
  if (ASSISTANT_VOICE.test(text)) return 'voice';
  return text.toLowerCase() === lastPrompt.trim().toLowerCase() ? 'repeated' : undefined;
}

const MIN_WORDS = 2;
const MAX_WORDS = 12;
const MAX_LENGTH = 100;

/** Line breaks are among them. */
const INVISIBLE = /[\p{Cc}\p{Cf}\u2028\u2029]/u;

/** What models say about themselves, and no user to them. */
const ASSISTANT_VOICE =
  /^(?:i['’]ll|i will|i can|i['’]ve|let me|here(?:['’]s| is| are)|sure|shall i|would you like|do you want)\b/i;

function countWords(text: string): number {
  const words = text.split(/\s+/);
  // Some languages write without blanks.
  if (words.length > 1 || /^[\p{ASCII}]*$/u.test(text)) return words.length;
  const segments = new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text);
  return [...segments].filter(({ isWordLike }) => isWordLike).length;
}

/** Whether a text is more than one sentence. */
export function hasSentenceBoundary(text: string): boolean {
  for (const { index } of text.matchAll(SENTENCE_BOUNDARY_RE)) {
    const before = text.slice(Math.max(0, index - LONGEST_ABBREVIATION), index);
    const word = /(?<!\w)\w+$/.exec(before)?.[0];
    const isAbbreviation =
      word !== undefined && (KNOWN_ABBREVIATIONS.has(word) || /(?:e\.g|i\.e)$/i.test(before));
    if (!isAbbreviation) return true;
  }
  return false;
}

/** With enough room that the end of a long word is none. */
const LONGEST_ABBREVIATION = 10;
const SENTENCE_BOUNDARY_RE = /[.!?](?=\s+\S)|[。！？](?=\s*\S)/gu;

const KNOWN_ABBREVIATIONS: ReadonlySet<string> = new Set([
  'approx',
  'al',
  'cf',
  'Dr',
  'ed',
  'etc',
  'Fig',
  'fig',
  'Inc',
  'incl',
  'Mr',
  'Mrs',
  'Ms',
  'No',
  'no',
  'p',
  'pp',
  'resp',
  'St',
  'vs',
]);
