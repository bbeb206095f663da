/*
 * Checks how a model's credentials are found: from the process environment, the settings, the
 * session, or for Vertex AI a project. The first test sends each case through both getApiKeyError
 * and hasApiKeyForAuth, so the message and the verdict have to agree. The Vertex test changes the
 * environment step by step, and each expectation relies on the stubs set before it.
 */
import { ModelsConfig } from '@tarn-code/core/models/modelsConfig';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  findModelConfig,
  getApiKeyError,
  hasApiKeyForAuth,
  isVertexAdcEligible,
  requireAuthType,
} from './credentialCheck.ts';
import type { Settings } from './settingsSchema/settingsSchema.ts';

// A real key on the developer's machine would otherwise satisfy the cases that expect an error.
beforeEach(() => vi.stubEnv('OPENAI_API_KEY', undefined));
afterEach(() => vi.unstubAllEnvs());

const B = 'http://b.test';
/**
 * Two entries share the id 'm', so only the endpoint can tell them apart; 'plain' names no
 * variable and falls back to the default one.
 */
const modelProviders = {
  openai: [{ id: 'm', envKey: 'KM' }, { id: 'm', baseUrl: B }, { id: 'plain' }],
  'vertex-ai': [{ id: 'v', envKey: 'KV' }],
};
const auth = { apiKey: 'k' };

// In the first row the general key from the settings does not help, because the entry of 'm' names
// KM itself. The last row passes without KM, since the session already holds a key.
test.each([
  [{ model: { name: 'm' }, security: { auth } }, undefined, 'KM environment variable not found. '],
  [{ model: { name: 'plain' } }, undefined, 'OPENAI_API_KEY environment variable not found (or'],
  [{ model: { name: 'plain' }, security: { auth } }, undefined, undefined],
  [{ model: { name: 'plain' }, env: { OPENAI_API_KEY: 'k' } }, undefined, undefined],
  [{ model: { name: 'm' } }, { apiKey: 'k' }, undefined],
])('settings %o with a session holding %o: %s', (given, generationConfig, error) => {
  const settings: Settings = { modelProviders, ...given };
  // Without a generation config the session has no models, and the selection comes from the
  // settings.
  const models = generationConfig && new ModelsConfig({ generationConfig });
  const session = { getModelsConfig: () => models };
  const text = getApiKeyError('openai', settings, session);
  if (error) expect(text).toContain(error);
  else expect(text).toBeUndefined();
  expect(hasApiKeyForAuth('openai', settings, session).hasKey).toBe(!error);
});

test('an endpoint picks its entry, an unknown one the first', () => {
  const find = (baseUrl?: string) =>
    findModelConfig(modelProviders, undefined, 'openai', 'm', baseUrl);
  expect(find(B)?.baseUrl).toBe(B);
  expect(find('http://c.test')?.envKey).toBe('KM');
});

test('a Vertex model with its own key needs no project, any other does', () => {
  expect(isVertexAdcEligible({ modelProviders, model: { name: 'v' } })).toBe(false);
  expect(isVertexAdcEligible({ modelProviders, model: { name: 'w' } })).toBe(true);
  vi.stubEnv('GOOGLE_API_KEY', undefined);
  vi.stubEnv('GOOGLE_CLOUD_PROJECT', undefined);
  const merged = { model: { name: 'w' }, env: { GOOGLE_CLOUD_PROJECT: 'p' } };
  const models = new ModelsConfig({
    getModelSettings: () => merged,
  });
  const session = { getAuthType: () => 'vertex-ai' as const, getModelsConfig: () => models };
  expect(requireAuthType(session)).toBe('vertex-ai');
  // An empty variable still hides the 'p' from the settings, so no project is left and the missing
  // key becomes an error.
  vi.stubEnv('GOOGLE_CLOUD_PROJECT', '');
  expect(() => requireAuthType(session)).toThrow('GOOGLE_CLOUD_PROJECT');
  vi.stubEnv('GOOGLE_API_KEY', 'k');
  expect(requireAuthType(session)).toBe('vertex-ai');
});
