/*
 * Checks the placing of edits on plain strings first, then whole workspace edits on real files.
 * The steps of the last test build on each other: b.txt is changed by two calls, and its final
 * content shows both.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { StandardFileSystemService } from '../files/fileSystemService.ts';
import type { LspTextEdit, LspWorkspaceEdit } from './lspTypes.ts';
import { applyTextEdits, applyWorkspaceEdit } from './workspaceEdit.ts';

const home = useTestHome();

const edit = (from: [number, number], to: [number, number], newText: string): LspTextEdit => ({
  range: {
    start: { line: from[0], character: from[1] },
    end: { line: to[0], character: to[1] },
  },
  newText,
});

test.each([
  ['abc\ndef\n', [edit([0, 0], [0, 1], 'XX'), edit([1, 0], [1, 3], '')], 'XXbc\n\n'],
  ['a', [edit([0, 1], [0, 1], 'b'), edit([0, 1], [0, 1], 'c')], 'abc'],
  // A pair of UTF-16 units, and a line that ends with two characters.
  ['😀x\r\ny', [edit([0, 2], [0, 3], 'z'), edit([0, 99], [1, 0], ' ')], '😀z y'],
  ['a\n', [edit([7, 0], [7, 0], 'end')], 'a\nend'],
])('%j', (text, edits, expected) => {
  expect(applyTextEdits(text, edits)).toBe(expected);
});

test('edits that overlap are refused', () => {
  // Edits are made from the back: the one from 1 to 3 comes first and sets the limit to 1, which
  // the other, ending at 2, exceeds.
  const edits = [edit([0, 0], [0, 2], ''), edit([0, 1], [0, 3], '')];
  expect(() => applyTextEdits('abcd', edits)).toThrow('overlap');
});

test('an edit in both forms is made once, and none outside of the workspace', async () => {
  mkdirSync(join(home.project, '@x'));
  home.write('@x/a.txt', 'one\r\n');
  home.write('b.txt', 'two');
  home.write(join(home.home, 'c.txt'), 'three');
  const uri = (name: string) => pathToFileURL(join(home.project, name)).href;
  const add = [edit([0, 0], [0, 0], '+')];
  const apply = (workspaceEdit: LspWorkspaceEdit) =>
    applyWorkspaceEdit(workspaceEdit, {
      fileSystem: new StandardFileSystemService(),
      mayWrite: file => file.startsWith(home.project),
    });
  // The same file as in changes, written differently. Compared as plain strings the two would
  // count as two files, and the plus sign would be added twice.
  const document = { uri: uri('@x/a.txt').replace('@', '%40'), version: null };
  const both = {
    changes: { [uri('@x/a.txt')]: add, [uri('b.txt')]: add },
    documentChanges: [{ textDocument: document, edits: add }],
  };
  expect(await apply(both)).toBe(true);
  expect([home.read('@x/a.txt'), home.read('b.txt')]).toEqual(['+one\r\n', '+two']);
  // The false comes from leftOut alone: the edit itself is still written, which gives b.txt its
  // second plus sign.
  expect(await apply({ changes: { [uri('b.txt')]: add }, leftOut: 1 })).toBe(false);
  expect(await apply({ changes: { [pathToFileURL(join(home.home, 'c.txt')).href]: add } })).toBe(
    false,
  );
  expect([home.read('b.txt'), home.read(join(home.home, 'c.txt'))]).toEqual(['++two', 'three']);
});
