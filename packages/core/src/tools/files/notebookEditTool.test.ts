/*
 * Runs the notebook tool on a real file in a temporary folder and compares what is then on disk,
 * mostly byte for byte. A test first puts a notebook down with `write`, which also records it as
 * read in the cache of the shared `config`; then it changes the file through `edit` or a call
 * built by hand, and checks the text, the result or the error. Folder, config and tool are made
 * anew before each test, so no record or file is carried over from one to the next.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import type { ToolResult } from '../base/toolTypes.ts';
import { type NotebookEditParams, NotebookEditTool } from './notebookEditTool.ts';

const { signal } = new AbortController();
let folder: string;
let file: string;
let tool: NotebookEditTool;
/**
 * The tool and `write` must use the same config, because the record of a read is kept in its
 * cache.
 */
let config: Config;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'notebook-'));
  file = join(folder, 'a.ipynb');
  config = new Config({ targetDir: folder });
  tool = new NotebookEditTool(config);
});

afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The cells differ on purpose in what an edit must keep: the first has a list as its source and an
 * output squeezed onto one line, the second a plain string. Parsing and printing the whole text
 * again would spread that output over several lines and change its numbers.
 */
const NOTEBOOK = `{
 "cells": [
  {
   "cell_type": "code",
   "execution_count": 1,
   "id": "first",
   "metadata": {},
   "outputs": [
    {"data": {"application/json": {"id": 12345678901234567890, "x": 1.0}}, "output_type": "display_data", "metadata": {}}
   ],
   "source": [
    "print(1)\\n",
    "print(2)"
   ]
  },
  {
   "cell_type": "markdown",
   "id": "second",
   "metadata": {},
   "source": "# Title"
  }
 ],
 "metadata": {"scale": 1.0},
 "nbformat": 4,
 "nbformat_minor": 5
}
`;

test('replacing a cell changes its source and no other byte', async () => {
  write(NOTEBOOK);
  const result = await edit({ cell_id: 'first', new_source: 'print("ü")\nprint(3)\n' });
  expect(result.llmContent).toBe(`Replaced cell first in ${file}.`);
  const source = `"source": [\n    "print(\\"ü\\")\\n",\n    "print(3)\\n"\n   ]`;
  // The line break at the end of the new source belongs to its second string and adds no empty
  // third one. A replacement given as a function is inserted literally, without a special meaning
  // for dollar signs.
  expect(read()).toBe(NOTEBOOK.replace(/"source": \[[^\]]*\]/, () => source));
  // There is no `write` in between, so this edit has to work on the file as the first one left it.
  await edit({ cell_id: 'second', new_source: '# Other' });
  expect(read()).toContain('"source": "# Other"\n  }\n ],\n "metadata": {"scale": 1.0}');
});

test('line ends of both kinds stay where they are', async () => {
  // Only one line ends in `\r\n` here, so a change that made all line ends alike would show in
  // either direction.
  const mixed = NOTEBOOK.replace('"cells": [\n', '"cells": [\r\n');
  write(mixed);
  await edit({ cell_id: 'second', new_source: '# Other' });
  expect(read()).toBe(mixed.replace('# Title', '# Other'));
});

test('inserts cells in the style of the notebook, and deletes them without a trace', async () => {
  write(NOTEBOOK);
  // No type is given, so a code cell is expected, placed between `first` and `second`.
  await edit({ edit_mode: 'insert', new_source: 'x = 1', cell_id: 'first' });
  const cell = `  {
   "cell_type": "code",
   "execution_count": null,
   "id": "tarn-cell-1",
   "metadata": {},
   "outputs": [],
   "source": [
    "x = 1"
   ]
  },
`;
  const place = '  {\n   "cell_type": "markdown"';
  expect(read()).toBe(NOTEBOOK.replace(place, cell + place));
  await edit({ edit_mode: 'delete', cell_id: 'tarn-cell-1' });
  // The inserted cell has a neighbour after it, so the cut runs from its own start to the start of
  // `second`, whose indentation then fits without a change.
  expect(read()).toBe(NOTEBOOK);

  // Without a `cell_id` the cell goes to the front. It can have the id `tarn-cell-1` again, since
  // the cell that had it was deleted.
  await edit({ edit_mode: 'insert', new_source: 'Hello', cell_type: 'markdown' });
  const { cells } = JSON.parse(read());
  expect(cells[0]).toEqual({
    cell_type: 'markdown',
    id: 'tarn-cell-1',
    metadata: {},
    source: ['Hello'],
  });
  // This is the last cell, so here the cut begins at the end of the one before and takes the comma
  // between them.
  await edit({ edit_mode: 'delete', cell_id: 'second' });
  expect(JSON.parse(read()).cells).toEqual(cells.slice(0, 2));
});

test('cells can be deleted from a notebook that stands on one line', async () => {
  const cells = ['a', 'b', 'c'].map(id => ({ cell_type: 'raw', id, source: id }));
  write(JSON.stringify({ cells, nbformat: 4, nbformat_minor: 5 }));
  // The order reaches each way of cutting: `c` is last and has a cell before it, `a` is first and
  // has one after it, and `b` is alone in the end.
  for (const [id, left] of [
    ['c', 'ab'],
    ['a', 'b'],
    ['b', ''],
  ]) {
    await edit({ edit_mode: 'delete', cell_id: id });
    expect(
      JSON.parse(read())
        .cells.map((cell: { id: string }) => cell.id)
        .join(''),
    ).toBe(left);
  }
});

