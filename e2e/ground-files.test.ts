/*
 * Starts one built script as many separate processes and checks that the files they replace, count
 * in, edit or append to stay correct when some are killed with SIGKILL. Tests spawn through run,
 * whose first argument picks the script's mode, and runUntilReady adds a wait for the first
 * output, so that a kill strikes a process already at work. The tests share one temporary folder
 * and the list of started children, which afterAll kills before it removes the folder.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { read } from '@tarn-code/core/utils/files/jsonl';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildScript } from './support/runScript.ts';

let script: string;
let folder: string;
const started: ChildProcessWithoutNullStreams[] = [];

beforeAll(async () => {
  script = buildScript('e2e/support/groundFiles.ts');
  folder = mkdtempSync(join(tmpdir(), 'tarn-files-'));
});

afterAll(() => {
  for (const child of started) child.kill('SIGKILL');
  rmSync(folder, { recursive: true });
});

function run(...args: string[]) {
  const child = spawn(process.execPath, [script, ...args]);
  started.push(child);
  // ended is created together with the child, so a close that comes before a test awaits it is not
  // missed. It resolves to the pair of exit code and signal.
  const result = { child, output: '', errors: '', ended: once(child, 'close') };
  child.stdout.on('data', chunk => {
    result.output += chunk;
  });
  child.stderr.on('data', chunk => {
    result.errors += chunk;
  });
  return result;
}

async function runUntilReady(...args: string[]) {
  const running = run(...args);
  await once(running.child.stdout, 'data');
  return running;
}

async function kill({ child, ended }: ReturnType<typeof run>): Promise<void> {
  child.kill('SIGKILL');
  await ended;
}

test('a file that is replaced by killed writers is whole at every moment', async () => {
  const lanes = Array.from({ length: 5 }, async (_, lane) => {
    const laneFolder = mkdtempSync(join(folder, 'lane-'));
    const file = join(laneFolder, 'state.json');
    const expectWhole = () => {
      expect(JSON.parse(readFileSync(file, 'utf8')).content).toHaveLength(200_000);
    };
    for (let kills = 1; kills <= 10; kills++) {
      const writer = await runUntilReady('replace', file);
      // Each writer lives for a random time of up to 20 ms plus its lane number, so lane 4 kills
      // after 4 to 24 ms and the kills fall on different moments of a write.
      const end = performance.now() + Math.random() * 20 + lane;
      while (performance.now() < end) {
        expectWhole();
        await sleep(1);
      }
      await kill(writer);
      expectWhole();
      // The 1 stands for the file itself. A killed writer may leave at most one stray file behind,
      // so after the third kill up to three are accepted.
      expect(readdirSync(laneFolder).length - 1).toBeLessThanOrEqual(kills);
    }
  });
  await Promise.all(lanes);
});

test('eight processes count to 800, though the first owner of the lock was killed', async () => {
  const file = join(folder, 'number');
  writeFileSync(file, '0');
  // The holder has reported before the counters start, and the counters have reported before it is
  // killed.
  const holder = await runUntilReady('hold', file);
  const counters = await Promise.all(
    Array.from({ length: 8 }, () => runUntilReady('count', file, '100')),
  );
  await kill(holder);
  for (const counter of counters) {
    expect(await counter.ended, counter.errors).toEqual([0, null]);
  }
  expect(readFileSync(file, 'utf8')).toBe('800');
  expect(readdirSync(folder).filter(name => name.startsWith('number'))).toEqual(['number']);
});

test('of sessions that edit one file, none loses what another was told is written', async () => {
  const file = join(folder, 'edited');
  writeFileSync(file, '0');
  const sessions = Array.from({ length: 4 }, () => run('edit', file, '100'));
  for (const session of sessions) {
    expect(await session.ended, session.errors).toEqual([0, null]);
  }
  // Four sessions with 100 edits each make 400. One overwritten edit would leave a lower number.
  expect(readFileSync(file, 'utf8')).toBe('400');
});

test('every record whose append returned can be read, whoever was killed beside it', async () => {
  const file = join(folder, 'records.jsonl');
  const writers = [run('append', file, 'one', '2000'), run('append', file, 'two', '2000')];
  const lanes = Array.from({ length: 4 }, async (_, lane) => {
    for (let kills = 0; kills < 5; kills++) {
      const victim = await runUntilReady('append', file, `victim${lane}${kills}`, '1000000');
      writers.push(victim);
      await sleep(Math.random() * 10);
      await kill(victim);
    }
  });
  await Promise.all(lanes);
  await Promise.all(writers.map(writer => writer.ended));

  // The piece after the last line break is dropped: it is empty, or an id that the kill cut short.
  const reported = writers.flatMap(writer => writer.output.split('\n').slice(0, -1));
  const found = new Set((await read(file)).map(record => record['id']));
  // The two writers that run to their end are asked for 2000 records each, so a larger number
  // shows that victims reported some too.
  expect(reported.length).toBeGreaterThan(4000);
  expect(reported.filter(id => !found.has(id))).toEqual([]);
});

test('a program whose reader leaves notices it and ends in peace', async () => {
  const talker = await runUntilReady('talk');
  // With the reading end of the pipe gone, the next write of the child fails.
  talker.child.stdout.destroy();
  expect(await talker.ended).toEqual([0, null]);
  expect(talker.errors).toBe('');
});
