/*
 * Checks how a session's model configuration is put together from arguments, the model's entry,
 * settings, environment and id. The first two tests call single merging steps; the rest run
 * `resolveCliGenerationConfig` on variations of one set of settings, in which `m` is listed at two
 * endpoints with different key variables.
 */
import { expect, test } from 'vitest';
import {
  applyTimeoutEnvOverride,
  type FieldSources,
  resolveCliGenerationConfig,
  resolveGenerationConfig,
} from './generationConfig.ts';
import type { ModelSettings } from './modelSettings.ts';

test('each field comes from the entry, the settings or the id, and says so', () => {
  const sources: FieldSources = {};
  const config = resolveGenerationConfig(
    { timeout: 1, maxRetries: 2 },
    { timeout: 5, modalities: {} },
    'openai',
    'gpt-5',
    sources,
  );
  // The entry's timeout of 5 beats the 1 of the settings. Its empty `modalities` counts as present
  // too, so only the context window is derived from the id.
  expect(config).toEqual({
    timeout: 5,
    maxRetries: 2,
    modalities: {},
    contextWindowSize: 272_000,
  });
  expect(Object.entries(sources).map(([field, { kind }]) => `${field}: ${kind}`)).toEqual([
    'timeout: modelProviders',
    'maxRetries: settings',
    'modalities: modelProviders',
    'contextWindowSize: computed',
  ]);
});

// Only plain digits up to the largest safe integer are taken, 0 included; a refused text leaves
// the 5 that was there. In the last row the variable is valid, but the entry's own timeout blocks
// it.
test.each([
  [' 9000 ', undefined, 9000],
  ['0', undefined, 0],
  ['9e3', undefined, 5],
  ['-1', undefined, 5],
  ['', undefined, 5],
  ['9007199254740993', undefined, 5],
  ['9000', 5, 5],
])('timeout variable %o with an entry of %o gives %o', (value, ofEntry, timeout) => {
  const config = { timeout: 5 };
  const entry = { generationConfig: { timeout: ofEntry } };
  applyTimeoutEnvOverride({ TARN_CODE_API_TIMEOUT_MS: value }, config, {}, entry);
  expect(config.timeout).toBe(timeout);
});

const A = 'http://a.test/v1';
const B = 'http://b.test/v1';
/**
 * The settings select `m` at B, so the second entry applies although the first has the same id.
 */
const settings: ModelSettings = {
  model: { name: 'm', baseUrl: B, generationConfig: { timeout: 7 } },
  modelProviders: {
    openai: [
      { id: 'm', baseUrl: A, envKey: 'KA' },
      { id: 'm', baseUrl: B, envKey: 'KB' },
      { id: 'plain' },
      { id: 'other-key', envKey: 'KA' },
    ],
    anthropic: [{ id: 'c' }],
  },
  security: { auth: { selectedType: 'openai', apiKey: 'from-settings' } },
};
/**
 * `KB` is left out, so that `m` at B shows a missing key staying undefined instead of being
 * replaced by the default key.
 */
const env = {
  KA: 'key-a',
  OPENAI_API_KEY: 'key-default',
  OPENAI_MODEL: 'x',
  OPENAI_BASE_URL: 'http://env.test',
};

// Each expected list holds model, endpoint and key. The row for the environment has to empty both
// the name and the endpoint of the settings, since these would otherwise come first.
test.each([
  ['the model of the settings at its endpoint', {}, settings, ['m', B, undefined]],
  [
    'an entry without its own variable',
    { model: 'plain' },
    settings,
    ['plain', 'http://env.test', 'key-default'],
  ],
  [
    'an entry with its own key, which is not for the server of the environment',
    { model: 'other-key' },
    settings,
    ['other-key', 'https://api.openai.com/v1', 'key-a'],
  ],
  ['a model that no entry lists', { model: 'other' }, settings, ['other', B, 'key-default']],
  [
    'the environment',
    {},
    { ...settings, model: { name: '', baseUrl: '' } },
    ['x', 'http://env.test', 'key-default'],
  ],
  [
    'another auth type than that of the settings',
    { authType: 'anthropic' },
    settings,
    ['c', 'https://api.anthropic.com', 'from-settings'],
  ],
])('a session starts with %s', (_what, argv, given, expected) => {
  const { generationConfig: config } = resolveCliGenerationConfig({ argv, settings: given, env });
  expect([config.model, config.baseUrl, config.apiKey]).toEqual(expected);
});

test('general settings that a listed model ignores are named, and do not apply', () => {
  const start = resolveCliGenerationConfig({ argv: {}, settings, env });
  expect(start.generationConfig.timeout).toBeUndefined();
  expect(start.warnings).toEqual([
    'Warning: model.generationConfig.timeout is ignored for provider model "m" from modelProviders.openai. Move this field to modelProviders.openai[].generationConfig for that model if you want it to apply.',
  ]);
  // No entry lists `other`, so here the same timeout of 7 applies.
  const other = resolveCliGenerationConfig({ argv: { model: 'other' }, settings, env });
  expect(other.generationConfig.timeout).toBe(7);
});

test('captures of any model go to the folder of the settings, unless the model has its own', () => {
  // The given `generationConfig` is the top-level one, which reaches `unlisted` because that has
  // no entry; its own folder then keeps `captures` from being filled in.
  const readFolder = (name: string, generationConfig = {}) =>
    resolveCliGenerationConfig({
      argv: {},
      settings: {
        ...settings,
        model: { name, openAILoggingDir: 'captures', generationConfig },
      },
      env: {},
    }).generationConfig.openAILoggingDir;
  expect([
    readFolder('plain'),
    readFolder('unlisted'),
    readFolder('unlisted', { openAILoggingDir: 'own' }),
  ]).toEqual(['captures', 'captures', 'own']);
});

test('a persisted effort is there from the first question', () => {
  // This replaces the whole `model` section, so the endpoint is now A and the timeout of 7 is
  // gone.
  const model = { name: 'm', baseUrl: A, reasoningEffort: 'high' };
  const start = resolveCliGenerationConfig({ argv: {}, settings: { ...settings, model }, env });
  expect(start.generationConfig.reasoning).toEqual({ effort: 'high' });
});
