/*
 * Pins down how a generator configuration is completed, with a source noted for each field, and
 * which settings are refused with which hints. The cases call the resolver directly, with or
 * without an owner that supplies a proxy. The last test covers errors from loading a provider,
 * which are either reworded or handed back.
 */
import { expect, test } from 'vitest';
import type { AuthType } from '../../models/authType.ts';
import type { FieldSources } from '../../models/generationConfig.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import {
  type ContentGeneratorConfig,
  resolveContentGeneratorConfigWithSources,
} from './contentGeneratorConfig.ts';
import { wrapProviderLoadError } from './contentGeneratorFactory.ts';

test('the configuration is completed, and the given records stay as they are', () => {
  const seed: FieldSources = { model: { kind: 'cli', detail: '--model' } };
  const given = { model: 'm', apiKey: 'k', timeout: undefined };
  const owner = { getProxy: () => 'http://proxy.test' };
  const { config, sources } = resolveContentGeneratorConfigWithSources(
    owner,
    'openai',
    given,
    seed,
  );
  expect(config).toEqual({ ...given, authType: 'openai', proxy: 'http://proxy.test' });
  expect(sources).toEqual({
    model: { kind: 'cli', detail: '--model' },
    authType: { kind: 'computed', detail: 'provided by caller' },
    proxy: { kind: 'computed', detail: 'Config.getProxy()' },
    apiKey: { kind: 'unknown' },
    timeout: { kind: 'unknown' },
  });
  // The seed must not gain the sources that were added to the result, as a caller may use the same
  // record again, which happens just below.
  expect(Object.keys(seed)).toEqual(['model']);

  const direct = resolveContentGeneratorConfigWithSources(undefined, 'openai', given, seed);
  // Without an owner the key is still there, holding undefined; toEqual would not tell that from a
  // missing key, hence the explicit check.
  expect('proxy' in direct.config && direct.config.proxy === undefined).toBe(true);
  expect(direct.sources).not.toHaveProperty('proxy');
});

/**
 * Provider, given settings, strict flag, and the texts that the error must contain; an empty list
 * means that resolving succeeds.
 */
type Case = [AuthType, Partial<ContentGeneratorConfig>, boolean, string[]];
const CASES: Case[] = [
  ['openai', { model: 'm' }, false, ["'m'", '(default)', 'OPENAI_API_KEY']],
  ['anthropic', {}, false, ['No model is configured', '\n', '(unknown)', 'ANTHROPIC_API_KEY']],
  ['openai', { model: 'm', apiKeyEnvKey: 'KC' }, true, ["envKey: 'KC'", 'openai[].envKey']],
  ['vertex-ai', { model: 'm', apiKeyEnvKey: 'KC' }, true, ['KC', 'default credentials']],
  // As pages of providers show a key that was made earlier.
  ['openai', { model: 'm', apiKey: 'sk-1…9' }, false, ['Copy the whole key again']],
  ['openai', { model: 'm', apiKey: 'sk-1\r\n' }, false, []],
  ['openai', { model: 'm', apiKey: 'k', baseUrl: 'localhost:1/v1' }, false, ["'localhost:1/v1'"]],
  ['vertex-ai', { model: 'm' }, false, []],
  ['tarn-oauth', { model: 'm' }, false, []],
];
test.each(CASES)('%s with %o, strict %s, is told %o', (authType, given, strict, texts) => {
  const resolve = () =>
    resolveContentGeneratorConfigWithSources(undefined, authType, given, undefined, {
      strictModelProvider: strict,
    });
  if (texts.length === 0) expect(resolve).not.toThrow();
  // A string given to toThrow is looked for within the message, so each fragment is checked by
  // resolving once more.
  for (const text of texts) expect(resolve).toThrow(text);
});

test('a module that vanished under the running program asks for a restart', () => {
  const missing = Object.assign(new Error("Cannot find module '/app/chunk-1.js'"), {
    code: 'ERR_MODULE_NOT_FOUND',
  });
  // The missing module lies two causes down, so looking at the outer error or its direct cause
  // alone would not find it.
  const deep = new Error('c', { cause: new Error('b', { cause: missing }) });
  const wrapped = wrapProviderLoadError(deep, 'openai');
  expect(getErrorMessage(wrapped)).toMatch(/restart Tarn Code to use the 'openai' provider\.$/);
  const network = Object.assign(new Error('reset'), { code: 'ECONNRESET' });
  // An error with another code comes back as the same object, not as a copy or a wrapper.
  expect(wrapProviderLoadError(network, 'openai')).toBe(network);
});
