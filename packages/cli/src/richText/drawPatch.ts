import { element, type PageNode } from './pageNode.ts';

/** The lines of a unified diff. Those of a kind are one element: a new file may have any number. */
export function drawPatch(patch: string): PageNode[] {
  const groups: { kind: string; lines: string[] }[] = [];
  for (const line of patch.split('\n')) {
    const kind = LINE_CLASSES[line[0] ?? ''] ?? '';
    const last = groups.at(-1);
    if (last?.kind === kind) last.lines.push(line);
    else groups.push({ kind, lines: [line] });
  }
  return groups.map(({ kind, lines }) => element(`span${kind}`, lines.join('\n') || ' '));
}

const LINE_CLASSES: Readonly<Record<string, string>> = {
  '+': '.added',
  '-': '.removed',
  '@': '.place',
};
