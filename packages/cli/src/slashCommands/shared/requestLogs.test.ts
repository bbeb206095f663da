/*
 * Runs the search for a session's latest log on real files in a temporary folder, which is made
 * before each test and removed after it. The number in a file's name says how new it is, so the
 * tests set the order by the names alone.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { findLatestOpenAILogForSession } from './requestLogs.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'logs-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const write = (name: string, sessionId: string) =>
  writeFileSync(join(folder, name), JSON.stringify({ context: { sessionId } }));

test('the newest log of a session is found between damaged and foreign ones', async () => {
  write('openai-2.json', 'mine');
  write('openai-3.json', 'mine');
  writeFileSync(join(folder, 'openai-4.json'), '{');
  write('openai-5.json', 'other');
  write('other-9.json', 'mine');
  expect(await findLatestOpenAILogForSession(folder, 'mine')).toBe(join(folder, 'openai-3.json'));
  expect(await findLatestOpenAILogForSession(join(folder, 'none'), 'mine')).toBeUndefined();
});

test('only the newest ones are read', async () => {
  write('openai-100.json', 'mine');
  // These 200 newer files fill the scan limit, so number 100 is dropped unread although it is the
  // only match.
  for (let index = 101; index <= 300; index++) write(`openai-${index}.json`, 'other');
  expect(await findLatestOpenAILogForSession(folder, 'mine')).toBeUndefined();
});
