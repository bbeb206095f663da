/*
 * Runs the folder lease against real folders and processes. Each test gets a fresh temporary
 * folder with the path to lease in it. `writeLease` forges what a foreign owner would leave
 * behind, so a test chooses the pid, place and age that `acquireFolderLease` then judges.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getProcessPlace } from '../process/processOwner.ts';
import { acquireFolderLease } from './folderLease.ts';

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'lease-'));
  path = join(folder, 'log');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** The lease of another process, which was last heard of an hour ago. */
function writeLease(owner: { pid: number; place: string }): void {
  mkdirSync(`${path}.lease`);
  const file = join(`${path}.lease`, 'owner.json');
  writeFileSync(file, JSON.stringify({ ...owner, token: 'other' }));
  // An hour is far beyond the default `staleMs` of 30 seconds, so age alone would free this lease.
  const past = new Date(Date.now() - 3_600_000);
  utimesSync(file, past, past);
}

test('of many that want it one gets it, and the next one when that gives it back', async () => {
  const results = await Promise.allSettled(
    Array.from({ length: 8 }, () => acquireFolderLease(path)),
  );
  const leases = results.flatMap(each => (each.status === 'fulfilled' ? each.value : []));
  expect(leases).toHaveLength(1);
  // Starts waiting while the first lease is still held, so it can succeed only by polling after
  // the release.
  const next = acquireFolderLease(path, { waitMs: 5_000 });
  leases[0]?.release();
  (await next).release();
});

// The parent process is surely alive and is not this one. Age counts only for an owner elsewhere.
test.each<[string, () => { pid: number; place: string }, boolean]>([
  ['lives here, but was silent', () => ({ pid: process.ppid, place: getProcessPlace() }), false],
  ['is silent on another machine', () => ({ pid: 1, place: 'elsewhere boot 1' }), true],
])('an owner that %s: %s', async (_name, owner, isFree) => {
  writeLease(owner());
  const taken = await acquireFolderLease(path).then(
    () => true,
    () => false,
  );
  expect(taken).toBe(isFree);
});

test('the lease of a killed process is free at once; an owner hears that it has lost its own', async () => {
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
  await once(child, 'spawn');
  writeLease({ pid: child.pid ?? 0, place: getProcessPlace() });
  await expect(acquireFolderLease(path)).rejects.toThrow(`process ${child.pid}`);
  child.kill('SIGKILL');
  // Until the exit has been seen, the pid could still pass for a living process.
  await once(child, 'exit');

  let isLost = false;
  const onLost = () => void (isLost = true);
  const lease = await acquireFolderLease(path, { updateMs: 10, onLost });
  // Nothing is awaited between removal and replacement, so the timer can't see a missing folder:
  // it finds a foreign token.
  rmSync(`${path}.lease`, { recursive: true });
  writeLease({ pid: process.ppid, place: getProcessPlace() });
  await expect.poll(() => isLost).toBe(true);
  lease.release();
  expect(lease.compromised).toBe(true);
  // Still refused, which shows that `release` left the new owner's folder alone.
  await expect(acquireFolderLease(path)).rejects.toThrow('belongs to');
});
