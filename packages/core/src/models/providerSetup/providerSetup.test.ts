import { expect, test, vi } from 'vitest';
import type { ModelConfig } from '../modelRegistry.ts';
import { generateCustomEnvKey, normalizeEnvSegment } from './customKeyName.ts';
import {
  applyProviderCustomHeaders,
  buildAdvancedGenerationConfig,
  buildGenerationConfig,
  buildInstallPlan,
  buildProviderTemplate,
  computeModelListVersion,
  resolveBaseUrl,
  shouldShowStep,
} from './installPlan.ts';
import { applyModelProvidersPatch } from './mergeModels.ts';
import {
  findExistingProviderModels,
  providerMatchesCredentials,
  resolveOwnsModel,
} from './ownership.ts';
import { ALL_PROVIDERS, findProviderByCredentials } from './providerCatalogue.ts';
import type { ProviderConfig } from './providerSetupTypes.ts';

const provider: ProviderConfig = {
  id: 'p',
  label: 'P',
  description: '',
  protocol: 'openai',
  baseUrl: 'https://p.example/v1',
  envKey: 'K',
  modelNamePrefix: 'P',
  models: [{ id: 'a', contextWindowSize: 1000 }, { id: 'b' }],
};
const custom = ALL_PROVIDERS.find(({ id }) => id === 'custom')!;

test('the catalogue holds what every step of a set-up needs', () => {
  expect(new Set(ALL_PROVIDERS.map(({ id }) => id)).size).toBe(ALL_PROVIDERS.length);
  for (const entry of ALL_PROVIDERS) {
    if (entry === custom) continue;
    const urls = [entry.baseUrl ?? []].flat().map(it => (typeof it === 'string' ? it : it.url));
    expect(urls, entry.id).not.toEqual([]);
    for (const url of urls) {
      expect(URL.canParse(url) && !url.endsWith('/'), url).toBe(true);
      expect(findProviderByCredentials(url, String(entry.envKey))).toBe(entry);
    }
    expect(entry.models?.length, entry.id).toBeGreaterThan(0);
    expect(resolveOwnsModel(entry), entry.id).toBeDefined();
  }
  const url = 'http://localhost:1234/v1';
  expect(findProviderByCredentials(url, generateCustomEnvKey('anthropic', url))).toBe(custom);
});

test.each<[Partial<ModelConfig>, string, boolean]>([
  [{ envKey: 'K', name: '[P] a' }, 'P', true],
  [{ envKey: 'K', name: 'P a' }, 'P', false],
  [{ envKey: 'L', name: '[P] a' }, 'P', false],
  [{ envKey: 'K' }, '', true],
])('%j belongs to the prefix "%s": %s', (model, modelNamePrefix, expected) => {
  expect(resolveOwnsModel({ ...provider, modelNamePrefix })?.({ id: 'a', ...model })).toBe(
    expected,
  );
});

test('settings are there only when they say something', () => {
  const nothing = { enableThinking: false, modalities: { image: false }, imageOnly: true };
  expect(buildGenerationConfig({ id: 'a', ...nothing })).toBeUndefined();
  expect(buildAdvancedGenerationConfig({ maxTokens: 0, contextWindowSize: -1 })).toBeUndefined();
  expect(buildAdvancedGenerationConfig({ maxTokens: 8192 })).toEqual({
    samplingParams: { max_tokens: 8192 },
  });
  const model = { id: 'a', generationConfig: { customHeaders: { B: '3' } } };
  const customHeaders = { A: '1', B: '2' };
  expect(applyProviderCustomHeaders([model], { ...provider, customHeaders })).toEqual([
    { id: 'a', generationConfig: { customHeaders: { A: '1', B: '3' } } },
  ]);
});

