/*
 * Checks which effort tiers follow from a model's name.
 */
import { expect, test } from 'vitest';
import { anthropicSupportedEffortTiers } from './claudeVersion.ts';

// `claude-opus-4-20250514` counts as 4.0, because a minor version has at most two digits, so it
// gets neither `xhigh` nor `max`.
test.each([
  ['claude-opus-4.7', 'low medium high xhigh max'],
  ['vendor/Claude-Sonnet-4-6-20260101', 'low medium high max'],
  ['claude-sonnet-4-5', 'low medium high'],
  ['claude-opus-4-20250514', 'low medium high'],
  ['claude-haiku-5', 'low medium high xhigh max'],
  ['claude-fable-5-2', 'low medium high xhigh max'],
  ['deepseek-chat', 'low medium high'],
])('%s thinks at the tiers %s', (model, tiers) => {
  expect(anthropicSupportedEffortTiers(model).join(' ')).toBe(tiers);
});
