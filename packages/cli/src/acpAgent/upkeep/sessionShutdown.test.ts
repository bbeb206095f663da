import { expect, test } from 'vitest';
import { finishShutdowns, shutDownSession } from './sessionShutdown.ts';

test('what a session could not end keeps only that session closed, and is tried again', async () => {
  const makeConfig = (id: string, failures: number) => ({
    getSessionId: () => id,
    getSessionRuntimeBaseDir: () => '/home',
    async shutdown() {
      if (failures-- > 0) throw new Error(`The disk is full for ${id}`);
    },
  });
  await shutDownSession(makeConfig('a', 2));
  await shutDownSession(makeConfig('b', 3));
  const wanted = (id: string) => makeConfig(id, 0);
  await expect(finishShutdowns(wanted('a'))).rejects.toThrow('full for a');
  // The same id elsewhere is another session.
  await finishShutdowns({ ...wanted('b'), getSessionRuntimeBaseDir: () => '/elsewhere' });
  await expect(finishShutdowns(wanted('b'))).rejects.toThrow('full for b');
  await finishShutdowns(wanted('a'));
  await finishShutdowns(wanted('b'));
});
