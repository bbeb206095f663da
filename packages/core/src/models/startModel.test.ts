/*
 * Checks which provider, model, endpoint and key resolveCliGenerationConfig settles on for given
 * arguments, settings and environment. A table runs from a single key to nothing at all, and
 * compares the four results as one line of text. The later tests take up the conflicts: a named
 * model against a selected provider, a provider of unknown protocol, and a saved endpoint that the
 * list no longer has.
 */
import { expect, test } from 'vitest';
import { resolveCliGenerationConfig } from './generationConfig.ts';

const anthropic = { ANTHROPIC_API_KEY: 'ka' };
const openai = { OPENAI_API_KEY: 'ko' };
/**
 * This entry names its own key variable, so KL counts for it and OPENAI_API_KEY doesn't. The one
 * below names none and falls back to the usual variable of its provider.
 */
const local = { openai: [{ id: 'local', baseUrl: 'http://a.test', envKey: 'KL' }] };
const claude = { anthropic: [{ id: 'mine' }] };

test.each([
  ['one key', anthropic, {}, {}, 'anthropic claude-sonnet-5-6 https://api.anthropic.com ka'],
  ['another key', openai, {}, {}, 'openai gpt-5.4 https://api.openai.com/v1 ko'],
  [
    'two keys and a name',
    { ...openai, ...anthropic },
    { model: 'claude-opus-5-6' },
    {},
    'anthropic claude-opus-5-6 https://api.anthropic.com ka',
  ],
  // Whose models another server has is anybody's guess.
  [
    'a key for a server of one’s own',
    { ...openai, OPENAI_BASE_URL: 'http://b.test' },
    {},
    {},
    'openai  http://b.test ko',
  ],
  ['a provider in the settings', { KL: 'kl' }, {}, local, 'openai local http://a.test kl'],
  // Nobody who set up a server at home wants to be sent elsewhere when its key is missing.
  ['a provider without its key', anthropic, {}, local, 'openai local http://a.test '],
  [
    'two providers, one with its key',
    anthropic,
    {},
    { ...local, ...claude },
    'anthropic mine https://api.anthropic.com ka',
  ],
  [
    'the name of a listed model',
    anthropic,
    { model: 'local' },
    { ...local, ...claude },
    'openai local http://a.test ',
  ],
  ['nothing', {}, {}, {}, '   '],
])('%s is enough to begin', (_what, env, argv, modelProviders, expected) => {
  const start = resolveCliGenerationConfig({ argv, settings: { modelProviders }, env });
  const { model, baseUrl, apiKey } = start.generationConfig;
  // Joining turns a missing value into empty text. Two spaces after "openai" thus mean that no
  // model was chosen, and three spaces alone mean that all four are missing.
  expect([start.authType, model, baseUrl, apiKey].join(' ')).toBe(expected);
});

test('a model named for one run brings its provider, whatever the settings select', () => {
  const settings = {
    modelProviders: { ...local, ...claude },
    security: { auth: { selectedType: 'anthropic' } },
    model: { name: 'mine', baseUrl: 'http://c.test' },
  };
  const start = (model: string, authType?: string) => {
    const given = { argv: { model, authType }, settings, env: { KL: 'kl', ...anthropic } };
    const { authType: type, generationConfig } = resolveCliGenerationConfig(given);
    return [type, generationConfig.baseUrl, generationConfig.apiKey];
  };
  expect(start('local')).toEqual(['openai', 'http://a.test', 'kl']);
  // No list has this name, so the selected provider stays, and with it the endpoint saved in the
  // settings.
  expect(start('listed-nowhere')).toEqual(['anthropic', 'http://c.test', 'ka']);
  // A provider given as an argument wins even over the list that has the model.
  expect(start('local', 'anthropic')).toEqual(['anthropic', 'http://c.test', 'ka']);
});

test('a provider whose protocol nobody has named is not passed over in silence', () => {
  const settings = { modelProviders: { corp: [{ id: 'c' }] } };
  const start = resolveCliGenerationConfig({ argv: {}, settings, env: {} });
  expect(start.authType).toBeUndefined();
  expect(start.warnings).toEqual([expect.stringContaining('Set providerProtocol.corp')]);
});

test('a chosen model is found at the endpoint that the list has for it now', () => {
  const settings = {
    modelProviders: local,
    security: { auth: { selectedType: 'openai' } },
    model: { name: 'local', baseUrl: 'http://before.test' },
  };
  // Both keys are set, so the result also shows that the entry's own variable goes before the
  // usual one.
  const start = resolveCliGenerationConfig({ argv: {}, settings, env: { KL: 'kl', ...openai } });
  expect(start.generationConfig).toMatchObject({ baseUrl: 'http://a.test', apiKey: 'kl' });
});
