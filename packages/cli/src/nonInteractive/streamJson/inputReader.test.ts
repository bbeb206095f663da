/*
 * Checks how the reader splits a byte stream into messages, where it stops on bad input, and how
 * the text of a user message is put together.
 */
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { extractUserMessageText, StreamJsonInputReader } from './inputReader.ts';

async function readAll(...chunks: Array<string | Buffer>) {
  const messages: unknown[] = [];
  try {
    for await (const message of new StreamJsonInputReader(Readable.from(chunks)).read()) {
      messages.push(message);
    }
  } catch (error) {
    // Keeps what was read before the failure, so that a test can check both.
    return { messages, error: String(error) };
  }
  return { messages };
}

test('lines may come in any pieces and hold any character', async () => {
  const line = JSON.stringify({ type: 'user', text: 'é\u2028ß' });
  const bytes = Buffer.from(`\r\n  \n${line}\r\n{"type":"b"}`);
  // One byte per chunk cuts through the line ends and the multi-byte characters: é has two bytes
  // in UTF-8, U+2028 has three. The last line also has no line end.
  const pieces = Array.from(bytes, byte => Buffer.from([byte]));
  expect(await readAll(...pieces)).toEqual({
    messages: [{ type: 'user', text: 'é\u2028ß' }, { type: 'b' }],
  });
});

test.each([
  ['[1]', 'Missing required "type" field'],
  ['{"type":1}', 'Missing required "type" field'],
  ['null', 'Parsed value is not an object'],
  ['3', 'Parsed value is not an object'],
  ['{', 'Failed to parse stream-json line: '],
])('nothing is read behind %s', async (line, message) => {
  const { messages, error } = await readAll(`{"type":"a"}\n${line}\n{"type":"b"}\n`);
  expect(messages).toEqual([{ type: 'a' }]);
  expect(error).toContain(message);
});

// Blocks that aren't text appear as JSON, the bare 1 is dropped, and line breaks join the rest.
test.each([
  ['text', 'text'],
  [
    [{ type: 'text', text: 'A' }, { type: 'image' }, 1, { type: 'text', text: 'B' }],
    'A\n{"type":"image"}\nB',
  ],
  [[], undefined],
  [7, undefined],
])('the text of %j', (content, text) => {
  expect(extractUserMessageText({ message: { content } })).toBe(text);
});
