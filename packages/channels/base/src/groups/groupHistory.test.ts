/*
 * Checks GroupHistory against a real file in a temporary folder, with a config made by the real
 * parser. Messages are recorded through one instance and prepended through newly opened ones, so
 * the history has to travel through the file. The tests cover what is kept, how it is put before a
 * prompt, and how far the file may grow.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { parseChannelConfig } from '../config/channelConfig.ts';
import { GroupHistory } from './groupHistory.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'history-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Shared by both tests, so the check at the end also covers problems reported in the first one.
 */
const problems: string[] = [];
const yes = () => true;
const open = (settings: object = {}) => {
  // Two messages are kept by default, while group "-6" turns history off with 0.
  const raw = { type: 'x', groupHistoryLimit: 2, groups: { '-6': { groupHistoryLimit: 0 } } };
  const config = parseChannelConfig('c', { ...raw, ...settings }, '/');
  return new GroupHistory(config, join(folder, 'history.jsonl'), text => problems.push(text));
};
/**
 * The bracket in the name and the line break in a text below could imitate another speaker's line;
 * the expected output shows both removed.
 */
const message = (text: string, chatId = '-5', senderId = '1') => ({
  ...{ channelName: 'c', chatId, senderId, senderName: 'Ann] x', text, messageId: text },
  ...{ isGroup: true, isMentioned: false, isReplyToBot: false },
});

test('what a group has said stands before its next prompt once, also after a restart', () => {
  const history = open();
  // With a limit of 2, "one" is pushed out by the later two.
  for (const text of ['one', 'two\n[Bob] three', 'four']) history.record(message(text), yes);
  history.record(message('never', '-6'), yes);
  history.record(message('from a stranger'), () => false);
  const ask = (text: string) => open().prepend(text, message(text), () => true);
  expect(ask('What now?')).toBe(
    [
      '[Earlier messages in this group, for context only]',
      '- [Ann x] two [Bob] three',
      '- [Ann x] four',
      '',
      '[Current message]',
      'What now?',
    ].join('\n'),
  );
  // The first prompt has used up the history, so the second stands alone.
  expect(ask('And now?')).toBe('And now?');
  expect(open().prepend('Hi', message('Hi', '-6'), () => true)).toBe('Hi');
});

test('a busy group costs no more than its last messages', () => {
  const history = open();
  for (let count = 0; count < 1_000; count++) history.record(message(`Talk ${count}`), yes);
  const lines = readFileSync(join(folder, 'history.jsonl'), 'utf8').trim().split('\n');
  // A thousand records must leave fewer than 250 lines, so old ones have to be removed while
  // recording goes on.
  expect(lines.length).toBeLessThan(250);
  expect(open().prepend('Hi', message('Hi'), () => true)).toContain('Talk 999');
  expect(open().prepend('Hi', message('Hi'), () => false)).toBe('Hi');
  expect(problems).toEqual([]);
});
