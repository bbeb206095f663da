/*
 * Checks that `sessions unlock` frees a foreign lock only after a yes in a terminal and refuses
 * while the holder is running. The single test is one story about one lock file: absent, held by
 * this process, then rewritten to name another host, where it is declined, hit by early keys and
 * at last confirmed. Each step builds on the file that the one before left behind.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { SessionWriterLease } from '@tarn-code/core/sessions/lock/sessionWriterLease';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { beforeEach, expect, test } from 'vitest';
import { home, useModelAndHome } from './support/scenario.ts';

const SESSION_ID = '3f2b8c1e-9d4a-4b6f-8e21-5a7c9d0b1e23';
const command = ['sessions', 'unlock', SESSION_ID];
let lockPath: string;

useModelAndHome({ trusted: false, git: false });

beforeEach(() => {
  lockPath = join(home.tarnHome, 'session-locks', `${SESSION_ID}.lock`);
});

function runWithoutTerminal(...args: string[]) {
  const options = { cwd: home.project, env: home.env, encoding: 'utf8' } as const;
  const { status, stdout, stderr } = spawnSync(process.execPath, [tarnProgram, ...args], options);
  return { status, stdout, stderr };
}

const acquire = () =>
  SessionWriterLease.acquire({
    runtimeBaseDir: home.tarnHome,
    sessionId: SESSION_ID,
    transcriptPath: join(home.tarnHome, 'x.jsonl'),
  });

test('a foreign lock goes when somebody says so, that of a living process stays', async () => {
  expect(runWithoutTerminal(...command)).toMatchObject({
    status: 0,
    stdout: 'This session is not locked.\n',
  });
  expect(runWithoutTerminal('sessions', 'unlock', '../x')).toMatchObject({
    status: 1,
    stderr: 'Error: "../x" is not the id of a session.\n',
  });

  const lease = await acquire();
  // Read while the lease is held. After the release it serves as the template for a lock that
  // differs only in its host name.
  const record = JSON.parse(readFileSync(lockPath, 'utf8'));
  const refused = startTarn(command, { home });
  await refused.waitForText(`Process ${process.pid} is running`);
  expect(await refused.exit()).toMatchObject({ code: 1 });
  await lease.release();

  // Printed raw, the sequence in this name would clear the screen. The question has to show
  // `otherhost`, without it.
  home.write(lockPath, { ...record, hostname: 'other\u001b[2Jhost' });
  await expect(acquire()).rejects.toThrow('already open in another Tarn process');
  expect(runWithoutTerminal(...command)).toMatchObject({ status: 1 });
  const kept = startTarn(command, { home });
  await kept.waitForText('otherhost, another machine');
  await kept.waitForText('[y/N]');
  await kept.type('\n');
  expect(await kept.exit()).toMatchObject({ code: 0, modesLeft: [] });
  expect(existsSync(lockPath)).toBe(true);

  const hasty = startTarn(command, { home });
  // Sent before the question is on the screen, so this `y` must not count as an answer. The Enter
  // after it then takes the default, No.
  hasty.write('y\r');
  await hasty.waitForText('[y/N]');
  await hasty.type('\n');
  expect(await hasty.exit()).toMatchObject({ code: 0, modesLeft: [] });
  expect(existsSync(lockPath)).toBe(true);

  const freed = startTarn(command, { home });
  await freed.waitForText('[y/N]');
  await freed.type('y\n');
  await freed.waitForText('The session is free');
  expect(await freed.exit()).toMatchObject({ code: 0, modesLeft: [] });
  await (await acquire()).release();
  // The lock was renamed and not deleted. The lease just taken and released leaves nothing of its
  // own.
  expect(readdirSync(join(home.tarnHome, 'session-locks'))).toEqual([
    expect.stringContaining('.lock.unlocked-'),
  ]);
});
