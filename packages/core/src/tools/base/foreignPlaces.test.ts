/*
 * Runs `findForeignPlace` on tables of tool calls and compares its message, or null, with the last
 * column. The first table names the platform itself, so its rows give the same answers on every
 * system. The last table leaves the platform out, because its checks come before the one for hosts
 * and don't depend on it. The test between them goes through `build` of a real tool, to show that
 * the refusal comes while the call is still being built.
 */
import { expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { noteOpenedFolder } from '../../utils/paths/networkShares.ts';
import { ReadFileTool } from '../files/readFileTool.ts';
import { findForeignPlace } from './foreignPlaces.ts';

test.each([
  ['read_file', { file_path: '\\\\evil.example\\share\\a' }, 'evil.example'],
  ['write_file', { file_path: '//evil.example/share/a', content: '' }, 'evil.example'],
  ['edit', { file_path: '\\/evil@80\\dav\\a' }, 'evil@80'],
  ['notebook_edit', { notebook_path: '\\\\?\\UNC\\evil\\share\\a.ipynb' }, 'evil'],
  ['read_file', { file_path: '\\\\.\\GLOBALROOT\\Device\\Mup\\evil\\a' }, 'globalroot'],
  ['grep_search', { pattern: 'x', path: '\\\\evil\\share' }, 'evil'],
  ['glob', { pattern: '//evil/share/*' }, 'evil'],
  ['lsp', { operation: 'hover', filePath: 'file://evil/share/a.ts' }, 'evil'],
  ['lsp', { callHierarchyItem: { uri: 'file://evil/share/a.ts' } }, 'evil'],
  ['run_shell_command', { command: 'dir', directory: '\\\\evil\\share' }, 'evil'],
  // These are no paths, or lead to this computer or to one where the user works.
  ['grep_search', { pattern: '//evil/share' }, undefined],
  ['write_file', { file_path: 'a', content: '//evil/share' }, undefined],
  ['read_file', { file_path: '\\\\?\\C:\\a' }, undefined],
  ['read_file', { file_path: 'C:\\a\\\\b' }, undefined],
  ['lsp', { filePath: 'file:///C:/a.ts' }, undefined],
  ['read_file', { file_path: '\\\\Work\\share\\a' }, undefined],
  ['mcp__files__read', { path: '\\\\evil\\share\\a' }, undefined],
])('on Windows, %s %j leads to %s', (tool, args, host) => {
  noteOpenedFolder('\\\\work\\share\\project');
  const fault = findForeignPlace(tool, args, 'win32');
  // The commas belong to the message, so the whole host must match: `evil` would not pass for
  // `evil@80`.
  if (host) expect(fault).toContain(`another computer, ${host},`);
  else expect(fault).toBeNull();
  // Holds for every row, so a row with a leading variable or too many folders can't stand in this
  // table: those are refused on Linux too.
  expect(findForeignPlace(tool, args, 'linux')).toBeNull();
});

test('nothing looks at such a file before the call is refused', () => {
  const tool = new ReadFileTool(new Config({ targetDir: process.cwd() }));
  // `build` passes no platform on, so the process itself has to claim that it runs on Windows.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  expect(() => tool.build({ path: '//evil/share/a' })).toThrow('another computer');
});

// `a/` repeated 30,000 times splits into 30,001 parts, and splitting stops at 1,401, one more than
// allowed. `$id` passes because a bare variable needs capitals or underscores, and `./$HOME`
// because the dollar sign isn't first.
test.each([
  // Nothing goes up through thousands of folders that are not there.
  ['read_file', { file_path: 'a/'.repeat(30_000) }, 'so many folders'],
  ['glob', { pattern: `${'a/'.repeat(30_000)}*` }, 'so many folders'],
  ['write_file', { file_path: '$HOME/a', content: '' }, '~ is the home folder'],
  ['run_shell_command', { command: 'ls', directory: '${HOME}' }, '~ is the home folder'],
  ['write_file', { file_path: '~/a', content: '$HOME/a' }, undefined],
  ['write_file', { file_path: './$HOME/a', content: '' }, undefined],
  ['edit', { file_path: '$id/page.tsx' }, undefined],
])('%s %j: %s', (tool, args, fault) => {
  const message = findForeignPlace(tool, args);
  if (fault) expect(message).toContain(fault);
  else expect(message).toBeNull();
});
