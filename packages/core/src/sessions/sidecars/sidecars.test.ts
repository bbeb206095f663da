/*
 * Runs the sidecar modules against real files and real process ids. Each test gets its own
 * temporary folder, which TARN_HOME names, so the registry's folder is created there and not in
 * the user's home. The registry remembers the path of its own record in module state, so tests
 * share that state and must withdraw the record before the next one begins. The last test forges
 * records of other processes from this process's own one and checks which are listed, kept or
 * deleted.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Storage } from '../../config/storage/storage.ts';
import { readProcStartToken } from '../../utils/process/processIdentity.ts';
import { readRuntimeStatus, writeRuntimeStatus } from './runtimeStatus.ts';
import {
  deriveSessionName,
  listLiveSessions,
  patchSessionRecord,
  readOwnSessionRecord,
  registerSession,
  unregisterSession,
} from './sessionRegistry.ts';
import {
  clearWorktreeSession,
  readWorktreeSession,
  writeWorktreeSession,
} from './worktreeSession.ts';

const SESSION_ID = '3f2b8c1e-9d4a-4b6f-8e21-5a7c9d0b1e23';
/**
 * The call returns only after the child has exited, so this id belongs to a process that no longer
 * runs.
 */
const { pid: deadPid } = spawnSync(process.execPath, ['-e', '']);
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'sidecars-'));
  vi.stubEnv('TARN_HOME', home);
});

afterEach(async () => {
  // Has to come first: it forgets the remembered path, which would otherwise lead the next test
  // into the deleted folder, and without a remembered path it looks in the folder of the stubbed
  // variable.
  await unregisterSession();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test('the worktree of a session', async () => {
  const path = join(home, 'x.worktree.json');
  const names = ['slug', 'worktreePath', 'worktreeBranch', 'originalCwd', 'originalBranch'];
  const session = {
    ...Object.fromEntries(names.map(name => [name, name])),
    originalHeadCommit: 'abc',
    addedLater: 1,
  };
  expect(await readWorktreeSession(path)).toBeNull();
  // Broken JSON, JSON that is no object, and an optional field of the wrong type all count as no
  // binding.
  for (const text of ['{', 'null', JSON.stringify({ ...session, workspaceCwd: 1 })]) {
    writeFileSync(path, text);
    expect(await readWorktreeSession(path)).toBeNull();
  }
  writeFileSync(path, JSON.stringify(session));
  const found = await readWorktreeSession(path);
  // The validator hands back the parsed object itself, so a field it doesn't know, such as
  // addedLater, survives reading and rewriting.
  expect(found).toEqual(session);
  await writeWorktreeSession(path, { ...found!, slug: 'new' });
  expect(await readWorktreeSession(path)).toEqual({ ...session, slug: 'new' });
  await expect(readWorktreeSession(path, AbortSignal.abort('stop'))).rejects.toBe('stop');
  // A folder can't be read as a file, and that error reaches the caller instead of turning into
  // null.
  await expect(readWorktreeSession(home)).rejects.toMatchObject({ code: 'EISDIR' });
  await clearWorktreeSession(path);
  expect(await readWorktreeSession(path)).toBeNull();
});

test('the process that runs a session is known, unless its record is damaged', async () => {
  const path = await writeRuntimeStatus(new Storage(home, home).getRuntimeStatusPath(SESSION_ID), {
    sessionId: SESSION_ID,
    workDir: home,
  });
  expect(await readRuntimeStatus(path)).toMatchObject({ pid: process.pid, hostname: hostname() });
  writeFileSync(path, '{"pid":');
  expect(await readRuntimeStatus(path)).toBeNull();
});

// Runs of other characters become one hyphen, and hyphens at the ends go: "my project!" gives
// "my-project", "!!!" leaves nothing and falls back to "session", and 40 letters are cut to 32.
test.each([
  ['/x/my project!', /^my-project-[0-9a-f]{2}$/],
  ['/x/!!!', /^session-[0-9a-f]{2}$/],
  [`/x/${'ü'.repeat(40)}`, /^ü{32}-[0-9a-f]{2}$/],
])('the name of a session in %s', (cwd, name) => {
  expect(deriveSessionName(cwd, SESSION_ID)).toMatch(name);
});

test('a session publishes, changes and withdraws what it says about itself', async () => {
  expect(await patchSessionRecord({ cwd: '/later' })).toBe(false);
  expect(await registerSession({ sessionId: SESSION_ID, cwd: '/x/app' })).toBe(true);
  expect(await patchSessionRecord({ cwd: '/y', ipcPath: '/socket', ipcToken: 't' })).toBe(true);
  // An undefined value overwrites the old one in the merged record and is then left out of the
  // JSON, which is how an address is withdrawn.
  expect(await patchSessionRecord({ ipcPath: undefined, ipcToken: undefined })).toBe(true);
  const record = await readOwnSessionRecord();
  expect(record).toMatchObject({ sessionId: SESSION_ID, cwd: '/y', pid: process.pid });
  expect(record).not.toHaveProperty('ipcToken');
  expect(await listLiveSessions()).toEqual([record]);
  await unregisterSession();
  expect(await listLiveSessions()).toEqual([]);
});

// The forged records need a process start token and a namespace id, which are null on some
// systems.
test.runIf(process.platform === 'linux')('the records of others', async () => {
  await registerSession({ sessionId: SESSION_ID, cwd: '/x/app' });
  const folder = join(home, 'sessions-live');
  const [name = ''] = readdirSync(folder);
  const own = JSON.parse(readFileSync(join(folder, name), 'utf8'));
  const add = (file: string, changes: object) =>
    writeFileSync(join(folder, file), JSON.stringify({ ...own, ...changes }));

  // The parent process surely lives during the test, so it can play another running session.
  const parent = { pid: process.ppid, procStart: readProcStartToken(process.ppid) };
  add('1.json', { ...parent, startedAt: 1, name: 'older' });
  add('2.json', { pid: deadPid, name: 'dead' });
  // The added digit changes the start time but not the boot id: the process lives, yet isn't the
  // one that wrote the record.
  add('3.json', { ...parent, procStart: `${own.procStart}0`, name: 'reused id' });
  add('4.json', { procStart: '0-0:1', name: 'other boot' });
  add('5.json', { procStart: '0-0:1', name: 'other boot, long ago' });
  // Sets the modification time to one second after the epoch, far beyond the seven days for which
  // records of another boot are kept.
  utimesSync(join(folder, '5.json'), 1, 1);
  add('6.json', { pidNs: 1, pid: deadPid, name: 'container' });
  add('7.json', { version: 2, pid: deadPid, name: 'later version' });
  expect((await listLiveSessions()).map(record => record.name)).toEqual(['older', own.name]);
  // Listing has deleted 2, 3 and 5. The others stay unlisted but untouched, since a foreign boot,
  // namespace or later version proves nothing about their owners.
  expect(readdirSync(folder).sort()).toEqual(['1.json', '4.json', '6.json', '7.json', name].sort());

  // Nobody touches what an earlier process with the same id has left.
  add(name, { procStart: own.procStart.replace(/\d+$/, '1') });
  expect(await patchSessionRecord({ cwd: '/' })).toBe(false);
  expect(await readOwnSessionRecord()).toBeUndefined();
  add(name, { version: 2 });
  await unregisterSession();
  expect(readdirSync(folder)).toContain(name);
});
