/*
 * Builds small signed releases, serves them over a local TLS server and checks that an
 * installation can be updated without ever being left broken. publish and sign fill the releases
 * folder that answer reads from, install unpacks one of them into a fresh folder, and update runs
 * the updater on it in a process of its own. digest and askVersion then show whether the old or
 * the new version is in place. Most tests also list the folder around the installation, where no
 * temporary files may remain. The server, the releases and isStalling are shared by all tests.
 */
import { type ChildProcess, execFile, execFileSync, spawn, spawnSync } from 'node:child_process';
import { createHash, generateKeyPairSync, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import type { ServerResponse } from 'node:http';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import {
  createTestHome,
  type TestHome,
  WITH_WAITING_PARENT,
} from '@tarn-code/testkit/homes/createTestHome';
import { startConnectProxy } from '@tarn-code/testkit/network/startConnectProxy';
import { startTlsServer, type TlsServer } from '@tarn-code/testkit/network/startTlsServer';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { startTerminal } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { buildStandalone, signChecksums } from '../scripts/build/standalone.mjs';
import { makeRelease } from './support/releases.ts';
import { buildScript, runForReports } from './support/runScript.ts';
import { letKeyboardRest } from './support/scenario.ts';

const own = generateKeyPairSync('ed25519');
/**
 * Signs just as well, but the updater is given only the public half of the other pair.
 */
const foreign = generateKeyPairSync('ed25519');
const publicKey = own.publicKey.export({ type: 'spki', format: 'der' }).toString('base64');
const script = 'e2e/support/standaloneUpdate.ts';

let home: TestHome;
let server: TlsServer;
let releases: string;
/**
 * Set by publish. One variable serves all versions, so the name of the archive must not depend on
 * the version.
 */
let archiveName: string;
let env: Record<string, string>;
/** Archives begin to arrive and never end. */
let isStalling = false;

beforeAll(async () => {
  home = createTestHome({ git: false });
  releases = join(home.home, 'releases');
  for (const version of ['1.0.0', '1.1.0']) {
    publish(version, makeSmallProgram(version), 'exec cat "${1%cli.js}index.js"');
  }
  server = await startTlsServer(({ url = '' }, response) => answer(url, response));
  env = {
    ...home.env,
    ...WITH_WAITING_PARENT,
    SHELL: '/bin/bash',
    TARN_UPDATE_BASE_URL: `https://127.0.0.1:${server.port}/`,
    // The certificate is for another name.
    NODE_TLS_REJECT_UNAUTHORIZED: '0',
  };
});

afterAll(async () => {
  await server.close();
  home.remove();
});

/**
 * Puts a release at releases/v<version>. The signature comes last because it covers the checksums
 * of the finished archive.
 */
function publish(version: string, packageFolder: string, runtimeScript: string): void {
  const folder = join(releases, `v${version}`);
  const runtime = join(home.home, 'runtime');
  writeFileSync(runtime, `#!/bin/sh\n${runtimeScript}\n`, { mode: 0o755 });
  archiveName = basename(buildStandalone(folder, { runtime, packageFolder }));
  sign(folder);
}

/**
 * So many updates need a program that does nothing but say its version, without a real runtime. It still
 * fills a disk.
 */
function makeSmallProgram(version: string): string {
  const packageFolder = join(home.home, 'packages', version);
  const part = `dist/part-${version}.js`;
  const manifest = { name: '@tarn-code/tarn-code', version, files: ['index.js', part] };
  home.write(join(packageFolder, 'package.json'), manifest);
  home.write(join(packageFolder, 'index.js'), `${version}\n`);
  // The version is part of the file name, so old and new differ in their list of files as well.
  // Random data hardly shrinks: 500,000 bytes become 1,000,000 hex digits, and the archive still
  // needs about half of that.
  home.write(join(packageFolder, part), randomBytes(500_000).toString('hex'));
  return packageFolder;
}

/**
 * Maps the path of a request straight to a file under releases and answers 404 for what is not
 * there.
 */
function answer(url: string, response: ServerResponse): void {
  const path = join(releases, url);
  if (!existsSync(path)) {
    response.statusCode = 404;
    return void response.end();
  }
  const content = readFileSync(path);
  if (!isStalling || !url.endsWith(archiveName)) return void response.end(content);
  // Promises the whole length but sends at most 100,000 bytes and leaves the response open, so the
  // client goes on waiting for the rest.
  response.setHeader('content-length', content.length);
  response.write(content.subarray(0, 100_000));
}

/**
 * Uses our own key unless another pair is given.
 */
function sign(folder: string, { privateKey } = own): void {
  signChecksums(folder, privateKey.export({ type: 'pkcs8', format: 'pem' }));
}

/** Unpacks a version into a folder of its own. */
function install(name: string, version = '1.0.0'): string {
  const folder = join(home.home, name);
  // Fails if the folder exists, so every test needs a name of its own.
  mkdirSync(folder);
  execFileSync('tar', ['-xzf', join(releases, `v${version}`, archiveName), '-C', folder]);
  // The archive holds one folder, tarn-code. Its parent belongs to this installation alone, which
  // lets tests look there for leftovers.
  return join(folder, 'tarn-code');
}

/** Gives for each folder what went wrong, or null. */
function update(version: string, ...folders: string[]): Promise<(string | null)[]> {
  // All the folders are handled by one run of the script.
  const given = [version, '1.0.0', publicKey, ...folders];
  return runForReports(script, given, { cwd: home.home, env });
}

async function askVersion(folder: string): Promise<string> {
  return (await promisify(execFile)(join(folder, 'bin', 'tarn'), ['-v'], { env })).stdout.trim();
}

/**
 * The signal is null if the process ended by itself. Call it before the process can have ended,
 * since the event is not repeated.
 */
async function endOf(process: ChildProcess): Promise<{ signal: NodeJS.Signals | null }> {
  const [, signal] = await once(process, 'exit');
  return { signal };
}

/**
 * Covers the path of every entry and the content of plain files; links and folders count by path
 * only. The paths are absolute, so only digests of the same folder can be compared.
 */
function digest(folder: string): string {
  const hash = createHash('sha256');
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    hash.update(`${path}\0`);
    if (entry.isFile()) hash.update(readFileSync(path));
  }
  return hash.digest('hex');
}

