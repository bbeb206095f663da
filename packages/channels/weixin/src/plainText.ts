/**
 * What is left of a Markdown text where none of it is shown. Code stays as it is: `__init__.py` is a name,
 * and no emphasis.
 */
export function markdownToPlainText(markdown: string): string {
  const codes: string[] = [];
  const keep = (_: string, code: string) => `\0${codes.push(code) - 1}\0`;
  let text = markdown
    .replaceAll('\0', '')
    .replace(/(`{3,})[^\n]*\n([\s\S]*?)\n?[ \t]*\1`*/g, (_, _fence, code) => keep('', code))
    .replace(/`([^`]+)`/g, keep)
    .replace(/(?<=\]\()[^)]+(?=\))/g, target => keep('', target));
  for (const [pattern, replacement] of RULES) text = text.replace(pattern, replacement);
  return text.replace(/\0(\d+)\0/g, (_, index: string) => codes[Number(index)] ?? '').trim();
}

/** In their order. Emphasis stands close to its words: "2 * 3 * 4" has none. */
const RULES: ReadonlyArray<readonly [RegExp, string]> = [
  // A line across the page.
  [/^[ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/gm, '---'],
  [/\*\*\*(?=\S)(.+?)(?<=\S)\*\*\*/g, '$1'],
  [/\*\*(?=\S)(.+?)(?<=\S)\*\*/g, '$1'],
  [/\*(?=[^\s*])(.+?)(?<=[^\s*])\*/g, '$1'],
  [/(?<![\p{L}\p{N}_])(_{1,3})(?=[^\s_])(.+?)(?<=[^\s_])\1(?![\p{L}\p{N}_])/gu, '$2'],
  [/~~(.+?)~~/g, '$1'],
  [/^#{1,6}[ \t]+/gm, ''],
  [/!\[([^\]]*)\]\([^)]+\)/g, '[$1]'],
  [/\[([^\]]+)\]\(([^)]+)\)/g, '$1 ($2)'],
  [/^>[ \t]?/gm, ''],
  [/^([ \t]*)[-*+][ \t]+/gm, '$1- '],
  [/\n{3,}/g, '\n\n'],
];
