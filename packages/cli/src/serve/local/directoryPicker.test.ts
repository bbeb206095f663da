import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  hasGuiSession,
  isNativeDirectoryPickerAvailable,
  pickDirectory,
} from './directoryPicker.ts';
import { createManagedScratchDirectory, prepareManagedScratchRoot } from './scratchRoot.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'local-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test.each<[NodeJS.Platform, Record<string, string>, boolean | undefined]>([
  ['win32', { SESSIONNAME: 'Console' }, true],
  ['win32', { SESSIONNAME: ' Services ' }, false],
  ['darwin', {}, true],
  ['darwin', { SSH_CONNECTION: '1' }, false],
  ['linux', { DISPLAY: ':0' }, undefined],
])('%s with %j: a person at a desktop is %s', (platform, env, expected) => {
  expect(hasGuiSession(env, platform, { process: 501, console: 501 })).toBe(expected);
});

test.runIf(process.platform === 'linux')(
  'the dialog gives a folder, or that it was closed',
  async () => {
    const env = { DISPLAY: ':0', PATH: `${root}:${process.env['PATH']}` };
    const install = (script: string) => {
      writeFileSync(join(root, 'zenity'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
      return pickDirectory(new AbortController().signal, env);
    };
    expect(await install('echo "/my project"')).toBe('/my project');
    expect(isNativeDirectoryPickerAvailable(env, 'linux')).toBe(true);
    expect(isNativeDirectoryPickerAvailable({ ...env, DISPLAY: '' }, 'linux')).toBe(false);
    expect(await install('exit 1')).toBeUndefined();
    await expect(install('exit 5')).rejects.toThrow();
  },
);

test('scratch folders lie in the one place that was accepted', async () => {
  const place = join(root, 'scratch');
  const accepted = await prepareManagedScratchRoot(place, ['/elsewhere']);
  const folder = await createManagedScratchDirectory(accepted);
  expect(folder.startsWith(join(accepted.canonicalRoot, 'scratch-'))).toBe(true);
  await expect(prepareManagedScratchRoot(place, [root])).rejects.toThrow('startup workspace');
  await rename(place, join(root, 'other'));
  mkdirSync(place, { mode: 0o700 });
  await expect(createManagedScratchDirectory(accepted)).rejects.toThrow('identity changed');
  if (process.platform === 'win32') return;
  chmodSync(place, 0o750);
  await expect(prepareManagedScratchRoot(place, [])).rejects.toThrow('only to its owner');
  symlinkSync(join(root, 'other'), join(root, 'link'));
  await expect(prepareManagedScratchRoot(join(root, 'link'), [])).rejects.toThrow('non-symlink');
});
