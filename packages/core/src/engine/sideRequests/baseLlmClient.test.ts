/*
 * Checks how the client finds a model among several auth types, which key it uses for that model,
 * and when it refuses embeddings. The configuration is real and only the generator behind the
 * embeddings is a stub. The session itself runs on `openai`, which decides the lookups that name
 * no auth type.
 */
import { expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { ModelsConfig } from '../../models/modelsConfig.ts';
import type { ContentGenerator } from '../contentGenerator/contentGenerator.ts';
import { BaseLlmClient } from './baseLlmClient.ts';

function createClient(vectors: number[][] = []) {
  const entry = (id: string) => ({ id, baseUrl: 'http://127.0.0.1:9', envKey: 'KEY' });
  const modelsConfig = new ModelsConfig({
    modelProvidersConfig: {
      vururi: [entry('far')],
      openai: [entry('both')],
      anthropic: [entry('both')],
    },
  });
  const config = new Config({ modelsConfig });
  const generator: Partial<ContentGenerator> = {
    embedContent: async () => ({ embeddings: vectors.map(values => ({ values })) }),
  };
  config.contentGenerator = generator as ContentGenerator;
  config.contentGeneratorConfig = { authType: 'openai', model: 'main' };
  return new BaseLlmClient(config);
}

test('a model is looked up under the own auth type first, then under the others', async () => {
  const client = createClient();
  const find = (modelId: string, authType?: 'anthropic' | 'openai') =>
    client.resolveModelAcrossAuthTypes({ modelId, authType })?.authType;
  // `both` exists twice, and the session's own type wins unless another is named. `far` is found
  // under a foreign type only while none is named: a named type is not widened to others.
  expect([find('both'), find('both', 'anthropic'), find('far'), find('far', 'anthropic')]).toEqual([
    'openai',
    'anthropic',
    'vururi',
    undefined,
  ]);
  expect((await client.resolveForModel('unknown')).model).toBe('unknown');
  await expect(client.resolveForModel('unknown', { failClosed: true })).rejects.toThrow('unknown');
});

test('another model is asked with the key that counts now', async () => {
  const client = createClient();
  const keys = [];
  // Both rounds use the same client, so a key remembered from the first would give `old` twice.
  for (const key of ['old', 'new']) {
    vi.stubEnv('KEY', key);
    keys.push((await client.resolveForModel('both')).contentGeneratorConfig.apiKey);
  }
  vi.unstubAllEnvs();
  expect(keys).toEqual(['old', 'new']);
});

// Two texts are always sent, so one vector is too few, and an empty vector is reported with its
// index and text. No vectors at all have a message of their own instead of the count.
test.each([
  [[[1], [2]], undefined],
  [[[1]], 'Expected 2, got 1.'],
  [[[1], []], 'at index 1: "b"'],
  [[], 'No embeddings found'],
])('embeddings %j', async (vectors, failure) => {
  const embedding = createClient(vectors).generateEmbedding(['a', 'b']);
  if (failure) await expect(embedding).rejects.toThrow(failure);
  else expect(await embedding).toEqual(vectors);
});
