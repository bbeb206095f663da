import { expect, test } from 'vitest';
import { finishShutdowns, shutDownSession } from './sessionShutdown.ts';

test('what a session could not end keeps only that session closed, and is tried again', async () => {
  const makeConfig = (id: string, failures: number) => ({
    getSessionId: () => id,
    async shutdown() {
      if (failures-- > 0) throw new Error(`The disk is full for ${id}`);
    },
  });
  await shutDownSession(makeConfig('a', 2));
  await shutDownSession(makeConfig('b', 3));
  await expect(finishShutdowns('a')).rejects.toThrow('full for a');
  await expect(finishShutdowns('b')).rejects.toThrow('full for b');
  await finishShutdowns('a');
  await finishShutdowns('b');
});
