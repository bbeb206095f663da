/*
 * Pins the lookup key for typical model ids, including those that must keep their suffix.
 */
import { expect, test } from 'vitest';
import { normalize } from './modelKey.ts';

// "kimi-k2-0905-preview" loses "-preview" first; what remains is on the kept list, so 0905 isn't
// cut as a release date.
test.each([
  ['OpenRouter/Anthropic/Claude-Sonnet-4.5:beta', 'claude-sonnet-4-5'],
  ['claude-opus-4.1-20250805', 'claude-opus-4-1'],
  ['deepseek-r1-0528', 'deepseek-r1'],
  ['model-v2.1', 'model'],
  ['llama3:8b-instruct-q4_k_m', 'llama3'],
  ['mistral-7b-q4', 'mistral-7b'],
  ['tarn-plus-latest', 'tarn-plus-latest'],
  ['kimi-k2-0905-preview', 'kimi-k2-0905'],
  ['glm-4.5', 'glm-4.5'],
  ['gpt-4-1.5', 'gpt-4'],
  ['some-model-exp', 'some-model'],
  ['route|Big Model', 'big-model'],
  [undefined, ''],
])('%s is looked up as %s', (id, key) => {
  expect(normalize(id)).toBe(key);
});
