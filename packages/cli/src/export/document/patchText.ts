const CONTEXT = 3;

/** The changes of a file without the lines that name it. Nothing when there are none. */
export function readPatch(diff: string | undefined): string | undefined {
  const start = diff?.search(/^@@ /m) ?? -1;
  return start < 0 ? undefined : diff?.slice(start).trimEnd();
}

/** For a call that kept no diff: what stands between the first and the last difference. */
export function makePatch(oldText: string, newText: string): string {
  const before = readLines(oldText);
  const after = readLines(newText);
  let start = 0;
  while (start < Math.min(before.length, after.length) && before[start] === after[start]) start++;
  let end = 0;
  const room = Math.min(before.length, after.length) - start;
  while (end < room && before.at(-1 - end) === after.at(-1 - end)) end++;
  const mark = (sign: string, lines: readonly string[]) => lines.map(text => sign + text);
  return [
    ...mark(' ', after.slice(Math.max(0, start - CONTEXT), start)),
    ...mark('-', before.slice(start, before.length - end)),
    ...mark('+', after.slice(start, after.length - end)),
    ...mark(' ', after.slice(after.length - end, after.length - end + CONTEXT)),
  ].join('\n');
}

/** The end of the last line begins no other one. */
function readLines(text: string): string[] {
  return text === '' ? [] : text.replace(/\n$/, '').split('\n');
}
