/*
 * Takes one Config through two sessions and back to the first, with real transcripts in a test
 * home. Along the way it checks which services are replaced, which are kept and which state is
 * dropped at each change. A stubbed workflow registry logs the session it was made for when it is
 * stopped, which shows the order of the endings. At the end both transcripts are read from disk to
 * prove that no message landed in the wrong one.
 */
import { randomUUID } from 'node:crypto';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { MemoryManager } from '../memory/memoryManager.ts';
import { PermissionManager } from '../permissions/permissionManager.ts';
import { SessionService } from '../sessions/store/sessionService.ts';
import { WorkflowRunRegistry } from '../workflows/runRegistry.ts';
import { changeSession } from './changeSession.ts';
import { Config } from './config.ts';
import { deriveConfig } from './derivedConfig.ts';
import { DEFAULT_FACTORIES } from './parameters.ts';

const files = useTestHome();

test('a window goes on with another session and comes back, and each transcript holds its own', async () => {
  const first = randomUUID();
  const second = randomUUID();
  const ended: string[] = [];
  const { sessionService, chatRecordingService, createFileHistoryService } = DEFAULT_FACTORIES;
  const config = new Config({ sessionId: first, targetDir: files.project });
  config.factories = {
    sessionService,
    chatRecordingService,
    createFileHistoryService,
    memoryManager: it => new MemoryManager(it),
    permissionManager: it => new PermissionManager(it),
    workflowRunRegistry: it => {
      // Read when the registry is made, not when it is stopped. A registry carried over into the
      // next session would therefore give itself away by logging the old id.
      const owner = it.getSessionId();
      return Object.assign(new WorkflowRunRegistry(), {
        abortAll: async () => void ended.push(owner),
      });
    },
  };
  await config.initialize();
  await config.startService('workflowRunRegistry');
  const { memoryManager } = config;
  const histories = new Set([config.getFileHistoryService()]);
  config.setApprovalMode('plan');
  config.getPermissionManager()?.addSessionRule('Bash(make *)', 'allow');
  config.getChatRecordingService()?.recordUserMessage('one');

  // The refusal comes before any step has run, so the real change below starts from an untouched
  // session.
  await expect(changeSession(deriveConfig(config), second, 'new')).rejects.toThrow('Derived');
  await changeSession(config, second, 'new');
  // The change has cleared the registry, so it is started again, and its factory now sees the
  // second id.
  await config.startService('workflowRunRegistry');
  expect(ended).toEqual([first]);
  expect(config.getMemoryManager()).toBe(memoryManager);
  expect(config.getPrePlanMode()).toBe('default');
  expect(config.getPermissionManager()?.listRules()).toEqual([]);
  // A set grows only for an object it does not hold yet, so size 2 means that the file history was
  // made anew.
  expect(histories.add(config.getFileHistoryService()).size).toBe(2);
  config.getChatRecordingService()?.recordUserMessage('two');

  await changeSession(config, first, 'resumed');
  await config.startService('workflowRunRegistry');
  // Just `one` is there: `two` went to the other transcript, and `three` is not recorded yet.
  expect(config.getResumedSessionData()?.conversation.messages).toHaveLength(1);
  config.getChatRecordingService()?.recordUserMessage('three');
  await config.shutdown({ strictResourceCleanup: true });
  // The first id appears twice because its session was stopped twice, once by the change and once
  // by the shutdown, each time with a registry of its own.
  expect(ended).toEqual([first, second, first]);

  const store = new SessionService(files.project);
  const read = async (id: string) =>
    (await store.loadSession(id))?.conversation.messages.map(it => it.message?.parts?.[0]?.text);
  expect([await read(first), await read(second)]).toEqual([['one', 'three'], ['two']]);
});
