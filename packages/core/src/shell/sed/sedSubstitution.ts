/*
 * Computes in memory what `sed` would write for one substitution. `applySedSubstitution`
 * translates the pattern and splits the text, `replaceLine` picks the matches to change in each
 * line, and `buildReplacement` makes the text for each of them. One pattern object serves all
 * lines, since `matchAll` works on a copy and leaves no position behind.
 */
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { SedEditInfo } from './sedCommand.ts';
import { toEnginePattern } from './sedPattern.ts';

/** The new text of a file; use it only when `canCompileSedPattern` agrees. */
export function applySedSubstitution(content: string, edit: SedEditInfo): string {
  if (!content) return '';
  try {
    const pattern = new RegExp(toEnginePattern(edit), 'g');
    // `2g` gives 2. A bare `g` leaves an empty text, hence 0, which becomes undefined and later
    // means the first match.
    const occurrence = Number(edit.flags.replace('g', '')) || undefined;
    const options = { occurrence, replaceAll: edit.flags.includes('g') };
    const lines = content.split('\n');
    // What follows the last line break is no line.
    const end = lines.at(-1) === '' ? lines.pop() : undefined;
    const replaced = lines.map(line => replaceLine(line, pattern, edit.replacement, options));
    return [...replaced, ...(end === undefined ? [] : [end])].join('\n');
  } catch (error) {
    throw new Error(`sed pattern simulation failed: ${getErrorMessage(error)}`, { cause: error });
  }
}

export function replaceLine(
  line: string,
  pattern: RegExp,
  replacement: string,
  { occurrence, replaceAll }: { occurrence?: number | undefined; replaceAll: boolean },
): string {
  let result = '';
  let copied = 0;
  let count = 0;
  let endOfText = -1;
  for (const match of line.matchAll(pattern)) {
    const [text, ...groups] = match;
    // No empty match directly behind one with text.
    if (!text && match.index === endOfText) continue;
    if (text) endOfText = match.index + text.length;
    count++;
    const isWanted = replaceAll ? count >= (occurrence ?? 1) : count === (occurrence ?? 1);
    // `copied` stays where it is, so the next slice takes this match along unchanged.
    if (!isWanted) continue;
    result += line.slice(copied, match.index) + buildReplacement(text, groups, replacement);
    copied = match.index + text.length;
  }
  return result + line.slice(copied);
}

export function buildReplacement(
  matched: string,
  groups: readonly (string | undefined)[],
  replacement: string,
): string {
  // A function, because a replacement given as text would have its `$` signs interpreted. Inserted
  // text is not scanned again, so an `&` from the file stays.
  return replacement.replace(/\\(.)|&/gs, (pair: string, escaped: string | undefined) => {
    if (escaped === undefined) return matched;
    if (/[1-9]/.test(escaped)) return groups[Number(escaped) - 1] ?? '';
    return '/&\\'.includes(escaped) ? escaped : pair;
  });
}
