/*
 * Checks the way from the model's Markdown to messages that Telegram accepts. The first half
 * compares the HTML for small samples and for inputs that would be too costly to parse or draw.
 * The second half splits long texts and checks that parts stay within the limit, close their tags
 * and lose nothing.
 */
import { describe, expect, test } from 'vitest';
import {
  splitAttributedTelegramHtml,
  splitAttributedTelegramText,
  stripTags,
  TELEGRAM_MESSAGE_LIMIT,
} from './messageSplitting.ts';
import { toTelegramHtml } from './telegramHtml.ts';

/** The parser would make millions of cells of it, while all other chats wait. */
const WIDE_TABLE = `|${'a|'.repeat(4_000)}\n|${'-|'.repeat(4_000)}\n${'|\n'.repeat(4_000)}`;
/** Drawn as a grid, it would be thousands of messages. */
const UNEVEN_TABLE = `|a|b|\n|-|-|\n|${'x'.repeat(5_000)}|b|\n${'|a|b|\n'.repeat(2_000)}`;

// The last three inputs are the costly ones: they must come back as written, the table with uneven
// columns inside <pre> and the 5,000 nested quotes escaped.
test.each([
  ['a **b** *c* ~~d~~ `e<f>`', 'a <b>b</b> <i>c</i> <s>d</s> <code>e&lt;f&gt;</code>'],
  ['a < b && <b>not bold</b>', 'a &lt; b &amp;&amp; &lt;b&gt;not bold&lt;/b&gt;'],
  ['# Title\n\nText', '<b>Title</b>\n\nText'],
  ['```ts\nif (a < b) {}\n```', '<pre><code class="language-ts">if (a &lt; b) {}</code></pre>'],
  ['- one\n- two\n  1. three', '• one\n• two\n  1. three'],
  [
    '[a](https://x.test/?a=1&b="2") [b](javascript:alert(1))',
    /^<a href="https:\/\/x.test[^"]*">a<\/a> b$/,
  ],
  ['| a | b |\n|---|---|\n| 10 | 2 |', '<pre>a  | b\n---+--\n10 | 2</pre>'],
  [WIDE_TABLE, WIDE_TABLE.trim()],
  [UNEVEN_TABLE, `<pre>${UNEVEN_TABLE.trim()}</pre>`],
  [`${'> '.repeat(5_000)}a`, `${'&gt; '.repeat(5_000)}a`],
])('%#: %.50s', (markdown, html) => {
  if (typeof html === 'string') expect(toTelegramHtml(markdown)).toBe(html);
  else expect(toTelegramHtml(markdown)).toMatch(html);
});

describe('long answers', () => {
  /** Every tag is closed in its own part, in the right order. */
  function isWellFormed(html: string): boolean {
    // A stack of open tags: each closing tag must match the one opened last, and none may be left
    // at the end.
    const open: string[] = [];
    for (const [, slash, name = ''] of html.matchAll(/<(\/?)([a-z]+)[^>]*>/g)) {
      if (!slash) open.push(name);
      else if (open.pop() !== name) return false;
    }
    return open.length === 0;
  }

  test('arrive whole, in well-formed parts', () => {
    // Each piece is longer than a message and hard in its own way: bold text that must be closed
    // and reopened, code with entities and emoji, and 9,000 letters without a blank to cut at.
    const code = Array.from({ length: 400 }, (_, line) => `  if (a${line} < b) call("😀");`);
    const words = Array.from({ length: 900 }, (_, word) => `w${word}`).join(' ');
    const markdown = `**${words}**\n\n\`\`\`ts\n${code.join('\n')}\n\`\`\`\n\n${'x'.repeat(9_000)}😀`;
    const html = toTelegramHtml(markdown);
    const parts = splitAttributedTelegramHtml(html);
    expect(parts.length).toBeGreaterThan(5);
    expect(parts.filter(({ text }) => text.length > TELEGRAM_MESSAGE_LIMIT)).toEqual([]);
    expect(parts.filter(({ text, isHtml }) => !isHtml || !isWellFormed(text))).toEqual([]);
    // Joined without any separator, the parts must equal the whole, so a cut may neither drop nor
    // add a character.
    expect(parts.map(({ text }) => stripTags(text)).join('')).toBe(stripTags(html));
  });

  test('that leave no place for a cut become plain text', () => {
    // The tag alone is longer than a message, so it can't be kept whole in any part.
    const html = `<a href="https://x.test/${'y'.repeat(5_000)}">here</a>`;
    expect(splitAttributedTelegramHtml(html)).toEqual([{ text: 'here', isHtml: false }]);
  });

  test('never cut a character, and name their source in each part', () => {
    // "me " and the letters fill the limit but for one unit. The emoji needs two, so it moves to
    // the next part as a whole.
    const text = `${'a'.repeat(TELEGRAM_MESSAGE_LIMIT - 4)}😀b`;
    const parts = splitAttributedTelegramText(text, 'me');
    expect(parts).toEqual([`me ${'a'.repeat(TELEGRAM_MESSAGE_LIMIT - 4)}`, 'me 😀b']);
    // A label that leaves no room for text is an error, as no number of parts would help.
    expect(() => splitAttributedTelegramText('a', 'b'.repeat(5_000))).toThrow('exceeds');
  });
});
