/*
 * Exercises the locks with real lock files in a temporary folder, where nested or parallel calls
 * on the same path play the rival owners. Owners that died or went silent are staged by editing
 * the content of a lock or its modification time. Empty folder listings confirm that locks and
 * guards were removed.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { installExclusively, withFileLock, withFileLockSync } from './fileLock.ts';

let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'lock-'));
  file = join(folder, 'state.json');
});

afterEach(() => rmSync(folder, { recursive: true }));

test('one after another, also after a failure', async () => {
  let inside = 0;
  const work = async () => {
    // Overlapping runs would raise this to 2, and the rejection would then carry another message
    // than `failed`.
    expect(++inside).toBe(1);
    await new Promise(resolve => setTimeout(resolve, 2));
    inside--;
    throw new Error('failed');
  };
  const runs = Array.from({ length: 10 }, () => withFileLock(file, work));
  const results = await Promise.allSettled(runs);
  expect(results.map(result => result.status === 'rejected' && result.reason.message)).toEqual(
    Array(10).fill('failed'),
  );
  expect(readdirSync(folder)).toEqual([]);
});

test('gives up with the name of the holder', async () => {
  await withFileLock(file, async () => {
    await expect(withFileLock(file, () => {}, { waitMs: 50 })).rejects.toThrow(
      `process ${process.pid} holds the lock`,
    );
    // Blocking here would keep the holder from ever finishing.
    expect(() => withFileLockSync(file, () => {})).toThrow('already locked by this process');
  });
});

test('takes over from a dead owner at once', () => {
  const ended = spawnSync(process.execPath, ['-e', '']);
  withFileLockSync(file, () => {
    const lock = JSON.parse(readFileSync(`${file}.lock`, 'utf8'));
    // Only the process id is replaced, by that of a program that has already exited. The wait of 1
    // second below is far shorter than the 30 seconds of allowed silence, so age can't explain the
    // take-over.
    writeFileSync(join(folder, 'other.lock'), JSON.stringify({ ...lock, pid: ended.pid }));
  });
  expect(withFileLockSync(join(folder, 'other'), () => 'done', { waitMs: 1000 })).toBe('done');
});

test('takes over from a silent owner, who then leaves the new lock alone', async () => {
  const lockPath = `${file}.lock`;
  const first = withFileLock(file, async () => {
    const own = readFileSync(lockPath, 'utf8');
    utimesSync(lockPath, 0, 0);
    let finishSecond = () => {};
    const second = withFileLock(file, () => new Promise<void>(resolve => (finishSecond = resolve)));
    await expect.poll(() => readFileSync(lockPath, 'utf8')).not.toBe(own);
    // Wrapped in an object, since returning the bare promise would make the first lock wait for
    // the second work, which ends only after `finishSecond` is called below.
    return { finishSecond: () => finishSecond(), second };
  });
  const { finishSecond, second } = await first;
  expect(readdirSync(folder)).toEqual(['state.json.lock']);
  finishSecond();
  await second;
  expect(readdirSync(folder)).toEqual([]);
});

test('a lock from before the clock was put back stops nothing', () => {
  const tomorrow = Date.now() / 1000 + 24 * 60 * 60;
  for (const path of [`${file}.lock`, `${file}.lock.guard`]) {
    writeFileSync(path, '');
    utimesSync(path, tomorrow, tomorrow);
  }
  // The first try only clears the old guard and reports failure; a later one makes its own guard
  // and removes the lock. That is why some waiting time is needed.
  expect(withFileLockSync(file, () => 'done', { waitMs: 1000 })).toBe('done');
});

test.skipIf(process.platform === 'win32')('a pipe in the place of the lock stops nothing', () => {
  execFileSync('mkfifo', [`${file}.lock`]);
  expect(() => withFileLockSync(file, () => {}, { waitMs: 50 })).toThrow('Gave up');
});

test('long work keeps its lock', async () => {
  // The holder refreshes its lock every 50 ms, a third of `staleMs`. The rival waits 500 ms, long
  // enough to take over a lock that went more than 150 ms without a refresh.
  const options = { staleMs: 150, waitMs: 500 };
  await withFileLock(
    file,
    async () => {
      await expect(withFileLock(file, () => {}, options)).rejects.toThrow('Gave up');
    },
    options,
  );
});

test('a file is installed only where nothing is', async () => {
  writeFileSync(file, 'new');
  const target = join(folder, 'target');
  expect(await installExclusively(file, target)).toBe(true);
  writeFileSync(join(folder, 'newer'), 'newer');
  expect(await installExclusively(join(folder, 'newer'), target)).toBe(false);
  expect(readFileSync(target, 'utf8')).toBe('new');
});
