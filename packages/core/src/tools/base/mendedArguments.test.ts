/*
 * Builds calls of real tools from arguments that don't fit their schemas, and looks at the
 * parameters that come out. Foreign names are replaced and needless values dropped without a word,
 * while an unknown option is either left out with a note or refused, depending on the kind of
 * tool.
 */
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { EditTool } from '../files/editTool.ts';
import { ReadFileTool } from '../files/readFileTool.ts';
import { RipGrepTool } from '../search/ripGrepTool.ts';
import { ShellTool } from '../shell/shellTool.ts';

const config = new Config({ targetDir: process.cwd() });
const read = new ReadFileTool(config);
const grep = new RipGrepTool(config);
const edit = new EditTool(config);
const shell = new ShellTool(config);

test.each([
  [read, { path: 'a', limit: 0, offset: 0, region: [], pages: '' }, { file_path: 'a', offset: 0 }],
  [read, { filePath: 'a', limit: -1 }, { file_path: 'a' }],
  [
    grep,
    { query: 'a', directory: '.', include: '*.ts' },
    { pattern: 'a', path: '.', glob: '*.ts' },
  ],
  [
    edit,
    { path: 'a', old_str: 'b', new_str: '' },
    { file_path: 'a', old_string: 'b', new_string: '' },
  ],
  [shell, { cmd: 'ls', cwd: '.', reason: 'to see' }, { command: 'ls', directory: '.' }],
])('what is plainly meant costs no second call: %#', (tool, args, meant) => {
  // `build` renames and deletes in the object it is given, so it gets a copy of the row.
  const invocation = tool.build({ ...args });
  expect(invocation.params).toMatchObject(meant);
  // `toMatchObject` tolerates further keys, so only the count proves that the needless ones are
  // gone.
  expect(Object.keys(invocation.params)).toHaveLength(Object.keys(meant).length);
  expect(invocation.callNote).toBeUndefined();
});

test('a search runs without what it does not know, and says so; a command does not', () => {
  const { params, callNote } = grep.build({ pattern: 'a', output_mode: 'count', '-i': true });
  expect(params).toEqual({ pattern: 'a' });
  expect(callNote).toContain('output_mode, -i');
  expect(() => shell.build({ command: 'rm a', dry_run: true })).toThrow('dry_run');
});
