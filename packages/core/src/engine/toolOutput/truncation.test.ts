import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { stripPersistenceEnvelope } from '../prompts/persistedOutputStub.ts';
import { isAlreadyTruncated, persistAndTruncateToolResult } from './persistedOutput.ts';
import { truncateLlmContent, truncateToolOutput } from './truncation.ts';

let folder: string;
let config: Config;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'tarn-output-'));
  config = new Config({ targetDir: folder, storage: new Storage(folder, folder) });
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * It has 789 characters: 10 lines of 6, 90 of 7, and 99 line feeds. The counts of what was left
 * out below follow from that.
 */
const numbered = Array.from({ length: 100 }, (_, index) => `line ${index}`).join('\n');

test('beginning and end stay, cut at line ends, and the file holds everything', async () => {
  const { content, outputFile = '' } = await truncateToolOutput(
    config,
    'run_shell_command',
    numbered,
    {
      threshold: 100,
      lines: Number.POSITIVE_INFINITY,
    },
  );
  expect(readFileSync(outputFile, 'utf8')).toBe(numbered);
  expect(path.basename(outputFile)).toMatch(/^run_shell_command_[0-9a-f]{12}\.output$/);
  // The beginning keeps 14 characters with its line feeds and the end 79, together 93 of the 100
  // allowed. 789 - 93 leaves the 696 that are reported.
  expect(content.split('\n').slice(3)).toEqual([
    'line 0',
    'line 1',
    '[... 88 lines with 696 characters left out ...]',
    ...Array.from({ length: 10 }, (_, index) => `line ${index + 90}`),
  ]);
});

// With room for a single line, `both` spends it on the beginning.
test.each([
  ['head', 3, 'line 0\nline 1\nline 2\n[... 97 lines with 768 characters left out ...]'],
  ['tail', 2, '[... 98 lines with 774 characters left out ...]\nline 98\nline 99'],
  ['both', 1, 'line 0\n[... 99 lines with 782 characters left out ...]'],
] as const)('the line limit alone shortens too: %s', async (keep, lines, kept) => {
  const { content } = await truncateToolOutput(config, 't', numbered, { keep, lines });
  expect(content.split('\n').slice(3).join('\n')).toBe(kept);
});

// The threshold itself is still allowed, 0 turns shortening off, and a line feed at the end does
// not begin a third line.
test.each([
  ['at the threshold', 'x'.repeat(50), { threshold: 50, lines: Number.POSITIVE_INFINITY }],
  ['switched off', numbered, { threshold: 0 }],
  ['few lines with a last line feed', 'a\nb\n', { lines: 2 }],
])('%s: nothing changes and nothing is written', async (_name, text, limits) => {
  expect(await truncateToolOutput(config, 't', text, limits)).toEqual({ content: text });
  expect(readdirSync(folder)).toEqual([]);
});

test('one long line keeps both ends', async () => {
  // Each emoji takes two UTF-16 units, and a cut between them would leave a broken character. Kept
  // are 5 units at the beginning and 20 + 3 at the end, 28 of 30.
  const text = `begin${'😀'.repeat(500)}end`;
  const { content } = await truncateToolOutput(config, 't', text, { threshold: 30 });
  const kept = content.split('\n').slice(3);
  expect(kept).toEqual(['begin', expect.stringContaining('left out'), `${'😀'.repeat(10)}end`]);
});

test('texts are joined and media stay; blank output is named', async () => {
  const image = { inlineData: { mimeType: 'image/png', data: 'AAAA' } };
  const parts = [{ text: numbered }, image, { text: numbered }];
  const { content } = await truncateLlmContent(config, 't', parts, { threshold: 100 });
  // Both texts end up in one part at the place of the first, and the image follows.
  expect(content).toEqual([{ text: expect.stringContaining('line 99') }, image]);
  // What was shortened once comes back unchanged, though it is still longer than the threshold.
  expect(await truncateLlmContent(config, 't', content, { threshold: 100 })).toEqual({ content });
  const blank = await truncateLlmContent(config, 'grep_search', ' \n');
  expect(blank.content).toBe('(grep_search completed with no output)');
  const unlimited = { lines: Number.POSITIVE_INFINITY };
  const beside = [{ text: ' ' }, image];
  // `toBe` asks for the very same array: a blank text beside an image is not replaced by the note
  // about missing output.
  expect((await truncateLlmContent(config, 't', beside, unlimited)).content).toBe(beside);
});

test('two stand-ins for the same output are recognised as equal, whichever way they were made', async () => {
  // Neither the dots in the call id nor the slash in the tool name may lead out of the folder. The
  // file name is made from the tool name alone, with the slash turned into `_`.
  const saved = await persistAndTruncateToolResult('../../x', 'web/fetch', numbered, config);
  expect(path.dirname(saved.outputFile ?? '')).toContain('tool-results');
  const shortened = await truncateToolOutput(config, 't', numbered, { threshold: 100 });
  const again = await truncateToolOutput(config, 't', numbered, { threshold: 100 });
  const texts = [saved, shortened, again].map(({ content }) => content);
  expect(texts.every(isAlreadyTruncated)).toBe(true);
  // Every saved file has a random name, so the texts differ as they stand. They must be equal once
  // the envelope is taken off.
  expect(new Set(texts.map(stripPersistenceEnvelope)).size).toBe(1);
});
