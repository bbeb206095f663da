/*
 * Checks the ids under which models are offered to an editor: how a text is parsed, how built
 * options resolve back to a model with its endpoint, and which option counts as current. The tests
 * share one list in which three entries have the same id and auth type, so only the endpoint tells
 * them apart.
 */
import { expect, test } from 'vitest';
import {
  buildAcpModelOptions,
  getCurrentAcpModelId,
  parseAcpModelOption,
  resolveAcpModelOption,
} from './acpModelOptions.ts';
import type { AvailableModel } from './modelRegistry.ts';

// Only the last bracket counts, and only around a known auth type. Trimming affects the ends of
// the whole text, so the space in `m ` stays.
test.each([
  ['m(openai)', { modelId: 'm', authType: 'openai' }],
  ['m (openai)  ', { modelId: 'm ', authType: 'openai' }],
  ['m(other)', { modelId: 'm(other)' }],
  ['(openai)', { modelId: '', authType: 'openai' }],
  ['a(b)(vururi)', { modelId: 'a(b)', authType: 'vururi' }],
])('%s means %o', (text, meaning) => {
  expect(parseAcpModelOption(text)).toEqual(meaning);
});

const entry = (registryBaseUrl?: string): AvailableModel => ({
  id: 'm',
  label: 'm',
  authType: 'openai',
  isVision: false,
  baseUrl: registryBaseUrl ?? 'https://default.test',
  ...(registryBaseUrl ? { registryBaseUrl } : {}),
});
const runtime: AvailableModel = {
  ...entry(),
  id: 'x',
  isRuntimeModel: true,
  runtimeSnapshotId: '$runtime|openai|x',
};
/**
 * Order matters: a.test comes before the other entries of `m` and so takes the plain id, while the
 * later two get hashed ones.
 */
const models = [runtime, entry('http://a.test'), entry('http://b.test'), entry()];

test('two endpoints of one id stay apart on the way to an editor and back', () => {
  const ids = buildAcpModelOptions(models).map(option => option.modelId);
  expect(new Set(ids).size).toBe(models.length);
  expect(ids.slice(0, 2)).toEqual(['$runtime|openai|x', 'm(openai)']);
  expect(ids.join()).not.toContain('b.test');
  expect(ids.map(id => resolveAcpModelOption(id, models))).toEqual([
    { modelId: '$runtime|openai|x', authType: 'openai', isRuntime: true },
    ...['http://a.test', 'http://b.test'].map(baseUrl => ({
      modelId: 'm',
      authType: 'openai',
      baseUrl,
      registryBaseUrl: baseUrl,
      isRuntime: false,
    })),
    { modelId: 'm', authType: 'openai', registryBaseUrl: null, isRuntime: false },
  ]);
});

test('the current option follows the endpoint', () => {
  const options = buildAcpModelOptions(models);
  const second = options[2]?.modelId;
  expect(getCurrentAcpModelId(options, 'm', 'openai')).toBe('m(openai)');
  expect(getCurrentAcpModelId(options, 'm', 'openai', 'http://b.test')).toBe(second);
  // No option has this endpoint, so the bare id comes back rather than the option of another
  // endpoint.
  expect(getCurrentAcpModelId(options, 'm', 'openai', 'http://c.test')).toBe('m');
  expect(getCurrentAcpModelId(options, '$runtime|openai|x', 'openai', null)).toBe(
    '$runtime|openai|x',
  );
});
