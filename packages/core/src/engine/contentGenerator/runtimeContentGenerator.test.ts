/*
 * Checks which key, and which name of a key variable, a catalogue model ends up with when it is
 * laid over a copy of the parent's configuration. The registry varies two things: whether the
 * model shares the parent's address, and whether it names its own variable. A passed environment
 * replaces the real one, so the results do not depend on the machine.
 */
import { expect, test } from 'vitest';
import { ModelRegistry } from '../../models/modelRegistry.ts';
import type { ContentGeneratorConfig } from './contentGeneratorConfig.ts';
import { applyResolvedModelConfig, resolveCredentialField } from './runtimeContentGenerator.ts';

const A = 'http://a.test/v1';
const registry = new ModelRegistry({
  openai: [
    { id: 'beside', baseUrl: A, envKey: 'KB' },
    { id: 'elsewhere', baseUrl: 'http://c.test/v1', envKey: 'KC' },
    { id: 'elsewhere-unnamed', baseUrl: 'http://c.test/v1' },
    { id: 'beside-unnamed', baseUrl: A },
  ],
  anthropic: [{ id: 'claude', baseUrl: A }],
});
const parent: ContentGeneratorConfig = {
  authType: 'openai',
  model: 'm',
  baseUrl: A,
  apiKey: 'parent-key',
  apiKeyEnvKey: 'KA',
  thinkingMandatory: true,
};

// An empty KB still counts as set and hides the parent's key. A model that names KC ignores
// OPENAI_API_KEY. The anthropic model shares the address but not the auth type, so it inherits
// nothing.
test.each([
  ['openai', 'beside', {}, 'parent-key', 'KB'],
  ['openai', 'beside', { KB: '' }, '', 'KB'],
  ['openai', 'elsewhere', {}, undefined, 'KC'],
  ['openai', 'elsewhere', { OPENAI_API_KEY: 'default' }, undefined, 'KC'],
  ['openai', 'elsewhere-unnamed', { OPENAI_API_KEY: 'default' }, 'default', undefined],
  ['openai', 'beside-unnamed', {}, 'parent-key', 'KA'],
  ['anthropic', 'claude', {}, undefined, undefined],
] as const)('%s model %s with %o gets the key %o', (authType, id, env, apiKey, apiKeyEnvKey) => {
  const target = { ...parent };
  const model = registry.getModel(authType, id)!;
  applyResolvedModelConfig(target, model, parent, { authType }, {}, env);
  expect(target).toMatchObject({ model: id, authType, baseUrl: model.baseUrl });
  expect([target.apiKey, target.apiKeyEnvKey]).toEqual([apiKey, apiKeyEnvKey]);
  // The parent's true was copied into the target and has to be cleared, because the model does not
  // set it.
  expect(target.thinkingMandatory).toBeUndefined();
});

test('empty credentials are passed over', () => {
  const env = { ANTHROPIC_API_KEY: 'from-env' };
  expect(resolveCredentialField('', '', 'anthropic', 'apiKey', env)).toBe('from-env');
  expect(resolveCredentialField('', 'inherited', 'anthropic', 'apiKey', env)).toBe('inherited');
  expect(resolveCredentialField('', '', 'tarn-oauth', 'apiKey', env)).toBeUndefined();
});
