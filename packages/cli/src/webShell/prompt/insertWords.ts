/** Puts words at the cursor, or in the place of what is selected, with a space where words would touch. */
export function insertWords(
  text: string,
  words: string,
  start: number,
  end = start,
): { text: string; cursor: number } {
  const [before, behind] = [text.slice(0, start), text.slice(end)];
  const left = /\S$/.test(before) ? ' ' : '';
  const right = /^[^\s.,;:!?)]/.test(behind) ? ' ' : '';
  const inserted = left + words.trim() + right;
  return { text: before + inserted + behind, cursor: start + inserted.length };
}
