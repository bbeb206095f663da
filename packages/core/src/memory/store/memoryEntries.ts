/** The facts in the body of a memory, each with its reason and with what follows from it. */

/** Stands in a memory that has no entry left. */
export const EMPTY_BODY = '_No entries yet._';

export interface MemoryEntry {
  summary: string;
  why?: string;
  howToApply?: string;
}

/** The form in which entries are written, so that one of them can be taken out again. */
export function renderAutoMemoryBody(_heading: string, entries: readonly MemoryEntry[]): string {
  if (entries.length === 0) return EMPTY_BODY;
  return entries
    .map(({ summary, why, howToApply }) =>
      [
        toOneLine(summary),
        ...(why?.trim() ? [`${WHY}${toOneLine(why)}`] : []),
        ...(howToApply?.trim() ? [`${HOW_TO_APPLY}${toOneLine(howToApply)}`] : []),
      ].join('\n\n'),
    )
    .join('\n\n');
}

/** A body in any other form, such as a list or a text in sections, is one entry as a whole. */
export function parseEntries(body: string): MemoryEntry[] {
  const text = body.trim();
  if (!text || text === EMPTY_BODY) return [];
  const entries: MemoryEntry[] = [];
  for (const paragraph of text.split(/\n\s*\n/)) {
    const last = entries.at(-1);
    const line = paragraph.trim();
    if (last && line.startsWith(WHY) && !last.why) last.why = line.slice(WHY.length);
    else if (last && line.startsWith(HOW_TO_APPLY) && !last.howToApply) {
      last.howToApply = line.slice(HOW_TO_APPLY.length);
    } else entries.push({ summary: line });
  }
  const isPlain = renderAutoMemoryBody('', entries) === text.replace(/\n\s*\n/g, '\n\n');
  return isPlain ? entries : [{ summary: text }];
}

const WHY = 'Why: ';
const HOW_TO_APPLY = 'How to apply: ';

export function toOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
