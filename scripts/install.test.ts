import { spawnSync } from 'node:child_process';
import {
  appendFileSync,
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

test('installs once, and again when the lock file changes', () => {
  const project = mkdtempSync(join(tmpdir(), 'tarn-install-'));
  onTestFinished(() => rmSync(project, { recursive: true, force: true }));
  const packages = {
    '': { name: 'sample', workspaces: ['library'] },
    library: { name: 'library', version: '1.0.0' },
    'node_modules/library': { resolved: 'library', link: true },
  };
  mkdirSync(join(project, 'library'));
  mkdirSync(join(project, 'scripts'));
  for (const name of ['install.mjs', 'freshness.mjs']) {
    copyFileSync(join('scripts', name), join(project, 'scripts', name));
  }
  const lockFile = join(project, 'package-lock.json');
  writeFileSync(join(project, 'package.json'), JSON.stringify(packages['']));
  writeFileSync(join(project, 'library', 'package.json'), JSON.stringify(packages.library));
  writeFileSync(lockFile, JSON.stringify({ name: 'sample', lockfileVersion: 3, packages }));

  const install = () => {
    const program = "import('./scripts/install.mjs').then(each => each.installWhenNeeded())";
    const { status, stderr } = spawnSync(process.execPath, ['-e', program], { cwd: project });
    expect(status, stderr.toString()).toBe(0);
    return stderr.toString().includes('Installing') ? 'installed' : 'left as it was';
  };
  expect([install(), install()]).toEqual(['installed', 'left as it was']);
  appendFileSync(lockFile, '\n');
  expect([install(), install()]).toEqual(['installed', 'left as it was']);
});
