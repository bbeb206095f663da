/*
 * Checks the hand-kept model tables in two ways. The first tests walk through whole tables for
 * rows that could not be reached or that break the form of a record. The others look up sample
 * ids, so they also cover the normalising of provider prefixes, dates and tags before a row is
 * matched.
 */
import { expect, test } from 'vitest';
import { normalize } from './modelKey.ts';
import { defaultModalities } from './modelModalities.ts';
import { parseModelReasoningCapabilities } from './reasoning/reasoningCapabilities.ts';
import { REASONING_EFFORTS } from './reasoning/reasoningEffort.ts';
import {
  GPT_REASONING_MODELS,
  getGptReasoningCapabilities,
  REASONING_MANIFEST,
} from './reasoning/reasoningModelTables.ts';
import { knownInputTokenLimit, MODEL_TOKEN_LIMITS, tokenLimit } from './tokenLimits.ts';

test('every row can be reached by a normalised id', () => {
  const prefixes = MODEL_TOKEN_LIMITS.map(([prefix]) => prefix);
  // Prefixes that end in a hyphen are only the start of an id, so they aren't held to being
  // normalised ids themselves.
  const keys = [...prefixes.filter(prefix => !prefix.endsWith('-')), ...REASONING_MANIFEST.keys()];
  expect(keys.filter(key => normalize(key) !== key)).toEqual([]);
  expect(prefixes.filter((prefix, index) => prefixes.indexOf(prefix) !== index)).toEqual([]);
});

test('the reasoning tables hold valid records', () => {
  for (const capabilities of REASONING_MANIFEST.values()) {
    // `toBe` asks for the same object back, so a parser result that was repaired or copied would
    // fail too.
    expect(parseModelReasoningCapabilities(capabilities)).toBe(capabilities);
  }
  for (const [, { efforts, defaultEffort }] of GPT_REASONING_MODELS) {
    // Filtering the full list yields its order, so this fails on efforts that are unknown,
    // repeated or out of order.
    expect(REASONING_EFFORTS.filter(effort => efforts.includes(effort))).toEqual(efforts);
    // Without a default the first effort stands in, which also makes an empty list fail.
    expect(efforts.includes(defaultEffort ?? efforts[0]!)).toBe(true);
  }
});

// The window may exceed the input limit, as with 400,000 against 272,000. An unknown id gets a
// fallback window but no input limit.
test.each([
  ['gpt-5', 400_000, 272_000],
  ['openai/gpt-4.1-mini', 1_047_576, 1_047_576],
  ['gpt-6.1-sol', 1_050_000, 922_000],
  ['claude-sonnet-4-5-20250929', 200_000, 200_000],
  ['anthropic/claude-opus-5.6', 1_000_000, 1_000_000],
  ['llama3.1:8b', 131_072, 131_072],
  ['llama3:8b', 8_192, 8_192],
  ['nobody-knows-this', 131_072, undefined],
])('%s holds %s tokens and takes %s', (id, window, input) => {
  expect(tokenLimit(id)).toBe(window);
  expect(knownInputTokenLimit(id)).toBe(input);
});

test.each([
  ['gpt-4o-2024-08-06', { image: true, pdf: true }],
  ['gpt-3.5-turbo', {}],
  ['claude-opus-4.1', { image: true, pdf: true }],
  ['glm-4.5v', { image: true, video: true }],
  ['glm-4.6', {}],
  ['nobody-knows-this', {}],
])('%s takes %o beside text', (id, modalities) => {
  expect(defaultModalities(id)).toEqual(modalities);
  // Writing to one result must not reach the shared constants behind the patterns, or later
  // lookups would report audio.
  defaultModalities(id).audio = true;
  expect(defaultModalities(id)).toEqual(modalities);
});

test.each([
  ['gpt-5', true],
  ['gpt-5.2-2025-12-11', false],
  ['gpt-6.1-sol', false],
  ['o4-mini', true],
  ['gpt-5-chat-latest', undefined],
  ['gpt-4o', undefined],
])('%s must think: %s', (id, mandatory) => {
  expect(getGptReasoningCapabilities(id)?.thinkingMandatory).toBe(mandatory);
});
