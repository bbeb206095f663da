import type { ChatRecordingService } from '@tarn-code/core/sessions/recording/chatRecordingService';
import { expect, test } from 'vitest';
import { finishShutdowns, shutDownSession } from './sessionShutdown.ts';

test('what a session could not end keeps only that session closed, and is tried again', async () => {
  const makeConfig = (id: string, failures: number, state?: 'closed') => ({
    getSessionId: () => id,
    getSessionRuntimeBaseDir: () => '/home',
    getChatRecordingService: () => state && ({ state } as ChatRecordingService),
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
  // Nothing of it holds the session any more, whatever was lost.
  await shutDownSession(makeConfig('c', 9, 'closed'));
  await finishShutdowns(wanted('c'));
});
