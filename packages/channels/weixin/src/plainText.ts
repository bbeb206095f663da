/**
 * What is left of a Markdown text where none of it is shown. Code stays as it is: `__init__.py` is a name,
 * and no emphasis.
 */
export function markdownToPlainText(markdown: string): string {
  const codes: string[] = [];
  const keep = (_: string, code: string) => `\0${codes.push(code) - 1}\0`;
  let text = markdown
    .replaceAll('\0', '')
    .replace(FENCED, (found, _fence, code: string, end) => {
      return end ? keep('', code.replace(/(?:\n|(?<![ \t]))[ \t]*$/, '')) : found;
    })
    .replace(/`([^`]+)`/g, keep)
    .replace(/(?<=\]\()[^)]{1,2000}(?=\))/g, target => keep('', target));
  for (const [pattern, replacement] of RULES) text = text.replace(pattern, replacement);
  return text.replace(/\0(\d+)\0/g, (_, index: string) => codes[Number(index)] ?? '').trim();
}

/** One without an end reaches as far as the text. */
const FENCED = /(?<!`)(`{3,})(?!`)[^\n]*\n(?:([\s\S]*?)(\1)`*|[\s\S]*$)/g;

/** In their order. Emphasis stands close to its words: "2 * 3 * 4" has none. */
const RULES: ReadonlyArray<readonly [RegExp, string]> = [
  // A line across the page.
  [/^[ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/gm, '---'],
  [/\*\*\*(?=\S)(.{1,1000}?)(?<=\S)\*\*\*/g, '$1'],
  [/\*\*(?=\S)(.{1,1000}?)(?<=\S)\*\*/g, '$1'],
  [/\*(?=[^\s*])(.{1,1000}?)(?<=[^\s*])\*/g, '$1'],
  [/(?<![\p{L}\p{N}_])(_{1,3})(?=[^\s_])(.{1,1000}?)(?<=[^\s_])\1(?![\p{L}\p{N}_])/gu, '$2'],
  [/~~(.{1,1000}?)~~/g, '$1'],
  [/^#{1,6}[ \t]+/gm, ''],
  [/!\[([^\]]{0,1000})\]\([^)]{1,2000}\)/g, '[$1]'],
  [/\[([^\]]{1,1000})\]\(([^)]{1,2000})\)/g, '$1 ($2)'],
  [/^>[ \t]?/gm, ''],
  [/^([ \t]*)[-*+][ \t]+/gm, '$1- '],
  [/\n{3,}/g, '\n\n'],
];
