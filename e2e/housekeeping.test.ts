/*
 * Fills the home and project folders with files of set ages, opens the program in a terminal and
 * watches the old ones disappear while keys are still being typed. Ages are set through the
 * modification time, in pairs on both sides of a limit, so the test shows what stays as well as
 * what goes. The files must be in place before the terminal opens, since nothing else sets off the
 * removal.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { expect, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { home, openTarn, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

const DAY_MS = 24 * 60 * 60 * 1000;
const PROJECT = 'other-0123456789ab';

test('old files of 2,000 sessions go while the user does nothing, and hold up no key', async () => {
  const history = join(home.tarnHome, 'file-history');
  for (let session = 0; session < 2000; session++) {
    const folder = join(history, randomUUID());
    for (const name of ['a@v1', 'b@v1', 'b@v2']) home.write(join(folder, name), 'old');
    // Has to come after the writes, because adding a file renews the time of its folder. The files
    // inside stay new, so it is the age of the folder that must count.
    age(folder, 31);
  }
  const recent = join(history, randomUUID());
  home.write(join(recent, 'a@v1'), 'new');
  const results = join(home.tarnHome, 'tmp', PROJECT, 'tool-results');
  const capture = (day: string) => `openai-${day}T10-00-00.000Z-0123abcd.json`;
  const logs = join(home.project, 'logs', 'openai');
  const letter = write(join(home.home, 'letter'), 100);
  const old = [
    write(join(results, 'read_file_1.output'), 8),
    write(join(home.tarnHome, 'debug', `${randomUUID()}.log`), 15),
    write(join(logs, capture('2026-01-01')), 8),
  ];
  const kept = [
    recent,
    letter,
    write(join(results, 'read_file_2.output'), 6),
    write(join(logs, capture('2026-01-02')), 6),
    write(join(logs, 'notes.json'), 100),
    join(results, 'link.output'),
  ];
  // The link leads to an old file outside the folder. existsSync follows links, so the check at
  // the end fails if either the link or the letter is gone.
  symlinkSync(letter, join(results, 'link.output'));

  const terminal = await openTarn();
  const count = () => (existsSync(history) ? readdirSync(history).length : 0);
  // Polling every 5 ms starts the measuring soon after the first folder goes, while most of the
  // work is still ahead.
  await expect.poll(count, { interval: 5 }).toBeLessThan(2000);
  const delays: number[] = [];
  while (count() > 10) delays.push(await measureKey(terminal));
  delays.sort((first, second) => first - second);
  // A busy machine may hold up a few of them by itself, or let none in before all is done.
  expect(delays[Math.floor(delays.length * 0.95)] ?? 0).toBeLessThan(allowedNow(100));

  await expect.poll(() => old.filter(existsSync)).toEqual([]);
  expect(readdirSync(history)).toHaveLength(1);
  expect(kept.filter(path => !existsSync(path))).toEqual([]);
});

function write(path: string, days: number): string {
  home.write(path, 'text');
  age(path, days);
  return path;
}

function age(path: string, days: number): void {
  const time = new Date(Date.now() - days * DAY_MS);
  utimesSync(path, time, time);
}

/** From the press of a key until it shows. */
async function measureKey(terminal: TerminalDriver): Promise<number> {
  // The column is read before the key is pressed; read afterwards, it might already include the
  // new letter and the wait would never end.
  const { column } = terminal.screen().cursor;
  const start = performance.now();
  terminal.press('x');
  await terminal.waitUntil(({ cursor }) => cursor.column !== column);
  return performance.now() - start;
}
