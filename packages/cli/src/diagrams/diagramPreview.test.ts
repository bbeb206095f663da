/*
 * Checks the diagram preview from its smallest parts up to whole drawings. Tables first pin down
 * how edges, nodes, ranks, merged characters and boxes come out, then complete sources go through
 * previewDiagram and are compared cell by cell. The rest covers what cannot be drawn, input built
 * to be slow, and the kinds of diagram that become lists.
 */
import { expect, test } from 'vitest';
import { stringWidth } from '../text/textWidth.ts';
import { mergeCanvasChar } from './canvas.ts';
import { previewDiagram } from './diagramPreview.ts';
import { boxNode, buildFlowGraph, computeRanks } from './flowLayout.ts';
import { parseFlowEdges, parseNodeToken } from './flowParsing.ts';

// A reserved word where a node should stand spoils the whole line: `A --> B --> end` gives no
// edge, not even the one from A to B.
test.each([
  ['A[Start] --> B{Ok?}', ['A>B']],
  ['A -->|yes| B', ['A>B yes']],
  ['A -- yes --> B', ['A>B yes']],
  ['A -.-> B', ['A>B']],
  ['A --> subgraph', []],
  ['A --> B -->|x| C', ['A>B', 'B>C x']],
  ['A --> B --> end', []],
  ['A & B --> C', ['A>C', 'B>C']],
])('the edges of %s', (line, edges) => {
  // Each edge is flattened to `from>to label`, and a missing label leaves no trailing space.
  const found = parseFlowEdges(line).map(({ from, to, label }) =>
    [`${from.id}>${to.id}`, label].filter(Boolean).join(' '),
  );
  expect(found).toEqual(edges);
});

test.each([
  ['A["Two<br>lines"]:::big', { id: 'A', label: 'Two\nlines', shape: 'rect' }],
  ['B((x))', { id: 'B', label: 'x', shape: 'round' }],
  ['C{Ok?};', { id: 'C', label: 'Ok?', shape: 'diamond' }],
  ['D[(Database)]', { id: 'D', label: 'Database', shape: 'rect' }],
  ['|label| E', { id: 'E', label: 'E', shape: 'rect' }],
])('the node %s', (token, node) => {
  expect(parseNodeToken(token)).toEqual(node);
});

test('ranks count from the nearest root, also in circles', () => {
  // C can be reached through B, but its direct edge from A counts, so it gets 1 and not 2. In the
  // circle no node is without incoming edges, and A is the root because it is written first.
  const ranks = (...lines: string[]) => computeRanks(buildFlowGraph(lines.flatMap(parseFlowEdges)));
  expect([...ranks('A --> B', 'B --> C', 'A --> C').values()]).toEqual([0, 1, 1]);
  expect([...ranks('A --> B', 'B --> A').values()]).toEqual([0, 1]);
});

// The first value is what stands in the cell already. The last row is the tail of a wide
// character, which takes nothing.
test.each([
  ['─', '│', '┼'],
  ['▶', '─', '▶'],
  ['┌', '─', '┌'],
  ['─', 'a', 'a'],
  ['', 'a', ''],
])('%s under %s', (existing, added, result) => {
  expect(mergeCanvasChar(existing, added)).toBe(result);
});

test('boxes have room for four cells', () => {
  // The text area is at least 4 wide; a blank and a border on each side make 8. A diamond has one
  // more blank at each end, hence 10.
  expect(boxNode({ id: 'A', label: 'A', shape: 'rect' }, 20).map(stringWidth)).toEqual([8, 8, 8]);
  expect(boxNode({ id: 'A', label: 'A', shape: 'diamond' }, 20)[0]).toHaveLength(10);
});

