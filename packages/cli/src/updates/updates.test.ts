import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { getInstallationInfo } from './installKind.ts';
import { cleanupOrphanedManagedNpmUpdateArtifacts } from './managedNpmUpdate.ts';
import { getResumeArguments } from './updateBeforeRelaunch.ts';
import {
  describeUpdateCheckFailure,
  fetchGlobalNpmUpdateInfo,
  findUpdate,
  getBestAvailableUpdate,
  UpdateCheckTimeoutError,
  type UpdateInfo,
} from './updateCheck.ts';
import { updateEventEmitter } from './updateEvents.ts';
import { setUpdateHandler } from './updateHandler.ts';
import { formatUpdateInstructions } from './updateTexts.ts';

const home = useTestHome();

const PACKAGE = 'node_modules/@tarn-code/tarn-code/index.js';

test.each([
  [`lib/${PACKAGE}`, 'npm', 'npm install -g @tarn-code/tarn-code@2.0.0'],
  [`project/${PACKAGE}`, 'npm', 'belongs to a project'],
  [`.npm/_npx/0123/${PACKAGE}`, 'npx', 'npx @tarn-code/tarn-code@2.0.0'],
  [`tmp/bunx-0-tarn/${PACKAGE}`, 'bunx', 'bunx @tarn-code/tarn-code@2.0.0'],
  [`.bun/install/global/${PACKAGE}`, 'bun', 'bun add -g @tarn-code/tarn-code@2.0.0'],
  [`.config/yarn/global/${PACKAGE}`, 'yarn', 'yarn global add @tarn-code/tarn-code@2.0.0'],
  [`share/pnpm/global/5/${PACKAGE}`, 'pnpm', 'pnpm add -g @tarn-code/tarn-code@2.0.0'],
  ['Cellar/tarn-code/1.0.0/libexec/index.js', 'homebrew', 'brew upgrade tarn-code'],
  ['checkout/build/package/index.js', 'unknown', 'Manual update required.'],
])('%s was installed by %s', (path, packageManager, advice) => {
  // The path alone decides which installer is recognised, so an empty file is enough.
  home.write(join(home.home, path), '');
  const installation = getInstallationInfo(join(home.home, path));
  expect(installation.packageManager).toBe(packageManager);
  expect(formatUpdateInstructions(installation, '2.0.0').join('\n')).toContain(advice);
});

test('the command for an update by root stands in a line of its own', () => {
  // Ends up in two lines because the text begins with SUDO_PREFIX; the version replaces {latest}
  // in the second.
  const updateMessage = 'Update requires sudo. Please run: sudo npm install -g tarn@{latest}';
  const installation = { packageManager: 'npm', isGlobal: true, updateMessage } as const;
  expect(formatUpdateInstructions(installation, '2.0.0')).toEqual([
    'Update requires sudo. Please run:',
    '  sudo npm install -g tarn@2.0.0',
  ]);
});

const offer = (latest: string): UpdateInfo => {
  return { latest, current: '1.0.0', type: 'latest', name: 'tarn' };
};

// The first row has equal cores, so the nightly version wins against the order of versions. In the
// other two the higher version wins.
test.each([
  ['1.4.0-nightly.7', '1.4.0', '1.4.0-nightly.7'],
  ['1.4.0-nightly.7', '1.5.0', '1.5.0'],
  ['1.4.0-nightly.1', '1.3.9', '1.4.0-nightly.1'],
])('of the nightly %s and the stable %s, %s is offered', (nightly, stable, best) => {
  expect(getBestAvailableUpdate(offer(nightly), offer(stable))?.latest).toBe(best);
});

// An empty answer falls back to the current 1.0.0; undefined in the second column marks an answer
// that must be rejected.
test.each([
  ['"2.0.0"', '2.0.0'],
  ['["2.0.0"]', '2.0.0'],
  ['', '1.0.0'],
  ['["2.0.0", "3.0.0"]', undefined],
])('the package manager answers %s', async (stdout, latest) => {
  const asked = fetchGlobalNpmUpdateInfo('tarn', '1.0.0', 'latest', async () => ({ stdout }));
  if (latest) expect((await asked).latest).toBe(latest);
  else await expect(asked).rejects.toThrow('Invalid npm latest version response');
});

