/*
 * Feeds the normalizers complete, odd and broken answers and checks which become records and which
 * become nothing. Diagnostics and call hierarchy items are also sent back into the protocol's
 * form, where they must equal what the server gave.
 */
import { expect, test } from 'vitest';
import {
  collectDocumentSymbol,
  denormalizeDiagnostic,
  normalizeCallHierarchyItem,
  normalizeCodeAction,
  normalizeDiagnostic,
  normalizeFileDiagnostics,
  normalizeHoverResult,
  normalizeLocationResult,
  normalizeSymbolKind,
  normalizeSymbolResult,
  normalizeTextDocumentEdit,
  toCallHierarchyItemParams,
} from './lspResponseNormalizer.ts';
import type { LspSymbol } from './lspTypes.ts';

/**
 * The line number tells the ranges apart, so a test can see which of several was chosen.
 */
const rangeAt = (line: number) => ({ start: { line, character: 0 }, end: { line, character: 4 } });
const uri = 'file:///a.ts';

test.each([
  [{ uri, range: rangeAt(1) }, 1],
  [{ targetUri: uri, targetSelectionRange: rangeAt(2), targetRange: rangeAt(3) }, 2],
  [{ target: { uri, range: rangeAt(4) } }, 4],
  [{ uri, range: { start: { line: 5 } } }, undefined],
  [{ range: rangeAt(6) }, undefined],
  ['file:///a.ts', undefined],
  [null, undefined],
])('location %o is in line %s', (value, line) => {
  expect(normalizeLocationResult(value, 's')?.range.start.line).toBe(line);
});

// Numbers count as text too, and a number without a label stays as its own text.
test.each([
  [12, 'function'],
  [' 12 ', 'function'],
  [99, '99'],
  ['Widget ', 'Widget'],
  [' ', undefined],
  [{}, undefined],
])('symbol kind %o: %s', (value, label) => {
  expect(normalizeSymbolKind(value)).toBe(label);
});

test('symbols get by with what they have', () => {
  // The location has no range, so the symbol is placed at the very start of the file.
  expect(normalizeSymbolResult({ label: 'x', location: { uri }, container: 'C' }, 's')).toEqual({
    name: 'x',
    kind: undefined,
    containerName: 'C',
    serverName: 's',
    location: { uri, range: { start: { line: 0, character: 0 }, end: { line: 0, character: 0 } } },
  });
  expect(normalizeSymbolResult({ name: 'x', location: {} }, 's')).toBeNull();

  // `lost` has no range and takes `below` with it, although that one has a range.
  const tree = {
    name: 'A',
    selectionRange: rangeAt(1),
    children: [
      { name: 'lost', children: [{ name: 'below', range: rangeAt(2) }] },
      'nothing',
      { name: 'm', range: rangeAt(3) },
    ],
  };
  const collect = (limit: number) => {
    const found: LspSymbol[] = [];
    collectDocumentSymbol(tree, uri, 's', found, limit);
    return found.map(({ name, containerName }) => [name, containerName]);
  };
  expect(collect(9)).toEqual([
    ['A', undefined],
    ['m', 'A'],
  ]);
  // The parent fills the limit, so its children are not reached.
  expect(collect(1)).toEqual([['A', undefined]]);
});

test.each([
  [{ contents: [{ language: 'ts', value: 'let x' }, ' text ', ' '] }, '```ts\nlet x\n```\ntext'],
  [{ contents: { kind: 'markdown', value: 'text' } }, 'text'],
  ['text', 'text'],
  [{ contents: ['  ', ''] }, undefined],
  [null, undefined],
])('hover %o', (value, contents) => {
  expect(normalizeHoverResult(value, 's')?.contents).toBe(contents);
});

test('diagnostics go back to the server as it knows them', () => {
  const raw = {
    range: rangeAt(1),
    message: 'm',
    severity: 2,
    code: 7,
    source: 'ts',
    data: { x: 1 },
  };
  const diagnostic = normalizeDiagnostic(raw, 's');
  expect(diagnostic).toMatchObject({ severity: 'warning', serverName: 's' });
  // The number 2 became `warning` and has to become 2 again; `code` and `data` pass unchanged.
  expect(diagnostic && denormalizeDiagnostic(diagnostic)).toEqual(raw);
  // No label belongs to 9, so the severity is left out on the way back and not invented.
  const odd = normalizeDiagnostic({ ...raw, severity: 9 }, 's');
  expect(odd && denormalizeDiagnostic(odd)).not.toHaveProperty('severity');
  expect(normalizeFileDiagnostics({ uri, items: [raw, {}] }, 's')?.diagnostics).toHaveLength(1);
  expect(normalizeFileDiagnostics({ uri: '', items: [raw] }, 's')).toBeNull();
});

test('edits without a place are no edits', () => {
  const edit = { range: rangeAt(1) };
  // The version is text and so becomes null, the empty edit is dropped, and the missing new text
  // turns the other one into a deletion.
  expect(
    normalizeTextDocumentEdit({ textDocument: { uri, version: '3' }, edits: [edit, {}] }),
  ).toEqual({ textDocument: { uri, version: null }, edits: [{ ...edit, newText: '' }] });
  expect(normalizeTextDocumentEdit({ textDocument: { uri }, edits: [{}] })).toBeNull();
  // A rename is not carried over, but it is counted, so the action doesn't look complete.
  expect(
    normalizeCodeAction({ title: 'Move', edit: { documentChanges: [{ kind: 'rename' }] } }, 's'),
  ).toMatchObject({ edit: { leftOut: 1 } });
  expect(normalizeCodeAction({ title: 'Run', command: 'do.it' }, 's')?.command?.command).toBe(
    'do.it',
  );
});

test('an item of a call hierarchy survives the way through the model', () => {
  const raw = {
    name: 'f',
    kind: 12,
    detail: 'd',
    uri,
    data: { id: [1] },
    range: rangeAt(0),
    selectionRange: rangeAt(0),
  };
  const item = normalizeCallHierarchyItem(raw, 's');
  // The way through JSON stands for the model's. The kind is a label by then, and only `rawKind`
  // still holds 12.
  const back = normalizeCallHierarchyItem(JSON.parse(JSON.stringify(item)), 's');
  expect(back && toCallHierarchyItemParams(back)).toEqual(raw);
  // Without the number, the label `function` can't be turned back, and no kind is sent.
  const { rawKind: _, ...labelled } = back ?? {
    uri,
    name: '',
    range: raw.range,
    selectionRange: raw.range,
  };
  expect(toCallHierarchyItemParams(labelled)).toMatchObject({ kind: undefined });
});
