/*
 * Checks the parts of the channel that work without a network: how errors are worded and redacted,
 * how settings are parsed, what a message says and which files it brings, and how long Reconnects
 * waits. The timing test runs on fake timers, so minutes pass at once.
 */
import { expect, test, vi } from 'vitest';
import { formatSdkError } from './clientLogging.ts';
import { collectInboundMediaRefs, extractText, toEnvelope } from './inboundMessage.ts';
import { Reconnects } from './reconnects.ts';
import { parseWeComConfig } from './weComConfig.ts';

// One row for each shape that describeClientError() tells apart. "Secret" has a capital and is
// nested, to show that neither hides it from the filter.
test.each([
  [new Error('refused, secret=abc'), 'refused, secret=[redacted]'],
  [{ errcode: 40001, errmsg: 'bad secret=abc' }, 'errcode=40001 errmsg=bad secret=[redacted]'],
  [{ code: 1006, wasClean: false }, 'code=1006 wasClean=false'],
  [{ a: { Secret: 'abc' } }, '{"a":{"Secret":"[REDACTED]"}}'],
  ['closed', 'closed'],
])('the error %j', (error, text) => {
  expect(formatSdkError(error)).toBe(text);
});

test('the settings', () => {
  const bot = { botId: 'a', secret: 'b' };
  expect(parseWeComConfig('team', bot)).toEqual(bot);
  expect(() => parseWeComConfig('team', { botId: 'a' })).toThrow('requires botId and secret');
  expect(() => parseWeComConfig('team', { ...bot, wsUrl: 'ws://a.b' })).toThrow('to use wss://.');
});

const image = (url: string) => ({ msgtype: 'image', image: { url } });

// The second column is the raw text with its placeholder, the third what the envelope keeps of it.
test.each([
  [{ msgtype: 'text', text: { content: 'Hi' } }, 'Hi', 'Hi'],
  [{ msgtype: 'voice', voice: { content: 'Said' } }, 'Said', 'Said'],
  [{ msgtype: 'voice', voice: {} }, '(voice)', ''],
  [{ msgtype: 'file', file: { filename: 'a/b.pdf' } }, '(file: b.pdf)', ''],
  [{ msgtype: 'mixed', mixed: { msg_item: [image('1'), image('2')] } }, '', ''],
])('what %j says', (content, text, words) => {
  expect(extractText(content)).toBe(text);
  const body = { msgid: '1', from: { userid: 'ann' }, ...content };
  expect(toEnvelope('team', body)?.text).toBe(words);
});

test('the files of a message and of those that it quotes, each once', () => {
  // Builds four nested quotes, one more than are followed, so "quoted 4" must be missing below.
  const quote = (depth: number): object => ({
    ...image(`quoted ${depth}`),
    ...(depth < 4 && { quote: quote(depth + 1) }),
  });
  const mixed = { msg_item: [image('1'), image('2'), image('1')] };
  const refs = collectInboundMediaRefs({ msgtype: 'mixed', mixed, quote: quote(1) });
  expect(refs.map(({ url }) => url)).toEqual(['1', '2', 'quoted 1', 'quoted 2', 'quoted 3']);
});

test('after three tries the other program is left alone for longer', async () => {
  vi.useFakeTimers();
  // Reports success as a real connection would. That starts the ten-minute reset, which the next
  // kick stops before it is due, so the attempts keep adding up.
  const reconnect = vi.fn(async () => reconnects.noteSuccess());
  const reconnects: Reconnects = new Reconnects({ reconnect, onFailure() {} });
  const waits: number[] = [];
  for (let kick = 0; kick < 5; kick++) {
    const begin = Date.now();
    reconnects.scheduleAfterKick();
    // The retry is the one timer pending here, because scheduleAfterKick() has cleared the reset.
    await vi.advanceTimersToNextTimerAsync();
    waits.push((Date.now() - begin) / 1_000);
  }
  expect(waits).toEqual([30, 30, 30, 300, 300]);
  // Nobody has kicked for a while.
  await vi.advanceTimersByTimeAsync(600_000);
  // dispose() cancels this retry before it is due, so the count stays at the five calls of the
  // loop.
  reconnects.scheduleAfterKick();
  reconnects.dispose();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(reconnect).toHaveBeenCalledTimes(5);
  vi.useRealTimers();
});
