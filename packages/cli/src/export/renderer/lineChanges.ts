export interface ChangedLine {
  sign: '+' | '-' | ' ';
  text: string;
}

const CONTEXT = 3;

/** What stands between the first and the last difference, with a few lines around it. */
export function changedLines(oldText: string, newText: string): ChangedLine[] {
  const before = readLines(oldText);
  const after = readLines(newText);
  let start = 0;
  while (start < Math.min(before.length, after.length) && before[start] === after[start]) start++;
  let end = 0;
  const room = Math.min(before.length, after.length) - start;
  while (end < room && before.at(-1 - end) === after.at(-1 - end)) end++;
  const mark = (sign: ChangedLine['sign'], lines: readonly string[]) =>
    lines.map(text => ({ sign, text }));
  return [
    ...mark(' ', after.slice(Math.max(0, start - CONTEXT), start)),
    ...mark('-', before.slice(start, before.length - end)),
    ...mark('+', after.slice(start, after.length - end)),
    ...mark(' ', after.slice(after.length - end, after.length - end + CONTEXT)),
  ];
}

/** The end of the last line begins no other one. */
function readLines(text: string): string[] {
  return text === '' ? [] : text.replace(/\n$/, '').split('\n');
}
