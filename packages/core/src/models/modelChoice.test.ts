/*
 * Checks which models a session picks for its side jobs, what its model identity reveals, who
 * writes the model's environment variable and where a reasoning effort lands. The tests build a
 * fresh Config with createConfig over one shared catalogue, pass settings as constructor
 * parameters and then ask the Config. Unless a test says otherwise, the openai model "main" at
 * endpoint A is in use.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import type { ConfigParameters } from '../config/parameters.ts';
import { readSessionModel } from '../runtime/sessionModels.ts';
import type { ModelProviders } from './modelRegistry.ts';
import { ModelsConfig } from './modelsConfig.ts';

// Also puts back a stubbed variable that a Config has overwritten directly.
afterEach(() => vi.unstubAllEnvs());

const A = 'https://a.test/v1';
const B = 'https://b.test/v1';
/**
 * Duplicate ids are deliberate: "main" and "twice" stand at both endpoints, so only a pinned
 * endpoint tells the entries apart.
 */
const PROVIDERS: ModelProviders = {
  openai: [
    { id: 'main', baseUrl: A },
    { id: 'main', baseUrl: B },
    { id: 'quick', fastOnly: true },
    { id: 'eyes', baseUrl: A, visionOnly: true },
    { id: 'brush', baseUrl: `${A}/`, envKey: 'KEY', imageOnly: true },
    { id: 'insecure', baseUrl: 'http://a.test', envKey: 'KEY', imageOnly: true },
    { id: 'keyless', baseUrl: A, imageOnly: true },
    { id: 'twice', baseUrl: A, envKey: 'KEY', supportsImageGeneration: true },
    { id: 'twice', baseUrl: B, envKey: 'KEY', supportsImageGeneration: true },
  ],
  anthropic: [{ id: 'main' }],
};

/**
 * The parameters are spread last, so a test can replace any default, even the whole ModelsConfig.
 */
function createConfig(parameters: ConfigParameters = {}, signedIn = true): Config {
  const config = new Config({
    sessionId: 'session',
    ownsModelEnvSlot: false,
    modelsConfig: new ModelsConfig({
      modelProvidersConfig: PROVIDERS,
      initialAuthType: 'openai',
      initialRegistryBaseUrl: A,
      generationConfig: { model: 'main', baseUrl: A },
    }),
    ...parameters,
  });
  if (signedIn) config.contentGeneratorConfig = { authType: 'openai', model: 'main', baseUrl: A };
  return config;
}

// "unknown" can be read but matches no model, so compaction gets nothing; "openai:" yields no
// selector, so compaction falls back to the main model.
test.each([
  ['quick', 'quick', undefined],
  ['openai:quick', 'openai:quick', undefined],
  ['anthropic:main', 'anthropic:main', 'anthropic:main'],
  ['eyes', undefined, undefined],
  ['unknown', undefined, undefined],
  ['openai:', undefined, 'main'],
  [undefined, undefined, 'main'],
])(
  'the setting %s gives the fast model %s and the compaction model %s',
  (setting, fast, compact) => {
    const config = createConfig({ fastModel: setting, compactionModel: setting });
    expect(config.getFastModel()).toBe(fast);
    expect(config.getCompactionModel()).toBe(compact);
  },
);

test('a bare fast model is known before the sign-in, but needs an auth type', () => {
  expect(createConfig({ fastModel: 'quick' }, false).getFastModel()).toBe('quick');
  // Without an initial auth type nothing says which provider a bare "quick" belongs to.
  const modelsConfig = new ModelsConfig({ modelProvidersConfig: PROVIDERS });
  const config = createConfig({ fastModel: 'quick', modelsConfig }, false);
  expect(config.getFastModel()).toBeUndefined();
});

// A \0 parts the model from its endpoint. Pinned to A, "main" is the primary model itself and
// can't be its own helper; bare, it fits several entries.
test.each([
  ['eyes', 'eyes'],
  [`main\0${B}`, 'main'],
  [`main\0${A}`, undefined],
  ['main', undefined],
])('the vision setting %o gives %s', (visionModel, id) => {
  expect(createConfig({ visionModel }).getDefaultVisionBridgeModel()?.id).toBe(id);
});

// A route needs exactly one image model, a key variable and an acceptable endpoint. The trailing
// slash of "brush" is dropped, while the plain http address of "insecure" gives no route.
test.each([
  ['brush', { model: 'brush', baseUrl: A, apiKeyEnv: 'KEY' }],
  [`twice\0${B}`, { model: 'twice', baseUrl: B, apiKeyEnv: 'KEY' }],
  ['twice', undefined],
  ['insecure', undefined],
  ['keyless', undefined],
  ['main', undefined],
  ['', undefined],
])('the image setting %o gives %o', (setting, route) => {
  expect(createConfig().resolveImageGenerationModel(setting)).toEqual(route);
});

test('the identity tells providers apart without showing them', () => {
  const config = createConfig();
  const identity = config.resolvedModelIdentity();
  expect(identity).toMatch(/^main@[0-9a-f]{8}$/);
  expect(config.resolvedModelIdentity('main', { authType: 'anthropic', baseUrl: A })).not.toBe(
    identity,
  );
  const own = config.resolvedModelIdentity('main', { authType: 'openai' });
  expect(own).toBe(identity);
  // The part from the "@" on changes with the model id too, not just with the provider.
  expect(config.resolvedModelIdentity('other', { authType: 'openai' })).not.toContain(
    own.slice(own.indexOf('@')),
  );
});

test('only the session that owns the process-wide variables writes them', () => {
  vi.stubEnv('TARN_CODE_MODEL', 'of another session');
  createConfig();
  expect(readSessionModel('session')?.model).toBe('main');
  expect(process.env['TARN_CODE_MODEL']).toBe('of another session');
  createConfig({ ownsModelEnvSlot: true });
  expect(process.env['TARN_CODE_MODEL']).toBe('main');
});

test('an effort reaches the running generator and the next one, unless thinking is off', () => {
  const config = createConfig();
  config.setReasoningEffort('high');
  expect(config.getReasoningEffort()).toBe('high');
  expect(config.getModelsConfig().getGenerationConfig().reasoning).toEqual({ effort: 'high' });
  config.setReasoningEffort();
  expect(config.getContentGeneratorConfig()?.reasoning).toBeUndefined();
  // Thinking that is off stays off, and the generator's value is read before the generation
  // config's.
  config.contentGeneratorConfig = { authType: 'openai', reasoning: false };
  config.setReasoningEffort('high');
  expect(config.getReasoningEffort()).toBeUndefined();
});

test('an effort that is chosen before the sign-in is in force already', () => {
  const config = createConfig({}, false);
  config.setReasoningEffort('high');
  expect(config.getReasoningEffort()).toBe('high');
});
