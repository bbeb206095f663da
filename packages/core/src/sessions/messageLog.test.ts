/*
 * Runs the prompt log and the named checkpoints against real files in a temporary folder that each
 * test gets fresh. What one logger writes is read back from the disk or through another logger, so
 * the tests cover the file and not only the memory of one object. Damaged logs, odd checkpoint
 * names and the older place of checkpoints have tests of their own.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Logger } from './messageLog.ts';

let root: string;
let folder: string;
let logPath: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'log-'));
  folder = join(root, 'project');
  logPath = join(folder, 'prompt-log.json');
  mkdirSync(folder);
});

afterEach(() => rmSync(root, { recursive: true }));

async function open(sessionId: string): Promise<Logger> {
  const log = new Logger(sessionId, {
    getProjectTempDir: () => folder,
    getProjectTempCheckpointsDir: () => join(folder, 'checkpoints'),
  });
  await log.initialize();
  return log;
}

/**
 * The id also sets the message and the date, so id 5 is the text '5' of 2026-01-06. It is unknown
 * to let a test build an entry with a broken id.
 */
const entry = (messageId: unknown, sessionId = 'a') => ({
  sessionId,
  messageId,
  type: 'user',
  message: `${messageId}`,
  timestamp: `2026-01-0${Number(messageId) + 1}`,
});

test('prompts are offered again, but not one that was taken back', async () => {
  // The last two are dropped on reading: one has a text as its id, the other lacks every field.
  writeFileSync(logPath, JSON.stringify([entry(0), entry(5), entry(1), entry('x'), { a: 1 }]));
  const log = await open('a');
  expect(await log.getPreviousUserMessages()).toEqual(['5', '1', '0']);
  const other = await open('b');
  // Two loggers share no queue in memory, so only the file lock keeps one from overwriting the
  // other's entry.
  await Promise.all([log.logMessage('user', 'mine'), other.logMessage('user', 'theirs')]);
  await log.logMessage('model', 'no prompt');
  await log.logMessage('user', 'cancelled');
  await log.removeLastUserMessage();
  // The second call finds nothing to take back, so 'mine' stays.
  await log.removeLastUserMessage();
  const entries: Array<{ messageId: number }> = JSON.parse(readFileSync(logPath, 'utf8'));
  // Session a went on from 5 with 6 and 7, and its 8 was taken back. The second 0 is the first
  // entry of session b.
  expect(entries.map(it => it.messageId).toSorted()).toEqual([0, 0, 1, 5, 6, 7]);
  const texts = await (await open('c')).getPreviousUserMessages();
  // Both may carry the same millisecond, so their order is left open.
  expect(texts.slice(0, 2).toSorted()).toEqual(['mine', 'theirs']);
});

test.each([
  ['{}', 'malformed_array'],
  ['[{', 'invalid_json'],
])('a log with %j is put aside', async (text, reason) => {
  writeFileSync(logPath, text);
  await (await open('a')).logMessage('user', 'new');
  const aside = readdirSync(folder).find(name => name.includes(reason)) ?? '';
  expect(readFileSync(join(folder, aside), 'utf8')).toBe(text);
  expect(readFileSync(logPath, 'utf8')).toContain('"new"');
});

test.each(['plain', 'a/b', '..', '/../../../outside', '', 'ä %2F'])(
  'a checkpoint can be called %j',
  async tag => {
    const outside = join(root, 'outside.json');
    writeFileSync(outside, '[{"role":"user"}]');
    const log = await open('a');
    expect(await log.checkpointExists(tag)).toBe(false);
    expect(await log.loadCheckpoint(tag)).toEqual([]);
    expect(await log.deleteCheckpoint(tag)).toBe(false);
    const conversation = [{ role: 'user' as const, parts: [{ text: 'x' }] }];
    await log.saveCheckpoint(conversation, tag);
    expect(await log.loadCheckpoint(tag)).toEqual(conversation);
    expect(await log.deleteCheckpoint(tag)).toBe(true);
    expect(existsSync(outside)).toBe(true);
  },
);

test('a checkpoint of an older version is found and deleted', async () => {
  const path = join(folder, 'checkpoint-old.json');
  writeFileSync(path, '{}');
  const log = await open('a');
  expect(await log.checkpointExists('old')).toBe(true);
  // The file is found, but it holds an object and no list.
  expect(await log.loadCheckpoint('old')).toEqual([]);
  expect(await log.deleteCheckpoint('old')).toBe(true);
  expect(existsSync(path)).toBe(false);
});
