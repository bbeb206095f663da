/*
 * Drives real child processes against one set of fake programs and checks both what they do and
 * what is recorded about them. The steps share one folder of fakes and one environment, and go
 * from plain output through matched answers, file editing and streaming to a program that is
 * killed midway.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakePrograms } from './createFakePrograms.ts';

test('a fake program stands before the real one, plays its part and records the call', async () => {
  const programs = createFakePrograms();
  onTestFinished(programs.remove);
  const env = { PATH: programs.path, MARK: 'seen' };

  programs.add('git', {
    stdout: 'out',
    stderr: 'err',
    exitCode: 4,
    recordsStdin: true,
    recordsEnv: true,
  });
  // The blank, quotes and dollar sign must arrive untouched, which shows that no shell expands the
  // arguments on the way.
  const { stdout, stderr, status } = spawnSync('git', ['a b', '"$c"'], { env, input: 'in' });
  expect([String(stdout), String(stderr), status]).toEqual(['out', 'err', 4]);
  const [call] = programs.calls('git');
  expect(call).toMatchObject({ arguments: ['a b', '"$c"'], stdin: 'in', env: { MARK: 'seen' } });

  programs.add('gh', {
    exitCode: 1,
    answers: [{ pattern: '^api .*it', stdout: "it's\n$HOME" }],
  });
  // Joined by blanks, these begin with `api "it's"`, which the pattern fits, so the answer's text
  // is printed.
  const words = ['api', `"it's" \\ \n$(x)`];
  expect(String(spawnSync('gh', words, { env }).stdout)).toBe("it's\n$HOME");
  expect(programs.calls('gh')).toMatchObject([{ arguments: words, endedAt: expect.any(Number) }]);

  const folder = mkdtempSync(join(tmpdir(), 'edited-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  programs.add('editor', { writesFile: 'new text' });
  execFileSync('editor', ['--wait', join(folder, 'file')], { env });
  expect(readFileSync(join(folder, 'file'), 'utf8')).toBe('new text');

  programs.add('slow', { delayMs: 60_000 });
  const events = join(folder, 'events');
  programs.add('follow', { streamsFile: events });
  // The second follower is a new process and the file still holds `first`, yet it must print only
  // `second`: a line once taken stays taken.
  for (const line of ['first', 'second']) {
    appendFileSync(events, `${line}\n`);
    const follower = spawn('follow', { env });
    const [printed] = await once(follower.stdout, 'data');
    expect(String(printed)).toBe(`${line}\n`);
    follower.kill();
    await once(follower, 'exit');
  }

  const slow = spawn('slow', { env });
  // The start has to be on record before the kill, or there might be no call to look at.
  await vi.waitFor(() => expect(programs.calls('slow')).toHaveLength(1));
  expect(programs.calls('slow')[0]?.endedAt).toBeUndefined();
  slow.kill();
  // After the exit, the signal must have been merged into the one entry for this process.
  await once(slow, 'exit');
  expect(programs.calls('slow')).toMatchObject([{ pid: slow.pid, signal: 'SIGTERM' }]);
});
