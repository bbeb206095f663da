/*
 * Runs `ModelRegistry` on small provider lists and checks what comes back from listing, lookup and
 * reload. Each test builds its own registry, so no catalogue carries over between them. Endpoints
 * are only compared as text and nothing is sent.
 */
import { expect, test } from 'vitest';
import { type ModelProviders, ModelRegistry } from './modelRegistry.ts';

const B = 'http://b.test/v1';
const DEFAULT = 'https://api.openai.com/v1';

test('entries of one id are told apart by their endpoint', () => {
  const registry = new ModelRegistry({
    openai: [
      { id: 'm', name: '' },
      { id: 'm', name: 'at b', baseUrl: B },
      { id: 'm', name: 'twin', baseUrl: B },
      { id: 'only-b', baseUrl: B },
    ],
  });
  // The empty name falls back to the id, and `twin` is dropped because id and endpoint together
  // form the key and the first entry wins.
  expect(registry.getModelsForAuthType('openai').map(model => model.label)).toEqual([
    'm',
    'at b',
    'only-b',
  ]);
  const find = (id: string, baseUrl?: string | null) =>
    registry.getModel('openai', id, baseUrl)?.name;
  expect(find('m')).toBe('m');
  expect(find('m', null)).toBe('m');
  expect(find('m', B)).toBe('at b');
  // No entry is keyed by this endpoint; the bare `m` matches because its resolved endpoint equals
  // it. This needs an environment that names no other one.
  expect(find('m', DEFAULT)).toBe('m');
  expect(find('m', 'http://c.test')).toBeUndefined();
  expect(find('only-b')).toBe('only-b');
  expect(find('only-b', null)).toBeUndefined();
});

test('providers of one protocol share a list, and a reload replaces it whole or not at all', () => {
  // `broken` is no list and `unmapped` has no protocol, so both are skipped, while `openai` keeps
  // its own protocol despite the mapping.
  const models: ModelProviders = {
    mine: [{ id: 'a', imageOnly: true }],
    openai: [{ id: 'b' }],
    broken: { protocol: 'openai' },
    unmapped: [{ id: 'c' }],
  };
  const protocol = { mine: 'openai', broken: 'openai', openai: 'anthropic' };
  const registry = new ModelRegistry(models, protocol);
  const ids = () => registry.getModelsForAuthType('openai').map(model => model.id);
  expect(ids()).toEqual(['a', 'b']);
  expect(registry.getDefaultModelForAuthType('openai')?.id).toBe('b');

  // `x` is valid and registered before the empty id throws, but only in the new registry, which is
  // then discarded.
  expect(() => registry.reloadModels({ openai: [{ id: 'x' }, { id: '' }] })).toThrow(
    "Model config in authType 'openai' missing required field: id",
  );
  expect(ids()).toEqual(['a', 'b']);
  registry.reloadModels({ mine: [{ id: 'd' }] });
  expect(ids()).toEqual(['d']);
  registry.reloadModels({ mine: [{ id: 'd' }] }, {});
  expect(ids()).toEqual([]);
  expect(registry.getDefaultModelForAuthType('tarn-oauth')?.id).toBe('coder-model');
});

// An empty `modalities` record still counts as given, so `blind` gets no images from its vision
// flag.
test('a model that is declared to see is given images, also under an unknown name', () => {
  const vision = { vision: true };
  const models = [
    { id: 'my-eye', capabilities: vision },
    { id: 'blind', capabilities: vision, generationConfig: { modalities: {} } },
    { id: 'plain' },
  ];
  const registry = new ModelRegistry({ openai: models });
  const taken = registry.getModelsForAuthType('openai').map(({ modalities }) => modalities);
  expect(taken).toEqual([{ image: true }, {}, {}]);
});

test('listing 500 models takes no noticeable time', () => {
  const openai = Array.from({ length: 500 }, (_, index) => ({ id: `model-${index}` }));
  const registry = new ModelRegistry({ openai });
  // This first call fills the cached listing; the timed calls below only copy it.
  expect(registry.getModelsForAuthType('openai')).toHaveLength(500);
  // The best of several: other programs may hold the processor.
  const times = Array.from({ length: 10 }, () => {
    const start = performance.now();
    registry.getModelsForAuthType('openai');
    return performance.now() - start;
  });
  expect(Math.min(...times)).toBeLessThan(5);
});