test('a flowchart is drawn in its direction', () => {
  // The edge back to A runs two columns left of the edge to B, in columns 11 and 18 instead of 13
  // and 20.
  const source =
    '%% note\nflowchart TD\nA[Start] -->|go| B{Ok}\nB --> A\nstyle A fill:#fff\nC[Alone]';
  expect(previewDiagram(source, 40)).toEqual({
    title: 'Mermaid flowchart',
    lines: [
      '         ┌───────┐    ┌───────┐',
      '         │ Start │    │ Alone │',
      '         └───────┘    └───────┘',
      '           ▲ ┼─go───┐',
      '           └──────┼ ▼',
      '                ╱──────╲',
      '                ◇  Ok  ◇',
      '                ╲──────╱',
    ],
  });
  // 24 is the narrowest width for two columns: twice 10 and a gap of 4.
  expect(previewDiagram('graph LR\nA --> B', 24).lines).toEqual([
    ' ┌──────┐      ┌──────┐',
    ' │  A   │─────▶│  B   │',
    ' └──────┘      └──────┘',
  ]);
});

test('each label stands at its own edge, also where edges part', () => {
  const source = 'flowchart LR\nA{Ok} -->|yes| B[Go]\nA -->|no| C[Stop]';
  const lines = previewDiagram(source, 80).lines.filter(line => /[a-z]{2}/.test(line));
  expect(lines).toEqual([expect.stringMatching(/Ok.*yes.*Go/), expect.stringMatching(/no.*Stop/)]);
});

test('nodes may be called like a setting, and a title may stand above', () => {
  // `Click` is a node and `class` a setting, because settings are matched with their case.
  const source = '---\ntitle: Clicks\n---\ngraph LR\nClick[Go] --> Style\nclass Click big';
  expect(previewDiagram(source, 24).lines[1]).toBe(' │  Go  │────▶│ Style │');
});

test('what does not fit is shown as its source', () => {
  // Twenty boxes of 8 and nineteen gaps of 4 need 236 columns, far more than the 80 there are.
  const children = Array.from({ length: 20 }, (_, index) => `A --> B${index}`).join('\n');
  const preview = previewDiagram(`graph TD\n${children}`, 80);
  expect(preview.title).toBe('Mermaid source (flowchart)');
  expect(preview.lines.slice(0, 2)).toEqual(['```mermaid', 'graph TD']);
  const long = `sequenceDiagram\n${'A->>B: x\n'.repeat(300)}`;
  expect(previewDiagram(long, 80).warning).toMatch(/copyable\. Source truncated to 200 lines\.$/);
});

// The two groups alone stand for about 64 million edges, 8,001 times 8,001.
test.each([
  ['a long chain', 'A-->'.repeat(16_000)],
  ['two large groups', `${'A & '.repeat(8_000)}A --> ${'B & '.repeat(8_000)}`],
  ['many lines', 'A --> B\n'.repeat(16_000)],
  ['a wide gap', `A --${' '.repeat(100_000)}`],
  ['a row of signs', `A${';'.repeat(100_000)}[`],
])('%s costs no time', (_name, edges) => {
  const start = performance.now();
  expect(previewDiagram(`graph LR\n${edges}B`, 80).lines.length).toBeLessThan(300);
  // They took minutes, or all memory.
  expect(performance.now() - start).toBeLessThan(3_000);
});

// Indentation in a mindmap counts by comparison: 3 and 4 spaces become the first and second level
// below the root.
test.each([
  ['pie title Pets\n"Dogs" : 386\nCats: 85.5', ['title Pets', '', 'Dogs: 386', 'Cats: 85.5']],
  ['pie\n"Rock \'n\' roll" : 3\n"a:b" : 4', ["Rock 'n' roll: 3", 'a:b: 4']],
  [
    'gantt\ndateFormat YYYY-MM-DD\ntitle Plan\nsection Build\nCode :a1, 2024-01-01, 3d',
    ['Title: Plan', '', 'Section: Build', '• Code :a1, 2024-01-01, 3d'],
  ],
  ['journey\ntitle Day\nMake tea: 5: Me', ['Title: Day', '• Make tea: 5: Me']],
  ['mindmap\nroot\n   a\n    b', ['• root', '  • a', '    • b']],
])('the list of %s', (source, lines) => {
  expect(previewDiagram(source, 60).lines).toEqual(lines);
});

test('a pie without slices says so', () => {
  expect(previewDiagram('pie\ntitle x', 60).warning).toBe(
    'Pie preview found no previewable slices; showing source instead.',
  );
});
