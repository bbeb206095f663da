/*
 * Checks the text helpers of the cards, then a whole streamed answer with a fake platform and a
 * fake clock. The helpers find tables, cut long texts and disarm mentions and pictures; the last
 * test drives them through the output cards.
 */
import { expect, test, vi } from 'vitest';
import type { FeishuApi } from '../feishuApi.ts';
import { CardApi } from './cardApi.ts';
import { CARD_WORDS, escapeCardMarkdown, toCardMarkdown, truncateCardText } from './cardText.ts';
import { OutputCards } from './outputCards.ts';
import { splitByTables, stripTables } from './tables.ts';

const table = '| a | b |\n|---|---|\n| 1 | 2 |';
const code = `\`\`\`\n${table}\n\`\`\``;

test('tables are found outside of code', () => {
  // The line breaks around a table belong to no segment, and a table inside a fence stays part of
  // the text.
  const segments = splitByTables(`one\n${table}\ntwo\n${code}`);
  expect(segments.map(({ text }) => text)).toEqual(['one', table, `two\n${code}`]);
  expect(splitByTables(`${table}\nend`).map(({ isTable }) => isTable)).toEqual([true, false]);
  expect(stripTables(`one\n${table}\n${code}`, '(表格)')).toBe(`one\n(表格)\n${code}`);
});

test('a growing text keeps its end, once marked and with its code closed', () => {
  const notice = CARD_WORDS.zh.earlierCut;
  const long = `\`\`\`\n${'x'.repeat(30_000)}\n\`\`\`\nThe end`;
  const cut = truncateCardText(long, notice);
  // The marker takes 18 characters and a new opening fence 4, which leaves 19,978 of the text.
  // That tail holds only the closing fence, an odd count, so one is put in front.
  expect(cut).toHaveLength(20_000);
  expect(cut).toMatch(/^```\nx+\n```\nThe end\n\n_\(内容过长，已截断早期内容\)_$/);
  // The cut text just fits, so a reserve of 10 forces a second cut, which must replace the old
  // marker.
  expect(truncateCardText(cut, notice, 10).match(/内容过长/g)).toHaveLength(1);
});

test('Chinese texts stay below the limit of bytes', () => {
  // Each character takes 3 bytes, so 19,000 of them are 57,000 bytes: too many, though their
  // number alone would fit.
  const cut = truncateCardText('字'.repeat(19_000), CARD_WORDS.zh.earlierCut);
  expect(Buffer.byteLength(cut)).toBeLessThan(27_100);
  expect(cut.length).toBeGreaterThan(8_900);
});

test('nobody is called by what the agent writes', () => {
  expect(toCardMarkdown('<at id=all></at> <attribute>')).toBe(
    '<\u200bat id=all><\u200b/at> <attribute>',
  );
  expect(toCardMarkdown('![cat](https://a.b/c.png)')).toBe('[cat](https://a.b/c.png)');
  expect(toCardMarkdown('`echo ![a](b)`')).toBe('`echo ![a](b)`');
  expect(escapeCardMarkdown('*a*')).toBe('&#42;a&#42;');
});

test('10,000 pieces of text need one card, one patch at a time, and nothing of the text is lost', async () => {
  vi.useFakeTimers();
  let [running, most, patches] = [0, 0, 0];
  // Each patch takes 2 seconds while words come every 10 ms, so patches would overlap if they did
  // not wait for each other.
  const call = async () => {
    running++;
    most = Math.max(most, running);
    patches++;
    await new Promise(resolve => setTimeout(resolve, 2_000));
    running--;
    return { ok: true };
  };
  const send = vi.fn(async () => 'om_1');
  const api = { call, send } as unknown as FeishuApi;
  const messages: string[] = [];
  const output = new OutputCards({
    cards: new CardApi(api, () => {}),
    openCards: { add() {}, remove() {} },
    look: { words: CARD_WORDS.en },
    sendText: async (_, text) => void messages.push(text),
    log: () => {},
  });
  const target = { channelName: 'team', senderId: 'ou_a', chatId: 'oc_a' };
  const run = { runId: 'run', sessionId: 's', target, title: 'Tell', prefix: '' };
  output.start({ ...run, sourceLabel: undefined });
  const words = Array.from({ length: 10_000 }, (_, index) => `w${index}\n`);
  for (const word of words) {
    output.add('run', word);
    await vi.advanceTimersByTimeAsync(10);
  }
  // Not awaited yet: it waits for patches that end only when the fake clock moves on.
  const finished = output.finish('run', 'oc_a', words.join(''));
  await vi.advanceTimersByTimeAsync(10_000);
  await finished;
  // Finishing left an empty card for further words. It was never sent, so ending the run adds no
  // call.
  await output.end('run', 'completed');
  vi.useRealTimers();
  expect([send.mock.calls.length, most]).toEqual([1, 1]);
  // The words take 100 seconds, which is room for about 50 patches one after another.
  expect(patches).toBeLessThan(60);
  // The text has 58,890 characters, more than a card holds, so the rest arrives as messages that
  // begin with a whole word.
  expect(messages.join('\n')).toMatch(/^w\d+\n[\s\S]*\nw9999$/);
});
