import { expect, test } from 'vitest';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';
import { admitPrompt } from '../sessions/promptAdmission.ts';
import { createWorkspaceGenerationGuard } from './generationGuard.ts';
import { removeWorkspace } from './runtimeLifecycle.ts';
import { WORKSPACE_FOLLOWERS, type WorkspaceFollower } from './workspaceFollowers.ts';
import { WorkspaceRegistry } from './workspaceRegistry.ts';
import type { WorkspaceRuntime } from './workspaceRuntime.ts';

/**
 * The session given here never changes, so its work never ends and an unforced removal runs into
 * its limit.
 */
function createDaemon(session: object) {
  const registry = new WorkspaceRegistry();
  const ended: unknown[] = [];
  const errors: string[] = [];
  const runtime = {
    workspaceId: 'w',
    workspaceCwd: '/w',
    primary: false,
    provenance: 'registered',
    registrationIds: [],
    generationGuard: createWorkspaceGenerationGuard(),
    bridge: {
      sessionCount: 1,
      listWorkspaceSessions: () => [session],
      shutdown: async (options: object) => void ended.push(options),
    },
  } as unknown as WorkspaceRuntime;
  const entry = registry.add(runtime, '1');
  const daemon = {
    registry,
    options: {},
    lifecycle: { isSealed: false },
    log: { info() {}, error: (message: string) => void errors.push(message) },
  } as unknown as ServeDaemon;
  return { daemon, registry, runtime, entry, ended, errors };
}

// In the first row the session has both a prompt and active work, yet it counts once, as a prompt.
// Only work without a prompt is background work.
test.each([
  [
    { hasActivePrompt: true, activeWorkState: 'active' },
    { prompts: 1, backgroundWork: 0 },
  ],
  [
    { hasActivePrompt: false, activeWorkState: 'active' },
    { prompts: 0, backgroundWork: 1 },
  ],
])('a workspace with a session %j stays, and works on as before', async (session, activity) => {
  const { daemon, registry, runtime, entry, ended, errors } = createDaemon(session);
  const steps: string[] = [];
  const follower: WorkspaceFollower = {
    name: 'a failing one',
    beginDrain() {
      throw new Error('no');
    },
    cancelDrain: () => void steps.push('cancelled'),
  };
  // The row is added last, so by the time its error is logged the prompts have been closed.
  (WORKSPACE_FOLLOWERS as WorkspaceFollower[]).push(follower);
  // Not awaited yet, because the state during the drain is looked at first. The first look finds
  // work, the next comes after a pause of 100 ms, past the limit of 50 ms.
  const removal = removeWorkspace(daemon, entry, { drainLimitMs: 50 });
  await expect.poll(() => errors.length).toBe(1);
  const send = async () => 'sent';
  await expect(admitPrompt(runtime, 's', send)).rejects.toThrow('is being removed');
  await expect(removal).rejects.toMatchObject({
    status: 409,
    code: 'workspace_busy',
    fields: { activity: { ...activity, pendingSessionStarts: 0 } },
  });
  (WORKSPACE_FOLLOWERS as WorkspaceFollower[]).pop();
  // `cancelDrain` is called even for the follower whose `beginDrain` threw.
  expect(steps).toEqual(['cancelled']);
  // The guard is still open and no shutdown was recorded: a drain that is called off ends nothing.
  expect([entry.state, runtime.generationGuard.isOpen, ended]).toEqual(['active', true, []]);
  expect(await admitPrompt(runtime, 's', send)).toBe('sent');

  // The session is as busy as before, but `force` skips the wait.
  await removeWorkspace(daemon, entry, { force: true });
  expect(ended).toMatchObject([{ closeReason: 'workspace_removed' }]);
  expect([registry.listEntries(), runtime.generationGuard.isOpen]).toEqual([[], false]);
});

test('to look whether a service is there does not start it', () => {
  // Services belong to the object they are asked for, so any object will do as a host.
  const host = {};
  const service = hostedService('one', () => 'made');
  expect(service.peek(host)).toBeUndefined();
  expect([service(host), service.peek(host)]).toEqual(['made', 'made']);
});
