/*
 * Counts how often LazyContentGenerator calls its loader when preloads, resets and requests come
 * in different orders, and checks what callers get when the loader fails. The loader raises a
 * local counter, which shows whether a promise was reused or dropped.
 */
import { expect, test } from 'vitest';
import type { ContentGenerator } from './contentGenerator.ts';
import { LazyContentGenerator } from './lazyContentGenerator.ts';

const generator: ContentGenerator = {
  generateContent: async (_request, promptId) => ({ responseId: promptId }),
  generateContentStream: async () => (async function* () {})(),
  embedContent: async () => ({ embeddings: [] }),
};
const request = { model: 'm', contents: 'hello' };

// After preload and reset, the use loads again, which makes 2. Once a use has come, a reset does
// nothing and the count stays 1.
test.each([
  [['preload', 'use'], 1],
  [['preload', 'reset', 'use'], 2],
  [['use', 'reset', 'use'], 1],
  [['preload', 'use', 'preload', 'reset', 'use'], 1],
  [['reset', 'use'], 1],
])('%o loads %i times', async (steps, loads) => {
  let loaded = 0;
  const lazy = new LazyContentGenerator(async () => {
    loaded++;
    return generator;
  });
  for (const step of steps) {
    if (step === 'preload') await lazy.preload();
    else if (step === 'reset') lazy.resetPreload();
    else expect((await lazy.generateContent(request, 'p')).responseId).toBe('p');
  }
  expect(loaded).toBe(loads);
});

test('questions asked together share one creation, and its failure', async () => {
  let loaded = 0;
  const lazy = new LazyContentGenerator(async () => {
    loaded++;
    throw new Error('no library');
  });
  const questions = [lazy.generateContent(request, 'a'), lazy.generateContentStream(request, 'b')];
  const answers = await Promise.allSettled(questions);
  expect(answers.map(answer => answer.status)).toEqual(['rejected', 'rejected']);
  // The rejected promise is kept, so a later request fails with the same error without another
  // load.
  await expect(lazy.embedContent({ model: 'm', contents: [] })).rejects.toThrow('no library');
  expect(loaded).toBe(1);
});
