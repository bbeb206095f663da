/*
 * Checks the rules of a standalone update that need neither a network nor a real installation.
 * Most tests hand plain values to one function and compare the result. Those for the shell file
 * and the leftovers work on real files in a test home.
 */
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { getExpandCommand, isSafeTarEntry } from './archiveExtraction.ts';
import { cleanupShellPathBlock } from './firstTimeSetup.ts';
import { detectTarget, isStandaloneTargetForCurrentPlatform } from './installation.ts';
import { resolveUpdateBaseUrl } from './releaseDownload.ts';
import { verifySignature } from './releaseSignature.ts';
import { buildSwapScript, removeUpdateLeftovers } from './standaloneUpdate.ts';

const home = useTestHome();

// A link is judged from the folder it lies in: `../bin/tarn` in `tarn/lib` stays within `tarn`,
// while `../../other` leaves it and is refused, though it would still be under the destination.
// Hard links are refused even when they point to a file of the archive.
test.each([
  ['tarn/lib/cli.js', 'File', undefined, true],
  ['tarn/lib', 'Directory', undefined, true],
  ['tarn/a', 'SymbolicLink', 'lib/cli.js', true],
  ['tarn/lib/a', 'SymbolicLink', '../bin/tarn', true],
  ['tarn/lib/a', 'SymbolicLink', '../../other', false],
  ['tarn/a', 'SymbolicLink', '/etc/passwd', false],
  ['tarn/a', 'SymbolicLink', 'C:\\Windows', false],
  ['tarn/a', 'SymbolicLink', undefined, false],
  ['.', 'SymbolicLink', 'a', false],
  ['tarn/a', 'Link', 'tarn/lib/cli.js', false],
  ['tarn/a', 'CharacterDevice', undefined, false],
  ['../a', 'File', undefined, false],
  ['tarn/../../a', 'File', undefined, false],
  ['tarn\\..\\..\\a', 'File', undefined, false],
  ['/etc/a', 'File', undefined, false],
])('%s, a %s to %s, is unpacked: %s', (path, type, linkpath, isSafe) => {
  expect(isSafeTarEntry(path, { type, linkpath }, '/destination')).toBe(isSafe);
});

test.each([
  ['https://example.com/tarn//', 'https://example.com/tarn'],
  ['HTTPS://example.com', 'https://example.com'],
  ['  ', undefined],
])('releases come from "%s"', (value, base) => {
  process.env['TARN_UPDATE_BASE_URL'] = value;
  expect(resolveUpdateBaseUrl()).toBe(base);
});

// The bare `#` matters: a parsed URL shows an empty fragment for it, so only a look at the raw
// text finds it.
test.each([
  'http://example.com',
  'https://me@example.com',
  'https://example.com/?a',
  'https://example.com/#',
  'https://example.com/a b',
  'example.com',
])('%s is no place for releases', value => {
  process.env['TARN_UPDATE_BASE_URL'] = value;
  expect(resolveUpdateBaseUrl).toThrow('must be an absolute HTTPS URL');
});

test('a signature has to have its length before it is looked at', () => {
  // 63 zero bytes are valid base64 but one byte short, so the error comes before any key is used.
  const signature = Buffer.alloc(63).toString('base64');
  expect(() => verifySignature('text', signature)).toThrow('expected 64 bytes, got 63');
});

const BLOCK = '# Tarn Code PATH block begin\nexport PATH\n# Tarn Code PATH block end';

// One blank line before the block goes with it. Of two blocks only the first is removed per call,
// and a beginning without its end leaves the file as it was, since nobody could tell where the
// block stops.
test.each([
  [`a\n\n${BLOCK}\nb\n`, 'a\nb\n'],
  [`a\n${BLOCK}\nb\n`, 'a\nb\n'],
  [`\n${BLOCK}\n`, ''],
  [`${BLOCK}\n${BLOCK}\n`, `${BLOCK}\n`],
  ['a\n# Tarn Code PATH block begin\n', 'a\n# Tarn Code PATH block begin\n'],
])('%j without the block is %j', async (text, expected) => {
  const file = join(home.home, '.bashrc');
  home.write(file, text);
  await cleanupShellPathBlock(file);
  expect(home.read(file)).toBe(expected);
});

test('Windows on ARM runs both kinds and gets the common one', () => {
  // The architecture plays no part in the choice on Windows, yet a manifest that names `win-arm64`
  // is accepted there.
  expect(detectTarget('win32', 'arm64')).toBe('win-x64');
  expect(isStandaloneTargetForCurrentPlatform('win-arm64', 'win32')).toBe(true);
  expect(isStandaloneTargetForCurrentPlatform('linux-x64', 'darwin')).toBe(false);
  expect(() => detectTarget('android', 'arm64')).toThrow('Unsupported platform: android-arm64');
});

test('no path breaks out of a command for Windows', () => {
  // PowerShell also takes the curly `’` for a single quote, so it has to be doubled like the
  // straight one.
  expect(getExpandCommand("C:\\it's", 'C:\\new’')).toBe(
    "Expand-Archive -Path 'C:\\it''s' -DestinationPath 'C:\\new’’' -Force",
  );
  // In a batch file `%%` stands for one percent sign; a single one could begin a variable.
  expect(buildSwapScript('C:\\100%\\tarn', 7)).toContain(
    'move "C:\\100%%\\tarn.new" "C:\\100%%\\tarn"',
  );
});

test('the old version stays while a container may run it', async () => {
  // This is 4,194,305, one above the highest limit that Linux allows for process ids, so no
  // process there can have it.
  const dead = 2 ** 22 + 1;
  const folder = join(home.home, 'programs');
  // The four folders are the installation, one left by a dead process, one of this living process,
  // and one whose ending is no process id.
  for (const name of ['tarn', `tarn.old-${dead}`, `tarn.old-${process.pid}`, 'tarn.old-mine']) {
    home.write(join(folder, name, 'a'), '');
  }
  // The name ends in the id of this living process, which makes the sandbox count as running.
  const sandbox = join(Storage.getGlobalTarnDir(), 'sandboxes', `project-${process.pid}`);
  mkdirSync(sandbox, { recursive: true });
  await removeUpdateLeftovers(join(folder, 'tarn'));
  // While the sandbox is there, even the folder of the dead process stays.
  expect(readdirSync(folder)).toHaveLength(4);
  rmSync(sandbox, { recursive: true });
  await removeUpdateLeftovers(join(folder, 'tarn'));
  // Without the sandbox only that folder goes. The living process keeps its own, and
  // `tarn.old-mine` does not match the pattern of names that updates leave.
  expect(readdirSync(folder)).not.toContain(`tarn.old-${dead}`);
  expect(readdirSync(folder)).toHaveLength(3);
});
