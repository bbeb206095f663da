import { expect, test } from 'vitest';
import { recordedRouteMatches } from './sessionModelRecord.ts';

const model = { modelId: 'm', authType: 'openai' };

test.each([
  ['nothing recorded', undefined, 'https://a', true],
  ['a model outside of the list', { ...model, isRuntime: true }, 'https://a', true],
  ['no address, and none now', model, null, true],
  ['no address, but one now', model, 'https://a', false],
  ['an empty address, and none now', { ...model, baseUrl: '' }, undefined, true],
  ['an empty address, but one now', { ...model, baseUrl: '' }, 'https://a', false],
  ['the same address', { ...model, baseUrl: 'https://a' }, 'https://a', true],
  ['another address', { ...model, baseUrl: 'https://a' }, 'https://b', false],
])('%s', (_name, recorded, current, expected) => {
  expect(recordedRouteMatches(recorded, current)).toBe(expected);
});
