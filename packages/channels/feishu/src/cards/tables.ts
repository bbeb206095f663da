/** Tables in Markdown. Not every kind of message can show them. */
export interface TextSegment {
  text: string;
  isTable: boolean;
}

/** A table in a block of code is code. */
export function splitByTables(text: string): TextSegment[] {
  const segments: TextSegment[] = [];
  let lines: string[] = [];
  let isTable = false;
  const close = () => {
    if (lines.some(line => line.trim())) segments.push({ text: lines.join('\n'), isTable });
    lines = [];
  };
  for (const { line, isRow } of markRows(text)) {
    if (isRow !== isTable) close();
    isTable = isRow;
    lines.push(line);
  }
  close();
  return segments;
}

/** Puts one line in the place of each table. */
export function stripTables(text: string, replacement: string): string {
  const lines: string[] = [];
  let isTable = false;
  for (const { line, isRow } of markRows(text)) {
    if (!isRow) lines.push(line);
    else if (!isTable) lines.push(replacement);
    isTable = isRow;
  }
  return lines.join('\n');
}

function* markRows(text: string): Generator<{ line: string; isRow: boolean }> {
  let isCode = false;
  for (const line of text.split('\n')) {
    const isFence = countFences(line) % 2 === 1;
    if (isFence) isCode = !isCode;
    yield { line, isRow: !isCode && !isFence && /^\s*\|.*\|\s*$/.test(line) };
  }
}

export function countFences(text: string): number {
  return text.match(/```/g)?.length ?? 0;
}
