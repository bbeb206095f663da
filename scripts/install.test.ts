/*
 * Runs the installer in a throwaway workspace, each time as a new process, and reads from stderr
 * whether it installed or left things alone. Both packages are local folders that the lock file
 * links.
 */
import { spawnSync } from 'node:child_process';
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

test('installs all there is, once, and again when the lock file changes', () => {
  const project = mkdtempSync(join(tmpdir(), 'tarn-install-'));
  onTestFinished(() => rmSync(project, { recursive: true, force: true }));
  // The entry '' also becomes the project's package.json, because the first run uses `npm ci`,
  // which refuses a lock file that doesn't fit the manifests.
  const packages = {
    '': { name: 'sample', workspaces: ['library'], devDependencies: { tool: 'file:tool' } },
    library: { name: 'library', version: '1.0.0' },
    tool: { name: 'tool', version: '1.0.0', dev: true },
    'node_modules/library': { resolved: 'library', link: true },
    'node_modules/tool': { resolved: 'tool', link: true },
  };
  mkdirSync(join(project, 'library'));
  mkdirSync(join(project, 'tool'));
  mkdirSync(join(project, 'scripts', 'build'), { recursive: true });
  // Read relative to the working directory, so the test has to run from the project folder.
  for (const name of ['install.mjs', 'build/freshness.mjs']) {
    copyFileSync(join('scripts', name), join(project, 'scripts', name));
  }
  const lockFile = join(project, 'package-lock.json');
  writeFileSync(join(project, 'package.json'), JSON.stringify(packages['']));
  writeFileSync(join(project, 'library', 'package.json'), JSON.stringify(packages.library));
  writeFileSync(join(project, 'tool', 'package.json'), JSON.stringify(packages.tool));
  writeFileSync(lockFile, JSON.stringify({ name: 'sample', lockfileVersion: 3, packages }));

  const install = () => {
    const program = "import('./scripts/install.mjs').then(each => each.installWhenNeeded())";
    // Under "production" npm would leave out `tool`, a dev dependency, if the installer didn't ask
    // for it.
    const env = { ...process.env, NODE_ENV: 'production' };
    const { status, stderr } = spawnSync(process.execPath, ['-e', program], { cwd: project, env });
    expect(status, stderr.toString()).toBe(0);
    return stderr.toString().includes('Installing') ? 'installed' : 'left as it was';
  };
  expect([install(), install()]).toEqual(['installed', 'left as it was']);
  expect(existsSync(join(project, 'node_modules', 'tool', 'package.json'))).toBe(true);
  // The JSON means the same, but its hash no longer equals the stamp. As node_modules exists now,
  // this run takes `npm install`.
  appendFileSync(lockFile, '\n');
  expect([install(), install()]).toEqual(['installed', 'left as it was']);
});