test('a cell that becomes text loses what only code has', async () => {
  write(NOTEBOOK);
  await edit({ cell_id: 'first', new_source: 'Hi', cell_type: 'markdown' });
  const [cell] = JSON.parse(read()).cells;
  // The source is still a list, because a new type does not change the style in which the text is
  // stored.
  expect(cell).toEqual({ cell_type: 'markdown', id: 'first', metadata: {}, source: ['Hi'] });
});

test('cells known by their place have to be read again after an insertion', async () => {
  // In this format the new cell gets no id, so both cells are known by place. After the insertion
  // `cell-0` means the new cell and no longer the one with source `a`; an edit that still uses the
  // old name would hit the wrong cell and has to be refused.
  write('{"cells":[{"cell_type":"code","source":"a"}],"nbformat":4,"nbformat_minor":2}');
  const result = await edit({ edit_mode: 'insert', new_source: 'b', cell_type: 'markdown' });
  expect(result.llmContent).toContain('read the notebook again');
  expect(read()).toBe(
    '{"cells":[{"cell_type":"markdown","metadata":{},"source":"b"},{"cell_type":"code","source":"a"}],"nbformat":4,"nbformat_minor":2}',
  );
  await expect(edit({ cell_id: 'cell-0', new_source: 'c' })).rejects.toThrow('Read it again');
});

test.each([
  [{ new_source: 'x' }, 'cell_id is required for replace and delete operations.'],
  [{ cell_id: 'third', new_source: 'x' }, 'Cell with ID "third" not found in notebook.'],
  [{ cell_id: 'cell-1', new_source: 'x' }, 'Cell ID "cell-1" is ambiguous'],
])('refuses %j', async (args, message) => {
  // The second cell has no id and is known by its place, 1, as `cell-1`, which is also the real id
  // of the first.
  const cells = [{ id: 'cell-1' }, { source: 'a' }];
  write(JSON.stringify({ cells }));
  await expect(edit(args)).rejects.toThrow(message);
});

test('what the user makes of the notebook is written, for each of two equal calls its own', async () => {
  write(NOTEBOOK);
  const args: NotebookEditParams = { notebook_path: file, cell_id: 'second', new_source: 'x' };
  const context = tool.getModifyContext(signal);
  const current = await context.getCurrentContent(args);
  // Both versions come from the same `args`, so the text of the second must not replace that of
  // the first.
  const [first, second] = ['mine', 'also mine'].map(title => {
    const text = current.replace('# Title', title);
    return { text, updated: context.createUpdatedParams(current, text, args) };
  });
  if (!first || !second) throw new Error('Two changes are needed.');
  expect(await context.getProposedContent(second.updated)).toBe(second.text);

  // The calls are built from deep copies, so the user's text must not depend on the identity of
  // the params object.
  const calls = [first, second].map(({ updated }) => tool.build(structuredClone({ ...updated })));
  await calls[0]?.execute(signal);
  expect(read()).toBe(first.text);
  // It was made from a notebook that is no longer there.
  await expect(calls[1]?.execute(signal)).rejects.toThrow('changed since its diff was approved');
  // With the original content back in place, the same call that was just refused goes through.
  write(NOTEBOOK);
  await calls[1]?.execute(signal);
  expect(read()).toBe(second.text);

  // Whoever opens the editor once more goes on from there.
  write(NOTEBOOK);
  const call = tool.build({ ...context.createUpdatedParams(current, first.text, args) });
  expect(await context.getProposedContent({ ...args, ...call.params })).toBe(first.text);
  // Plain params, built after the edited ones, must again lead to the model's own source, with
  // nothing left of the user's text.
  tool.build({ ...args });
  expect(await context.getProposedContent({ ...args })).toBe(NOTEBOOK.replace('# Title', 'x'));

  // The cut-off text is accepted while the params are made and the call is built. Only the
  // execution rejects it, and the file must stay as it was.
  const broken = context.createUpdatedParams(current, '{"cells": [', args);
  write(NOTEBOOK);
  await expect(tool.build({ ...broken }).execute(signal)).rejects.toMatchObject({
    type: 'notebook_invalid_json',
  });
  expect(read()).toBe(NOTEBOOK);
});

/**
 * The relative path is resolved against the `targetDir` of the config. Since `args` is partial,
 * the tests for refusals can leave out required values.
 */
function edit(args: Partial<NotebookEditParams>): Promise<ToolResult> {
  return tool.build({ notebook_path: 'a.ipynb', ...args }).execute(signal);
}

function write(text: string): void {
  writeFileSync(file, text);
  // The status is taken after the writing, so that the record describes the file as it now stands.
  // A test that needs another starting text has to go through here, not write the file directly.
  const status = statSync(file, { bigint: true });
  config.getFileReadCache().recordRead(file, status, { full: true, cacheable: true });
}

function read(): string {
  return readFileSync(file, 'utf8');
}
