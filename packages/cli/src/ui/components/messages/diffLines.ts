import { makeVisible } from '../../../text/visibleText.ts';

export type DiffLine =
  | { type: 'hunk'; content: string }
  /** A remark, such as the one on a missing line end. */
  | { type: 'other'; content: string }
  | { type: 'add'; newLine: number; content: string }
  | { type: 'del'; oldLine: number; content: string }
  | { type: 'context'; oldLine: number; newLine: number; content: string };

/** Reads a unified diff of one file. What stands before its first hunk is no part of the change. */
export function parseDiffLines(diff: string): DiffLine[] {
  const lines: DiffLine[] = [];
  let oldLine = 0;
  let newLine = 0;
  for (const line of splitLines(diff)) {
    const hunk = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/.exec(line);
    if (hunk) {
      oldLine = Number(hunk[1]) - 1;
      newLine = Number(hunk[2]) - 1;
      lines.push({ type: 'hunk', content: makeVisible(line) });
      continue;
    }
    if (lines.length === 0) continue;
    const content = makeVisible(line.slice(1));
    switch (line[0]) {
      case '+':
        lines.push({ type: 'add', newLine: ++newLine, content });
        break;
      case '-':
        lines.push({ type: 'del', oldLine: ++oldLine, content });
        break;
      case ' ':
        lines.push({ type: 'context', oldLine: ++oldLine, newLine: ++newLine, content });
        break;
      case '\\':
        lines.push({ type: 'other', content: makeVisible(line) });
        break;
    }
  }
  return lines;
}

/** Carriage returns are left out, unless only some lines have one: then they may be what changes. */
function splitLines(diff: string): string[] {
  const lines = diff.split('\n');
  const start = lines.findIndex(line => line.startsWith('@@'));
  const isMixed = lines.some(
    (line, index) =>
      index > start &&
      /^[-+ ]/.test(line) &&
      !line.endsWith('\r') &&
      // The last line of a file may have no end at all.
      !lines[index + 1]?.startsWith('\\'),
  );
  return isMixed ? lines : lines.map(line => line.replace(/\r$/, ''));
}