test('a plan for a known provider, and one for a custom endpoint', () => {
  const baseUrl = 'https://p.example/v1';
  const inputs = { baseUrl, apiKey: 'key', modelIds: ['a', ' new ', 'a'] };
  const plan = buildInstallPlan(provider, { ...inputs, advancedConfig: { maxTokens: 5 } });
  expect(plan).toMatchObject({
    env: { K: 'key' },
    modelSelection: { modelId: 'a' },
    providerState: { metadataKey: 'p', baseUrl },
  });
  const samplingParams = { max_tokens: 5 };
  expect(plan.modelProviders[0]?.models).toEqual([
    {
      id: 'a',
      name: '[P] a',
      baseUrl,
      envKey: 'K',
      generationConfig: { contextWindowSize: 1000, samplingParams },
    },
    { id: 'new', name: '[P] new', baseUrl, envKey: 'K', generationConfig: { samplingParams } },
  ]);
  const template = buildProviderTemplate(provider, baseUrl);
  const reordered = template.map(model => Object.fromEntries(Object.entries(model).reverse()));
  expect(computeModelListVersion(reordered as typeof template)).toBe(plan.providerState?.version);

  const own = buildInstallPlan(custom, { ...inputs, protocol: 'anthropic' });
  expect(own.modelSelection).toEqual({ modelId: 'a', baseUrl });
  expect(own.modelProviders[0]).not.toHaveProperty('ownsModel');
  expect(own).not.toHaveProperty('providerState');
  expect(() => buildInstallPlan(custom, { ...inputs, modelIds: [] })).toThrow(
    'No models configured for provider "custom". Check model list or provider configuration.',
  );
});

test.each([
  ['append', undefined, 'a mine other a'],
  ['replace-owned', undefined, 'mine other a'],
  [undefined, undefined, 'a mine other'],
  [undefined, ({ envKey }: ModelConfig) => envKey === 'K', 'a a other'],
] as const)('models are merged by %s', (mergeStrategy, ownsModel, expected) => {
  const existing = { openai: [{ id: 'a' }, { id: 'mine', envKey: 'K' }, { id: 'other' }], x: 1 };
  const patch = { authType: 'openai', models: [{ id: 'a' }], mergeStrategy, ownsModel } as const;
  const merged = applyModelProvidersPatch(existing, { ...patch, models: [{ id: 'a' }] });
  const list = merged['openai'] as ModelConfig[];
  expect(list.map(({ id }) => id).join(' ')).toBe(expected);
  expect(merged['x']).toBe(1);
  expect(existing.openai).toHaveLength(3);
});

test('endpoints and steps', () => {
  const options = [
    { id: '1', label: '', url: 'https://one.example/v1' },
    { id: '2', label: '', url: 'https://two.example/V1' },
  ];
  const choice = { ...provider, baseUrl: options };
  expect(resolveBaseUrl(choice, 'HTTPS://Two.example/V1/')).toBe('https://two.example/V1');
  expect(resolveBaseUrl(choice, 'https://else.example')).toBe('https://one.example/v1');
  expect(resolveBaseUrl(custom, 'http://x')).toBe('http://x');
  const steps = ['protocol', 'baseUrl', 'apiKey', 'models', 'advancedConfig', 'other'];
  const stepsOf = (it: ProviderConfig) => steps.filter(step => shouldShowStep(it, step));
  expect(stepsOf(provider)).toEqual(['apiKey']);
  expect(stepsOf(custom)).toEqual(steps.slice(0, 5));
});

test('a custom key is named after its endpoint, without user and password', () => {
  const name = generateCustomEnvKey('openai', 'https://h/v1');
  expect(name).toMatch(/^TARN_CUSTOM_API_KEY_OPENAI_HTTPS_H_V1_[0-9A-F]{12}$/);
  expect(generateCustomEnvKey('openai', 'https://u:p@h/v1')).toBe(name);
  expect(generateCustomEnvKey('openai', ' https://h/v1/ ')).toBe(name);
  expect(generateCustomEnvKey('anthropic', 'https://h/v1')).not.toBe(name);
  expect(normalizeEnvSegment(' My-Provider.v2 ')).toBe('MY_PROVIDER_V2');
});

test('a key name that can not be worked out is skipped, and no address is shown', () => {
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const envKey = (protocol: string) => {
    if (protocol === 'openai') throw new TypeError('https://secret');
    return 'K';
  };
  const matches = providerMatchesCredentials({ ...custom, envKey }, 'https://u:p@h/v1', 'K');
  const written = write.mock.calls.map(([text]) => text).join('');
  write.mockRestore();
  expect(matches).toBe(true);
  expect(written).toBe(
    '[providerMatchesCredentials] envKey(openai, h) threw (TypeError); skipping this protocol\n',
  );
});

test('the models that are installed already are found under their protocol', () => {
  const model = { id: 'a', envKey: generateCustomEnvKey('anthropic', 'http://x') };
  const modelProviders = { openai: 'broken', anthropic: [null, { id: 'b' }, model] };
  expect(findExistingProviderModels(custom, modelProviders)).toEqual({
    protocol: 'anthropic',
    models: [model],
  });
});
