/** The facts in the body of a memory, each with its reason and with what follows from it. */

/** Stands in a memory that has no entry left. */
export const EMPTY_BODY = '_No entries yet._';

export interface MemoryEntry {
  summary: string;
  why?: string;
  howToApply?: string;
  /** As it stands in the body, with the blanks up to the next one. */
  text: string;
}

/** Each paragraph and each point of a list is one. A body with code in it is one as a whole. */
export function parseEntries(body: string): MemoryEntry[] {
  const whole = body.trim();
  if (!whole || whole === EMPTY_BODY) return [];
  if (/^[ \t]*(?:```|~~~)/m.test(whole)) return [{ summary: whole, text: whole }];
  const entries: MemoryEntry[] = [];
  for (const text of whole.split(BETWEEN_ENTRIES)) {
    const last = entries.at(-1);
    const line = text.trim();
    const isReason = last && line.startsWith(WHY) && !last.why;
    const isAdvice = last && line.startsWith(HOW_TO_APPLY) && !last.howToApply;
    if (isReason) last.why = line.slice(WHY.length);
    else if (isAdvice) last.howToApply = line.slice(HOW_TO_APPLY.length);
    else entries.push({ summary: line, text });
    if (isReason || isAdvice) last.text += text;
  }
  return entries;
}

/** Before a line that isn't indented, behind a blank line or as the next point of a list. */
const BETWEEN_ENTRIES = /(?=\S)(?<=\n[ \t]*\n)|(?=(?:[-*+]|\d{1,9}[.)]) )(?<=\n)/;
const WHY = 'Why: ';
const HOW_TO_APPLY = 'How to apply: ';

export function toOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