test('a new version takes the place of the old one, and the user can call it', async () => {
  for (const version of ['2.0.0', '2.1.0']) {
    const options = { publicKey };
    const folder = makeRelease(join(home.home, 'packages', version), version, options);
    // This test needs the real program, so the runtime hands all its arguments to the Node.js that
    // runs the tests.
    publish(version, folder, `exec '${process.execPath}' "$@"`);
  }
  // The release that is offered is read from here; 2.0.0 is the one installed.
  home.write(join(releases, 'latest', 'VERSION'), '2.1.0\n');
  const folder = install('good', '2.0.0');
  expect(await askVersion(folder)).toBe('2.0.0');
  writeFileSync(join(home.home, 'dotfiles'), 'alias l=ls\n', { mode: 0o600 });
  // The start file is a link, as with people who keep such files elsewhere. The update has to
  // write through it, and the check below reads the target.
  symlinkSync('dotfiles', join(home.home, '.bashrc'));

  home.trustProject();
  // Releases come from where the user's files say, and by the user's proxy.
  const proxy = await startConnectProxy(server.port);
  home.write(join(home.tarnHome, 'settings.json'), { proxy: proxy.url });
  home.write(join(home.tarnHome, '.env'), 'TARN_UPDATE_BASE_URL=https://releases.example\n');
  // Taken out of the environment, so that the address in the .env file is the one that counts.
  const { TARN_UPDATE_BASE_URL: _base, ...others } = env;
  const start = { cwd: home.project, env: others };
  const terminal = startTerminal(join(folder, 'bin', 'tarn'), [], start);
  onTestFinished(async () => {
    await terminal.close();
    await proxy.close();
  });
  await terminal.waitForText('Tarn Code 2.1.0 is available');
  await letKeyboardRest();
  await terminal.type('\n');
  // The three parts must come in this order: the note on .bashrc, the new version, then the
  // prompt. The s flag lets the dots run across lines.
  await terminal.waitForText(/\.bashrc adds .*v2\.1\.0.*Type a prompt/s);
  expect(await askVersion(folder)).toBe('2.1.0');
  expect(readdirSync(join(folder, '..'))).toEqual(['tarn-code']);

  expect(home.read(join(home.home, 'dotfiles'))).toMatch(/^alias l=ls\n\n# Tarn Code PATH block/);
  const shell = { env: { ...env, HOME: home.home }, encoding: 'utf8' } as const;
  // An interactive bash reads .bashrc, so the bare name is found only if the added block works.
  // What bash itself prints to stderr is caught by the pipes.
  const callByName = () => execFileSync('bash', ['-ic', 'tarn -v'], { ...shell, stdio: 'pipe' });
  expect(callByName()).toBe('2.1.0\n');

  // As if an update had been killed between its two last steps.
  renameSync(folder, `${folder}.old-${spawnSync('true').pid}`);
  expect(callByName()).toBe('2.1.0\n');
  expect(readdirSync(join(folder, '..'))).toEqual(['tarn-code']);
});

// Each case gets a copy of the 1.1.0 release under the name 3.0.0 and spoils it in one way. The
// message shows which check refused it.
test.each<[name: string, message: string, spoil: (folder: string) => void]>([
  [
    'a changed byte',
    'does not have the digest',
    folder => {
      const content = readFileSync(join(folder, archiveName));
      // Flips a single bit and keeps the length, so only the digest can tell.
      content[content.length - 1000]! ^= 1;
      writeFileSync(join(folder, archiveName), content);
    },
  ],
  ['a foreign signature', 'possible tampering', folder => sign(folder, foreign)],
  [
    'an older version under a new name',
    '3.0.0 was asked for, but the release is 1.0.0',
    folder => cpSync(join(releases, 'v1.0.0'), folder, { recursive: true }),
  ],
  [
    'a runtime that is a link out of the folder',
    'holds no installation',
    folder => {
      execFileSync('tar', ['-xzf', archiveName], { cwd: folder });
      const runtime = join(folder, 'tarn-code', 'node', 'bin', 'node');
      rmSync(runtime);
      symlinkSync(process.execPath, runtime);
      execFileSync('tar', ['-czf', archiveName, 'tarn-code'], { cwd: folder });
      const archive = readFileSync(join(folder, archiveName));
      const sum = createHash('sha256').update(archive).digest('hex');
      // Checksum and signature are made anew for the repacked archive. Both checks then pass, and
      // the refusal has to come from looking at what the archive contains.
      writeFileSync(join(folder, 'SHA256SUMS'), `${sum}  ${archiveName}\n`);
      sign(folder);
    },
  ],
])('%s leaves the old version as it was', async (name, message, spoil) => {
  const folder = install(name);
  const before = digest(folder);
  const release = join(releases, 'v3.0.0');
  cpSync(join(releases, 'v1.1.0'), release, { recursive: true });
  spoil(release);
  expect(await update('3.0.0', folder)).toEqual([expect.stringContaining(message)]);
  // The next case copies into the same place and must not find files of this one.
  rmSync(release, { recursive: true });
  expect(digest(folder)).toBe(before);
  expect(readdirSync(join(folder, '..'))).toEqual(['tarn-code']);
});

/**
 * Mounting a small disk without being root needs namespaces of one's own, which not every system
 * permits. The harmless command "true" finds out.
 */
const hasNamespaces =
  spawnSync('unshare', ['--user', '--map-root-user', '--mount', 'true']).status === 0;

/** Copies an installation to a small disk, and updates it with ever more room until that succeeds. */
const ON_FULL_DISK = `
set -e
disk=$1 folder=$1/tarn-code
mount -t tmpfs -o size=20m none "$disk"
cp -a "$2" "$folder"; shift 2
digest() { find "$folder" -type f -exec sha256sum {} + | sort | sha256sum; }
before=$(digest)
head -c 20m /dev/zero > "$disk/rest" 2> /dev/null || true
for free in 0 4k 300k 500k 500k 500k 20m; do
  truncate -s "-$free" "$disk/rest" 2> /dev/null || : > "$disk/rest"
  result=$("$@")
  [ "$result" = null ] || [ "$(digest)" = "$before" ] || result=changed
  echo $("$folder/bin/tarn" -v) $(ls -A "$disk") "$result"
  [ "$result" != null ] || exit 0
done`;

// The script fills the disk with the file "rest" and shrinks it before each round, by 0, 4k, 300k
// and three times 500k, which adds up to 1,804k. The last round frees all of it. Each round prints
// the version, the files on the disk and the updater's answer, or "changed" if a failed update
// altered a file.
test.skipIf(!hasNamespaces)('on a full disk the old version stays whole', async () => {
  const folder = install('small');
  const disk = join(home.home, 'disk');
  mkdirSync(disk);
  const given = ['1.1.0', '1.0.0', publicKey, join(disk, 'tarn-code')];
  const update = [process.execPath, buildScript(script), ...given];
  // The "sh" after the script is its $0, disk and folder are $1 and $2. After "shift 2" only the
  // update command is left in "$@".
  const { stdout } = await promisify(execFile)(
    'unshare',
    [
      '--user',
      '--map-root-user',
      '--mount',
      'sh',
      '-c',
      ON_FULL_DISK,
      'sh',
      disk,
      folder,
      ...update,
    ],
    { env },
  );
  const answers = stdout.trim().split('\n');
  // Only the last round may succeed, and the loop stops there.
  expect(answers.pop()).toBe('1.1.0 rest tarn-code null');
  // At least four rounds must have failed, or the disk was hardly ever full at an interesting
  // moment.
  expect(answers.length).toBeGreaterThan(3);
  for (const answer of answers) expect(answer).toMatch(/^1\.0\.0 rest tarn-code "ENOSPC/);
});

test('two updates never run at once, and a killed one is no obstacle', async () => {
  const folder = install('busy');
  const before = digest(folder);
  // The first update now hangs in its download and keeps the lock for as long as the test needs.
  isStalling = true;
  const first = spawn(
    process.execPath,
    [buildScript(script), '1.1.0', '1.0.0', publicKey, folder],
    { env, stdio: 'ignore' },
  );
  const lock = join(folder, '..', '.tarn-update.lock');
  // The lock holds the process number of its owner. Waiting for the full number avoids starting
  // the second update before the first has the lock.
  await expect.poll(() => existsSync(lock) && readFileSync(lock, 'utf8')).toBe(String(first.pid));
  expect(await update('1.1.0', folder)).toEqual([expect.stringContaining('Another update')]);
  // Listens before the kill, so that the exit cannot be missed.
  const ended = new Promise(resolve => first.once('exit', resolve));
  first.kill('SIGKILL');
  await ended;
  isStalling = false;
  expect(digest(folder)).toBe(before);

  // The lock of the killed process still lies there, and this update has to get past it.
  expect(await update('1.1.0', folder)).toEqual([null]);
  expect(await askVersion(folder)).toBe('1.1.0');
  expect(readdirSync(join(folder, '..'))).toEqual(['tarn-code']);
});

test('whenever an update is killed, the user can start the old version or the new one', async () => {
  const preload = pathToFileURL(join(projectFolder, 'e2e/support/dieAtDiskChange.mjs')).href;
  const versions = new Set<string>();
  // Runs one update that dies at the given disk change, then asks for the version as the user
  // would. Each run has its own folder and HOME, so several can go on at once.
  const killAt = async (change: number) => {
    const folder = install(`killed at ${change}`);
    // The command that the update makes is for this one.
    const user = { ...env, HOME: join(home.home, `user ${change}`) };
    const run = [buildScript(script), '1.1.0', '1.0.0', publicKey, folder];
    const { signal } = await endOf(
      spawn(process.execPath, ['--import', preload, ...run], {
        env: { ...user, DIE_AT: String(change), DIE_BELOW: join(folder, '..') },
        stdio: 'ignore',
      }),
    );
    const made = join(user.HOME, '.local', 'bin', 'tarn');
    // If the update got as far as making the command, that command must work; before that, the
    // user has only the one in the folder.
    const command = existsSync(made) ? made : join(folder, 'bin', 'tarn');
    const { stdout } = await promisify(execFile)(command, ['-v'], { env: user });
    versions.add(stdout.trim());
    return { folder, wasKilled: signal !== null };
  };
  // Tries the changes 1 to 4, then 5 to 8 and so on. Once a run in a group ends without being
  // killed, the number is beyond the last change and the loop is done.
  for (let first = 1, goesOn = true; goesOn; first += 4) {
    const changes = Array.from({ length: 4 }, (_, index) => first + index);
    const killed = await Promise.all(changes.map(killAt));
    goesOn = killed.every(({ wasKilled }) => wasKilled);
    // The next update works, and leaves nothing of the killed one.
    const folders = killed.map(({ folder }) => folder);
    expect(await update('1.1.0', ...folders), `from ${first}`).toEqual(folders.map(() => null));
    const left = folders.map(folder => readdirSync(join(folder, '..')));
    expect(left, `from ${first}`).toEqual(folders.map(() => ['tarn-code']));
  }
  // Seeing both versions proves that the kills fell before the switch as well as after it.
  expect([...versions].sort()).toEqual(['1.0.0', '1.1.0']);
});

test('of those that find the lock of a dead owner at the same time, one gets it', async () => {
  const locks = Array.from({ length: 10 }, (_, index) => join(home.home, `${index}.lock`));
  // Each lock names a process that has already ended.
  for (const lock of locks) writeFileSync(lock, String(spawnSync('true').pid));
  const waiting = Array.from({ length: 6 }, () =>
    spawn(process.execPath, [buildScript('e2e/support/updateLock.ts'), ...locks], { env }),
  );
  // Takes one line of JSON from every process. It must be called before the lines can arrive.
  const hear = () =>
    Promise.all(waiting.map(async ({ stdout }) => JSON.parse(String(await once(stdout, 'data')))));
  // The first line only says that a process is ready. Without this wait, those that start faster
  // would take the locks before the others try.
  await hear();
  for (const { stdin } of waiting) stdin.write('now\n');
  const answers: boolean[][] = await hear();
  // The inputs close only when every answer is in, so nobody is told to leave while others still
  // try.
  for (const { stdin } of waiting) stdin.end();
  // answers holds a list of booleans for each process. For each lock this counts the processes
  // that got it, and the count must be one, neither none nor two.
  const owners = locks.map((_, index) => answers.filter(taken => taken[index]).length);
  expect(owners).toEqual(locks.map(() => 1));
});
