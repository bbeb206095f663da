/*
 * Runs the reader of the user's terms against real files in a fresh temporary folder. The helper
 * builds a project with a text file beside it, and settings that may name a terms file; the tests
 * then put something in the default place, or point the settings at the file outside.
 */
import { execFileSync } from 'node:child_process';
import { linkSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { createMinimalSettings } from '../../config/settings/testSettings.ts';
import { readUserKeyterms } from './keytermsFiles.ts';

function makeProject(keytermsFile?: string, scope: 'user' | 'system' = 'user') {
  const root = mkdtempSync(join(tmpdir(), 'terms-'));
  mkdirSync(join(root, 'project/.tarn'), { recursive: true });
  writeFileSync(join(root, 'outside.txt'), 'outside');
  const settings: LoadedSettings = createMinimalSettings();
  settings.isTrusted = true;
  settings.workspace.path = join(root, 'project/.tarn/settings.json');
  if (keytermsFile) {
    // The temporary folder is known only at run time, so the tables write ROOT for it.
    const path = keytermsFile.replace('ROOT', root);
    const own = { path: '', settings: { general: { voice: { keytermsFile: path } } } };
    Object.assign(settings, { [scope]: own });
  }
  return { root, settings, file: join(root, 'project/.tarn/keyterms.txt') };
}

// Only the plain file gives terms. The link and the pipe are no regular files, the second name
// raises the link count to 2, and the gigabyte exceeds 64 KiB.
test.each<[string, (file: string, root: string) => void, string[]]>([
  ['a file', file => writeFileSync(file, 'quorvex'), ['quorvex']],
  ['a link', (file, root) => symlinkSync(join(root, 'outside.txt'), file), []],
  ['a second name', (file, root) => linkSync(join(root, 'outside.txt'), file), []],
  ['a pipe', file => execFileSync('mkfifo', [file]), []],
  ['a gigabyte', file => execFileSync('truncate', ['--size=1G', file]), []],
])('the project has %s', (_, make, expected) => {
  const { settings, file, root } = makeProject();
  make(file, root);
  expect(readUserKeyterms(settings)).toEqual(expected);
  // The file is still there, so trust alone empties the result.
  settings.isTrusted = false;
  expect(readUserKeyterms(settings)).toEqual([]);
});

// The user's absolute path may leave the project; a system path may not, nor may a relative one,
// whoever wrote it.
test.each([
  ['ROOT/outside.txt', 'user', ['outside']],
  ['ROOT/outside.txt', 'system', []],
  ['../outside.txt', 'user', []],
] as const)('settings name %s for the %s', (path, scope, expected) => {
  expect(readUserKeyterms(makeProject(path, scope).settings)).toEqual(expected);
});
