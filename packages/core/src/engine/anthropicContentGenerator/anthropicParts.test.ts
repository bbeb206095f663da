/*
 * Checks the small helpers directly, without a server: the reading of token usage, the recognition
 * of a hostname and the building of tool results. Plain values go in and plain values are
 * compared.
 */
import { expect, test } from 'vitest';
import { AnthropicContentConverter } from './anthropicConverter.ts';
import { isDeepSeekAnthropicHostname } from './anthropicEndpoints.ts';
import { buildAnthropicUsageMetadata, readAnthropicUsage } from './anthropicUsage.ts';

// Whether input_tokens includes the cached 800 depends on the report. It does in the first row,
// and cannot in the second, where 200 + 800 = 1000. A cache_creation_input_tokens field, even at
// 0, means the figures add up: 1000 + 800 = 1800.
test.each([
  [{ input_tokens: 1000, cache_read_input_tokens: 800 }, 1000],
  [{ input_tokens: 200, cache_read_input_tokens: 800 }, 1000],
  [{ input_tokens: 1000, cache_read_input_tokens: 800, cache_creation_input_tokens: 0 }, 1800],
])('%j is a prompt of %d tokens', (usage, prompt) => {
  expect(buildAnthropicUsageMetadata(readAnthropicUsage(usage)).promptTokenCount).toBe(prompt);
});

// A subdomain counts, but a host that merely begins with the name does not, since only the end is
// compared.
test.each([
  ['https://eu.api.deepseek.com/anthropic', true],
  ['https://api.deepseek.com.example.org', false],
  ['nonsense', false],
])('%s belongs to DeepSeek: %s', (baseUrl, expected) => {
  expect(isDeepSeekAnthropicHostname({ baseUrl })).toBe(expected);
});

test('a result carries its media, and says when it is a failure', () => {
  const converter = new AnthropicContentConverter('claude-sonnet-4-5');
  const inlineData = { mimeType: 'image/png', data: 'AAAA' };
  const image = {
    type: 'image',
    source: { type: 'base64', media_type: 'image/png', data: 'AAAA' },
  };
  const parts = [{ inlineData }, { inlineData }];
  const withMedia = { id: 'a', name: 'look', response: { output: '' }, parts };
  expect(converter.createToolResultBlock(withMedia)).toEqual({
    type: 'tool_result',
    tool_use_id: 'a',
    content: [image, image],
  });
  // An empty error text is still a failure, so is_error must not depend on the text.
  const failed = { id: 'b', name: 'look', response: { error: '' } };
  expect(converter.createToolResultBlock(failed)).toMatchObject({ content: '', is_error: true });
  expect(['a', 'a', 'a'].map(id => converter.makeUniqueToolUseId(id))).toEqual(['a', 'a_1', 'a_2']);
});
