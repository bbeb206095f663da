/*
 * Drives `ModelsConfig` through `selectModel` and checks which parts of the old model survive a
 * switch: endpoint, key, generation settings and the chosen thinking effort. Selection changes the
 * configuration in place, so the order of calls within a test matters, while `draft` tries a
 * selection without touching the live state. The last tests cover listing, runtime snapshots and
 * the model an auth type starts with.
 */
import { expect, test } from 'vitest';
import { findTargetForAuthType, selectModel } from './modelSwitch.ts';
import { ModelsConfig } from './modelsConfig.ts';

const A = 'http://a.test/v1';
const B = 'http://b.test/v1';
/**
 * `KB` is left out on purpose for the tests: the entry `n` names it, so selecting `n` finds no
 * key.
 */
const env = { KA: 'key-a', OPENAI_API_KEY: 'key-default' };

function createModels(initial: { model: string; baseUrl?: string }) {
  return new ModelsConfig({
    initialAuthType: 'openai',
    generationConfig: initial,
    // Differs from the timeout of 1 in the `gpt-4o` entry, so a result shows whether the entry or
    // the settings supplied it.
    getModelSettings: () => ({ model: { generationConfig: { timeout: 7 } } }),
    modelProvidersConfig: {
      openai: [
        {
          id: 'gpt-4o',
          baseUrl: A,
          envKey: 'KA',
          generationConfig: { customHeaders: { 'x-team': 'a' }, timeout: 1 },
        },
        { id: 'n', baseUrl: B, envKey: 'KB' },
      ],
    },
  });
}

test('a model outside the list keeps endpoint and key, and nothing else of the old model', () => {
  const models = createModels({ model: 'gpt-4o' });
  selectModel(models, { authType: 'openai', modelId: 'gpt-4o' }, env);
  expect(models.generationConfig.modalities).toEqual({ image: true, pdf: true });
  selectModel(models, { authType: 'openai', modelId: 'unheard-of' }, env);
  // Values that came from the catalogue entry are removed first, so the header goes and the
  // timeout turns from 1 to 7. The key is looked up again through `KA`, since the endpoint stays.
  // `toEqual` treats an undefined field like an absent one.
  expect(models.generationConfig).toEqual({
    model: 'unheard-of',
    baseUrl: A,
    apiKey: 'key-a',
    apiKeyEnvKey: 'KA',
    modalities: {},
    contextWindowSize: undefined,
    timeout: 7,
  });
});

test('another endpoint or protocol never gets the key in use', () => {
  const models = createModels({ model: 'gpt-4o' });
  selectModel(models, { authType: 'openai', modelId: 'gpt-4o' }, env);
  // Each target is tried on a draft, so every attempt starts from `gpt-4o` with `key-a`.
  const keyOf = (target: Parameters<typeof selectModel>[1]) =>
    models.draft(it => selectModel(it, target, env)).generationConfig.apiKey;
  expect(keyOf({ authType: 'openai', modelId: 'n' })).toBeUndefined();
  expect(keyOf({ authType: 'anthropic', modelId: 'c' })).toBeUndefined();
  // A raw model at another endpoint counts as a move, so the variable `KA` is no longer used and
  // the protocol's default key is taken.
  expect(keyOf({ authType: 'openai', modelId: 'raw', baseUrl: B })).toBe('key-default');
  expect(models.generationConfig.apiKey).toBe('key-a');
});

test('a draft leaves the live records as they are', () => {
  const models = createModels({ model: 'x', baseUrl: A });
  const live = models.getGenerationConfig();
  const before = structuredClone(live);
  const next = models.draft(it => selectModel(it, { authType: 'openai', modelId: 'gpt-4o' }, env));
  expect(next.generationConfig.model).toBe('gpt-4o');
  // Identity shows that the live record wasn't replaced; the clone taken before shows that it
  // wasn't changed in place either.
  expect(models.getGenerationConfig()).toBe(live);
  expect(live).toEqual(before);
  expect(models.getRuntimeModelOption()).toMatchObject({ id: 'x', baseUrl: A });
});

test('thinking chosen in the session follows to the next model that accepts it', () => {
  const models = createModels({ model: 'gpt-4o' });
  // Neither the entry nor the settings ask for an effort, so this value differs from what they
  // yield and is read as a choice of the session.
  models.generationConfig.reasoning = { effort: 'high' };
  selectModel(models, { authType: 'openai', modelId: 'n' }, env);
  expect(models.generationConfig.reasoning).toEqual({ effort: 'high' });
  // The `openai` list has no such id, so this goes through the path for raw models and must carry
  // the effort too.
  selectModel(models, { authType: 'openai', modelId: 'coder-model' }, env);
  expect(models.generationConfig.reasoning).toEqual({ effort: 'high' });
});

test('a model goes by the settings again after one that could not', () => {
  const settings = { model: { reasoningEffort: 'high' } };
  const models = new ModelsConfig({
    initialAuthType: 'openai',
    getModelSettings: () => settings,
    modelProvidersConfig: { openai: [{ id: 'm' }, { id: 'kimi-k2-thinking' }] },
  });
  // The three selections share one configuration. `kimi-k2-thinking` ends without an effort, but
  // the settings alone would give it the same result, so that isn't taken for a choice and `m`
  // gets `high` from the settings again.
  const efforts = ['m', 'kimi-k2-thinking', 'm'].map(modelId => {
    selectModel(models, { authType: 'openai', modelId }, env);
    return models.generationConfig.reasoning;
  });
  expect(efforts).toEqual([{ effort: 'high' }, undefined, { effort: 'high' }]);
});

test('the sign-in models come first, and the runtime model before its kind', () => {
  const models = createModels({ model: 'x', baseUrl: A });
  // `openai` is asked for twice, yet its models must appear once.
  const listed = models.getAllConfiguredModels(['openai', 'tarn-oauth', 'openai']);
  expect(listed.map(model => model.id)).toEqual(['coder-model', 'x', 'gpt-4o', 'n']);
});

test('only the newest runtime model of an auth type stays', () => {
  const models = createModels({ model: 'x', baseUrl: A });
  models.generationConfig.model = 'y';
  models.recordRuntimeModel();
  // Points back at the older snapshot, so that the cleanup removes the very one marked as active.
  models.activeRuntimeModelSnapshotId = '$runtime|openai|x';
  models.cleanupOldRuntimeModelSnapshots();
  expect(models.getRuntimeModelSnapshot('$runtime|openai|y')?.modelId).toBe('y');
  expect(models.getActiveRuntimeModelSnapshot()).toBeUndefined();
  // The getter would also return nothing for an id that leads nowhere, so the field itself is
  // checked.
  expect(models.activeRuntimeModelSnapshotId).toBeUndefined();
});

test('an auth type begins with the model in use, else with its default', () => {
  const models = createModels({ model: 'n' });
  // The model was given without an endpoint; `B` comes from its catalogue entry, so the target
  // stays pinned to that entry.
  expect(findTargetForAuthType(models, 'openai', env)).toMatchObject({ modelId: 'n', baseUrl: B });
  expect(findTargetForAuthType(models, 'tarn-oauth', env).modelId).toBe('coder-model');
  // No `anthropic` model is in the catalogue, so the default has to come from the environment.
  const named = { ...env, ANTHROPIC_MODEL: 'c' };
  expect(findTargetForAuthType(models, 'anthropic', named).modelId).toBe('c');
});
