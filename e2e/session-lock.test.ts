/*
 * Lets real processes compete for the writer lease of one session, kills them at various moments,
 * and compares what they reported with what the transcript holds. Each child prints a line for
 * what it did, and the test then reads the file itself. All share one session id in a temporary
 * folder that is new for each test.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { SessionWriterLease } from '@tarn-code/core/sessions/lock/sessionWriterLease';
import { read } from '@tarn-code/core/utils/files/jsonl';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { buildScript } from './support/runScript.ts';

const SESSION_ID = '3f2b8c1e-9d4a-4b6f-8e21-5a7c9d0b1e23';
const started: ChildProcess[] = [];
let script: string;
let base: string;

beforeAll(async () => {
  script = buildScript('e2e/support/sessionLock.ts');
});

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'tarn-session-lock-'));
});

afterEach(async () => {
  // The list is emptied as the children are killed. They have to be gone before the folder is
  // removed, since a live writer would still be using it.
  await Promise.all(started.splice(0).map(kill));
  rmSync(base, { recursive: true });
});

afterAll(() => Promise.all(started.map(kill)));

function run(env: NodeJS.ProcessEnv, task: string, ...args: string[]) {
  const child = spawn(process.execPath, [script, task, base, SESSION_ID, ...args], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  started.push(child);
  // `close` comes after the output has ended, so `lines` is complete once `ended` resolves.
  const result = { child, lines: [] as string[], ended: once(child, 'close') };
  let text = '';
  child.stdout.on('data', chunk => {
    text += chunk;
    // The part behind the last line break is unfinished and left out: `1-2\n1-` gives just `1-2`.
    // The array is replaced each time, so read it from the result when it is needed.
    result.lines = text.split('\n').slice(0, -1);
  });
  return result;
}

async function kill(child: ChildProcess): Promise<void> {
  // A child that has already ended won't send `close` again, and waiting for it would hang.
  if (child.exitCode !== null || child.signalCode !== null) return;
  const ended = once(child, 'close');
  child.kill('SIGKILL');
  await ended;
}

const transcriptPath = () => join(base, 'projects', 'p', 'chats', `${SESSION_ID}.jsonl`);
const acquire = () =>
  SessionWriterLease.acquire({
    runtimeBaseDir: base,
    sessionId: SESSION_ID,
    transcriptPath: transcriptPath(),
  });

test('killed writers neither keep the session nor cost a record that was written', async () => {
  const reported: string[] = [];
  for (let kills = 0; kills < 12; kills++) {
    const writer = run({}, 'write-for-ever');
    // The first writer is killed after at least one line, the twelfth after at least twelve.
    await expect.poll(() => writer.lines.length).toBeGreaterThan(kills);
    await sleep(Math.random() * 10);
    await kill(writer.child);
    reported.push(...writer.lines);
  }
  const lease = await acquire();
  await lease.release();
  const found = new Set((await read(transcriptPath())).map(it => `${it['pid']}-${it['n']}`));
  // Only this direction is checked. A writer may die between writing a record and reporting it, so
  // the file can hold more.
  expect(reported.filter(record => !found.has(record))).toEqual([]);
  expect(readdirSync(join(base, 'session-locks'))).toEqual([]);
});

test.runIf(process.platform !== 'win32')('a full disk costs one record', async () => {
  // With the signal ignored, a write beyond the limit fails with EFBIG instead of ending the
  // process. `$0` is the path of Node, the first argument behind the script.
  const limited = `trap '' XFSZ; ulimit -f 8; exec "$0" "$@"`;
  const args = ['-c', limited, process.execPath, script, 'fill-disk', base, SESSION_ID];
  const { stdout } = spawnSync('sh', args, { encoding: 'utf8' });
  const lines = stdout.trim().split('\n');
  expect(lines.pop()).toContain('EFBIG');

  const lease = await acquire();
  await lease.appendJsonLine({ pid: 'next', n: 0 });
  await lease.release();
  const found = (await read(transcriptPath())).map(it => `${it['pid']}-${it['n']}`);
  // The next writer's record must stand on its own, not stuck to the rest of the failed one.
  expect(found).toEqual([...lines, 'next-0']);
});

test.each([
  ['with hard links', ''],
  ['without hard links', '1'],
])(
  'of several processes exactly one gets a dead owner’s session (%s)',
  async (_, NO_HARD_LINKS) => {
    for (let round = 0; round < 4; round++) {
      const racers = Array.from({ length: 5 }, () => run({ NO_HARD_LINKS }, 'take-once'));
      await expect.poll(() => racers.every(it => it.lines.length > 0)).toBe(true);
      const results = racers.map(it => it.lines.join(' ')).sort();
      // Sorted, the four conflicts come before `won`. The winner is still running at this point.
      expect(results).toEqual([...Array(4).fill('session_writer_conflict'), 'won']);
      // The winner dies with the lock in its hands, which is what the next round finds.
      await Promise.all(racers.map(it => kill(it.child)));
    }
  },
);

test.each([
  ['with hard links', '', 10],
  // Whoever is killed while he writes his lock keeps the others out for ten seconds.
  ['without hard links', '1', 0],
])('writers who release, seal and get killed are never inside together (%s)', async (...row) => {
  const [, NO_HARD_LINKS, victims] = row;
  const env = { NO_HARD_LINKS };
  const writers = Array.from({ length: 5 }, () => run(env, 'take-turns', '40'));
  for (let kills = 0; kills < victims; kills++) {
    const victim = run(env, 'take-turns', '1000');
    writers.push(victim);
    await expect.poll(() => victim.lines.length).toBeGreaterThan(0);
    await sleep(Math.random() * 20);
    await kill(victim.child);
  }
  await Promise.all(writers.map(it => it.ended));
  const lines = writers.flatMap(it => it.lines);
  // A record is printed as two numbers, such as `12-3`. Apart from these, only the conflict is
  // allowed.
  const written = lines.filter(line => /^\d+-\d+$/.test(line));
  const others = new Set(lines.filter(line => !/^\d+-\d+$/.test(line)));
  others.delete('session_writer_conflict');
  expect([...others]).toEqual([]);

  const found = (await read(transcriptPath())).map(it => `${it['pid']}-${it['round']}`);
  // Guards against a run in which hardly anyone got the lease.
  expect(written.length).toBeGreaterThan(20);
  expect(written.filter(record => !found.includes(record))).toEqual([]);
  // No record may appear twice.
  expect(new Set(found).size).toBe(found.length);
  await (await acquire()).release();
});
