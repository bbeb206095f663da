/*
 * Checks the way back when another saved session can't be opened: the old one is opened again, its
 * figures are put back, and the caller still gets the error. The telemetry service is the real
 * one, while the config is a stub.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import type { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { uiTelemetryService } from '../../telemetry/usage/uiTelemetry.ts';
import type { Conversation } from './conversation.ts';
import { goOnWithSession } from './switchSession.ts';

// A start of a session needs all of its services.
vi.mock('./startSession.ts', () => ({ takeUpSession: async () => {} }));

const home = useTestHome();

test('a session that could not be left for another one keeps its figures', async () => {
  const storage = new Storage(home.project);
  // Fails once only. The second call, which goes back to 'old', returns undefined, so the way back
  // can finish.
  const changeSession = vi.fn().mockRejectedValueOnce(new Error('damaged'));
  const config = {
    changeSession,
    getSessionId: () => 'old',
    getStorage: () => storage,
    refreshHierarchicalMemory: async () => {},
    getHookSystem: () => undefined,
    getLlmClient: () => undefined,
    getSessionService: () => ({
      loadSession: async () => ({}),
      acquireSessionWriterLease: async () => undefined,
      // With no transcript of 'old', the way back opens it as 'new' and not as 'resumed'.
      sessionExists: async () => false,
    }),
  } as unknown as Config;
  // Counted before the change. The way back resets the service, so the snapshot has to restore
  // this one call.
  uiTelemetryService.recordSkillInvocation('review', true, 'old');
  const before = uiTelemetryService.getSessionStartTime();
  const conversation = { inbox: { leaveSession: () => {} } } as Conversation;
  const host = { showRecordingFailure: () => {}, showWarning: () => {} };
  await expect(goOnWithSession(config, conversation, 'new', host)).rejects.toThrow('damaged');
  expect(changeSession.mock.calls).toEqual([
    ['new', 'resumed'],
    ['old', 'new'],
  ]);
  expect(uiTelemetryService.getSessionMetrics('old')?.skills?.totalCalls).toBe(1);
  expect(uiTelemetryService.getSessionStartTime()).toBe(before);
});
