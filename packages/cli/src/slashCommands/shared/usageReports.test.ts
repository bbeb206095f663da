/*
 * Checks the helpers that read arguments and those that turn usage figures into text. The cases
 * call the functions directly with small made-up inputs and compare the words, lines or fields
 * that come back.
 */
import { expect, test } from 'vitest';
import { tokenizeArgs } from './tokenizeArgs.ts';
import { formatGenerationMetrics, formatGroupLines, formatSkillStats } from './usageReports.ts';
import { parseLearnVideoInput } from './videoInput.ts';

// Quotes join with the text next to them, so a'b c' is one word, and empty quotes give no word.
// Inside of single quotes a backslash frees the same quote but stays in front of a "b".
test.each([
  ['a "b c" d', ['a', 'b c', 'd']],
  [`a'b c'`, ['ab c']],
  [`a "" ''`, ['a']],
  [String.raw`'it\'s' 'a\b'`, ["it's", String.raw`a\b`]],
])('words of %s', (args, words) => expect(tokenizeArgs(args)).toEqual(words));

test('an open quote is a mistake', () => expect(() => tokenizeArgs('a "b')).toThrow('Unclosed'));

test('what can not be divided is not shown as a speed', () => {
  // A duration of 0 leaves the latest speed unknown, while the session still has one: 100 tokens
  // in 2,000 ms are 50.0 per second, and 900 ms over 2 requests are 450 ms.
  const last = { model: 'm', ttftMs: 5, generationDurationMs: 0, outputTokens: 4 };
  const lines = formatGenerationMetrics({
    last,
    timedRequests: 2,
    totalTtftMs: 900,
    totalGenerationDurationMs: 2_000,
    totalThroughputOutputTokens: 100,
  });
  // The empty line at the start is one of the ten.
  expect(lines).toHaveLength(10);
  expect(lines).toContain('TPS: —');
  expect(lines).toContain('Average TTFT: 450ms');
  expect(lines).toContain('Session TPS: 50.0 tok/s');
  expect(formatGenerationMetrics(undefined)).toEqual([]);
});

test('groups and skills are named and ordered', () => {
  const usage = { requests: 1, inputTokens: 0, outputTokens: 0, cachedTokens: 0 };
  const figures = { ...usage, thoughtsTokens: 0, totalTokens: 1_500, apiDurationMs: 0 };
  // The key "k" must not show up, because a model or a source is preferred as the name.
  expect(
    formatGroupLines('By:', [
      { key: 'k', model: 'm', authType: 'openai', ...figures },
      { key: 'k', source: 'main', ...figures },
    ]),
  ).toEqual([
    'By:',
    '  m (openai): 1,500 tokens (1 requests)',
    '  main: 1,500 tokens (1 requests)',
  ]);
  const skill = { count: 1, success: 1, fail: 0 };
  const skills = { totalCalls: 4, totalSuccess: 4, totalFail: 0 };
  const byName = { zeta: skill, alpha: skill, often: { count: 2, success: 2, fail: 0 } };
  // Picks only the indented names, so the order is tested without the counts. The two skills with
  // one call each are sorted by name, although "zeta" was entered first.
  expect(formatSkillStats({ ...skills, byName }).match(/^ {2}\w+/gm)).toEqual([
    '  often',
    '  alpha',
    '  zeta',
  ]);
});

// Rows with only an input expect no video at all. The double space inside the first focus must
// survive, while the space before it is dropped.
test.each<[input: string, kind?: string, mimeType?: string, focus?: string]>([
  ['clip.MP4  the  first minute', 'local', 'video/mp4', 'the  first minute'],
  ['https://youtu.be/abc', 'youtube', 'video/mp4'],
  ['https://m.youtube.com/shorts/abc', 'youtube', 'video/mp4'],
  ['HTTPS://example.org/a.webm?x=1', 'remote', 'video/webm'],
  ['https://www.youtube.com/watch?list=1'],
  ['https://youtu.be/'],
  ['https://example.org/page'],
  ['file:///a.mp4'],
  ['notes.txt'],
  [' '],
])('the video in "%s"', (input, kind, mimeType, focus) => {
  const video = parseLearnVideoInput(input);
  expect([video?.kind, video?.mimeType, video?.focus]).toEqual([kind, mimeType, focus]);
});
