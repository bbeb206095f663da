import { findCode } from '@tarn-code/channel-base/text/codeRanges';

/**
 * What is left of a Markdown text where none of it is shown. Code stays as it is: `__init__.py` is a name,
 * and no emphasis.
 */
export function markdownToPlainText(markdown: string): string {
  const source = markdown.replaceAll('\0', '');
  const kept: string[] = [];
  const keep = (part: string) => `\0${kept.push(part) - 1}\0`;
  let text = '';
  let end = 0;
  for (const { range, content } of findCode(source)) {
    text += source.slice(end, range[0]) + keep(content);
    end = range[1];
  }
  text += source.slice(end);
  text = text.replace(/(?<=\]\()[^)\n]{1,2000}(?=\))/g, keep);
  for (const [pattern, replacement] of RULES) text = text.replace(pattern, replacement);
  // What is kept may hold a part that was kept before.
  const restore = (part: string): string =>
    part.replace(/\0(\d+)\0/g, (_, index: string) => restore(kept[Number(index)] ?? ''));
  return restore(text).trim();
}

/**
 * In their order. Emphasis stands close to its words: "2 * 3 * 4" has none. What is not closed soon is not looked for
 * further: an answer may hold any number of such signs, and all chats wait for it.
 */
const RULES: ReadonlyArray<readonly [RegExp, string]> = [
  // A line across the page.
  [/^[ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/gm, '---'],
  [/\*\*\*(?=\S)(.{1,1000}?)(?<=\S)\*\*\*/g, '$1'],
  [/\*\*(?=\S)(.{1,1000}?)(?<=\S)\*\*/g, '$1'],
  [/\*(?=[^\s*])(.{1,1000}?)(?<=[^\s*])\*/g, '$1'],
  [/(?<![\p{L}\p{N}_])(_{1,3})(?=[^\s_])(.{1,1000}?)(?<=[^\s_])\1(?![\p{L}\p{N}_])/gu, '$2'],
  [/~~(.{1,1000}?)~~/g, '$1'],
  [/^#{1,6}[ \t]+/gm, ''],
  [/!\[([^\]]{0,1000})\]\([^)\n]{1,2000}\)/g, '[$1]'],
  [/\[([^\]]{1,1000})\]\(([^)\n]{1,2000})\)/g, '$1 ($2)'],
  [/^>[ \t]?/gm, ''],
  [/^([ \t]*)[-*+][ \t]+/gm, '$1- '],
  [/\n{3,}/g, '\n\n'],
];
