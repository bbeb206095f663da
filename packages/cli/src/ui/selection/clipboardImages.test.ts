/*
 * Runs the clipboard functions against fake programs and real temporary folders. The first test
 * imports the module afresh for each case, because the choice of a program is kept in module
 * state; the second ages files by hand and looks at what the cleanup leaves.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { expect, onTestFinished, test, vi } from 'vitest';

function createFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'clipboard-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

// No output stands for a program that is not installed. "image/png-like" must not pass for a
// picture, as whole lines are compared.
test.runIf(process.platform === 'linux').each([
  ['wayland', 'wl-paste', 'text/plain\nimage/png\n', true],
  ['wayland', 'wl-paste', 'text/plain\nimage/png-like\n', false],
  ['x11', 'xclip', 'TARGETS\nimage/bmp\n', true],
  ['x11', 'xclip', undefined, false],
])('%s: %s lists %j', async (session, program, stdout, hasImage) => {
  const isThere = stdout !== undefined;
  const programs = createFakePrograms();
  onTestFinished(() => {
    vi.unstubAllEnvs();
    programs.remove();
  });
  if (isThere) programs.add(program, { stdout });
  vi.stubEnv('PATH', programs.path);
  vi.stubEnv('XDG_SESSION_TYPE', session);
  // A value from the desktop running the tests would select wl-paste in the x11 cases too.
  vi.stubEnv('WAYLAND_DISPLAY', '');
  // Which program it is, is found out once.
  vi.resetModules();
  const { clipboardHasImage, saveClipboardImage } = await import('./clipboardImages.ts');
  const tellUser = vi.fn();
  expect(await clipboardHasImage(tellUser)).toBe(hasImage);
  expect(tellUser).toHaveBeenCalledTimes(isThere ? 0 : 1);
  const folder = createFolder();
  const file = await saveClipboardImage(async ending => path.join(folder, `a${ending}`));
  // The fake prints the same for whatever arguments it gets, so the list of types is also what is
  // saved as the picture.
  expect(file && readFileSync(file, 'utf8')).toBe(hasImage ? stdout : undefined);
});

test.each([
  [130, 80],
  [100, 100],
])('of %i pictures %i stay, those that were used last', async (count, left) => {
  const { cleanupOldClipboardImages } = await import('./clipboardImages.ts');
  const base = createFolder();
  const folder = path.join(base, 'clipboard');
  mkdirSync(folder);
  for (let index = 0; index < count; index++) {
    const file = path.join(folder, `clipboard-${index}-0.png`);
    writeFileSync(file, '');
    // Only the access time rises with the index; the modification times are about equal, so
    // sorting by those would not give this result.
    utimesSync(file, new Date(index * 1_000), new Date());
  }
  // This ending is not among those the cleanup matches: the file is neither counted nor removed,
  // hence the one extra name below.
  writeFileSync(path.join(folder, 'clipboard-0-0.jpeg'), '');
  await cleanupOldClipboardImages(base);
  const names = readdirSync(folder);
  expect(names).toHaveLength(left + 1);
  expect(names).toContain(`clipboard-${count - 1}-0.png`);
  // A folder that does not exist must not make it throw.
  await cleanupOldClipboardImages(path.join(base, 'missing'));
});
