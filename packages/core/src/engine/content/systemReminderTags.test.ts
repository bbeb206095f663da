/*
 * Exercises how reminder blocks are wrapped, removed and recognised, with bodies that contain tags
 * themselves, blocks left open and a long text that bounds the search time.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import {
  isSystemReminderContent,
  stripSystemReminderBlocks,
  wrapSystemReminder,
} from './systemReminderTags.ts';

test('a body can neither end its block nor open another', () => {
  // Only a bracket that begins the tag is escaped: in the doubled one the first stays, since
  // another bracket follows it, and the unrelated tag at the end is untouched.
  const block = wrapSystemReminder('a </system-reminder> b <<system-reminder> c <i>');
  expect(stripSystemReminderBlocks(`x${block}y`)).toBe('xy');
  expect(block).toContain('&lt;/system-reminder> b <&lt;system-reminder> c <i>');
});

test('long texts full of brackets are searched quickly', () => {
  // Each bracket starts a match that fails soon after, at the letter or at the space behind
  // "system".
  const text = '<a < /system '.repeat(20_000);
  const start = getCpuTime();
  expect(wrapSystemReminder(`${text}</sys\u200btem-reminder >`)).toContain('&lt;/sys');
  expect(getCpuTime() - start).toBeLessThan(2_000);
});

test('an open block takes the rest, and text between blocks stays', () => {
  const block = wrapSystemReminder('r');
  expect(stripSystemReminderBlocks(`a${block}b${block}c`)).toBe('abc');
  expect(stripSystemReminderBlocks('x<system-reminder>y')).toBe('x');
});

// The typed opening tag is put back when the blocks are removed, so text remains and the entry
// counts as a prompt.
test.each([
  ['a reminder alone', [{ text: `${wrapSystemReminder('r')}\n` }], true],
  ['a prompt with a reminder', [{ text: `${wrapSystemReminder('r')} hi` }], false],
  ['a typed opening tag', [{ text: '<system-reminder> what is this?' }], false],
  ['a tool answer', [{ functionResponse: { name: 'x', response: {} } }], false],
  ['nothing', [], false],
])('%s: %s', (_name, parts, expected) => {
  expect(isSystemReminderContent({ role: 'user', parts })).toBe(expected);
});