test('a version with a suffix of its build is not offered its own number', async () => {
  const brew = JSON.stringify({ formulae: [{ versions: { stable: '0.23.2' } }] });
  // A shell script that prints fixed JSON plays brew, so the default command runner is tested
  // along with the parsing.
  home.write(join(home.home, 'bin', 'brew'), `#!/bin/sh\necho '${brew}'\n`);
  const { chmodSync } = await import('node:fs');
  chmodSync(join(home.home, 'bin', 'brew'), 0o755);
  // Put in front, so that this script is found before a brew that the machine may have.
  process.env['PATH'] = `${join(home.home, 'bin')}:${process.env['PATH']}`;
  const installation = { packageManager: 'homebrew', isGlobal: true } as const;
  // 0.23.2-termux is read as 0.23.2, which equals the answer, so there is no offer; 0.23.1-termux
  // is read as 0.23.1 and gets one.
  expect(await findUpdate(installation, '0.23.2-termux', 'latest')).toBeUndefined();
  expect((await findUpdate(installation, '0.23.1-termux', 'latest'))?.latest).toBe('0.23.2');
});

// Network codes are found in the cause and in the message alike, and E404, which is not among
// them, falls to the registry error. The limit of 2500 ms rounds to 3s.
test.each([
  [new UpdateCheckTimeoutError(2500), 'registry did not respond within 3s'],
  [Object.assign(new Error('x'), { killed: true, signal: 'SIGTERM' }), 'did not respond'],
  [new Error('fetch failed', { cause: { code: 'ENOTFOUND' } }), 'registry unreachable'],
  [new Error('npm error code ECONNREFUSED'), 'registry unreachable'],
  [new Error('E404'), 'registry error'],
])('%s is told as "%s"', (error, words) => {
  expect(describeUpdateCheckFailure(error, 2500)).toContain(words);
});

test('a restart keeps the options, and not the beginning of the conversation', () => {
  // "big" stays because it is the value of -m. "fix it" and "old" go with their options,
  // --worktree=a is recognised without its value, and the loose "text" is dropped. The new session
  // is then appended.
  const argv = ['-m', 'big', '-i', 'fix it', '--resume', 'old', '--yolo', '--worktree=a', 'text'];
  expect(getResumeArguments(argv, 'id')).toEqual(['-m', 'big', '--yolo', '--resume', 'id']);
  expect(getResumeArguments([], undefined)).toEqual([]);
});

test('only what dead updates have left is removed', async () => {
  // 4194305 lies above the highest process id that Linux hands out, so no running process has it.
  const dead = 2 ** 22 + 1;
  const versions = join(home.home, 'versions');
  // All of these must survive: the first belongs to the running test, the next three have a
  // malformed version or process id, and the last is an installed version.
  const names = [
    `.1.2.3-${process.pid}-abc123`,
    `.1.2-${dead}-abc123`,
    `.1.2.3-0${dead}-abc123`,
    `.01.2.3-${dead}-abc123`,
    '1.2.3',
  ];
  for (const name of [...names, `.1.2.3-${dead}-abc123`]) {
    mkdirSync(join(versions, name), { recursive: true });
  }
  // Its name fits the pattern, but it is a link and not a folder, so it must stay as well.
  symlinkSync(versions, join(versions, `.1.2.4-${dead}-abc123`));
  for (const name of [`active.json.${dead}`, `active.json.${process.pid}`, 'active.json.tmp']) {
    writeFileSync(join(home.home, name), '');
  }
  // Goes by the process id in each name: of the folders one disappears, and of the active.json
  // files the one with the dead id.
  await cleanupOrphanedManagedNpmUpdateArtifacts(home.home, versions);
  expect(readdirSync(versions).sort()).toEqual([...names, `.1.2.4-${dead}-abc123`].sort());
  expect(
    readdirSync(home.home)
      .filter(name => name.startsWith('active'))
      .sort(),
  ).toEqual([`active.json.${process.pid}`, 'active.json.tmp'].sort());
});

test('notices wait for the end of the answer', () => {
  // The handler reads this object at each event, so false makes it hold the message back.
  const isIdle = { current: false };
  const addItem = vi.fn();
  const handler = setUpdateHandler(addItem, vi.fn(), isIdle);
  updateEventEmitter.emit('update-info', { message: 'news' });
  expect(addItem).not.toHaveBeenCalled();
  handler.flush();
  expect(addItem).toHaveBeenCalledWith({ type: 'info', text: 'news' });
  handler.cleanup();
  updateEventEmitter.emit('update-info', { message: 'more' });
  // Once the handler is off, the second message isn't even queued, so this flush has nothing to
  // show.
  handler.flush();
  expect(addItem).toHaveBeenCalledOnce();
});
