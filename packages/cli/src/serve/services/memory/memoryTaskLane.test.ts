/*
 * Runs the lane against a fake bridge and looks at it only from outside: through the tasks it
 * returns, the events it publishes and the errors it throws. Tasks start after the call that
 * queues them has returned, so the tests poll for progress instead of expecting it at once. The
 * last test skips the lane and checks the failure texts directly.
 */
import { expect, test, vi } from 'vitest';
import { workspaceMemoryFailureDiagnostics } from './memoryFailureText.ts';
import { WorkspaceRememberTaskLane } from './memoryTaskLane.ts';

function makeLane(remember: () => Promise<unknown>) {
  const publishWorkspaceEvent = vi.fn();
  const runWorkspaceMemoryDream = async () => ({ touchedTopics: [], dedupedEntries: 0 });
  const bridge = {
    runWorkspaceMemoryRemember: remember,
    runWorkspaceMemoryDream,
    publishWorkspaceEvent,
  };
  // The fake has just the methods that the lane calls here, hence the cast.
  const lane = new WorkspaceRememberTaskLane({ workspaceCwd: '/w', bridge: bridge as never });
  const ask = (originatorClientId?: string) =>
    lane.enqueueRemember({
      originatorClientId,
      content: 'x',
      contextMode: 'workspace',
      assertOpen: () => {},
    });
  return { lane, ask, publishWorkspaceEvent };
}

test('a task belongs to the client that has asked for it, and is told when it has changed something', async () => {
  const { lane, ask, publishWorkspaceEvent } = makeLane(async () => ({
    filesTouched: ['/m'],
    touchedScopes: ['user'],
  }));
  const { taskId } = ask('desk');
  expect([lane.get(taskId, undefined), lane.get(taskId, 'phone')]).toEqual([undefined, undefined]);
  await expect.poll(() => lane.get(taskId, 'desk')?.status).toBe('completed');
  expect(publishWorkspaceEvent).toHaveBeenCalledWith(
    expect.objectContaining({
      originatorClientId: 'desk',
      data: { scope: 'managed', source: 'remember', taskId, touchedScopes: ['user'] },
    }),
  );
});

test('the queue has an end, and a removed workspace runs nothing more of it', async () => {
  // A promise that never settles keeps the first task running, so no place becomes free while the
  // queue is filled.
  const remember = vi.fn(() => new Promise(() => {}));
  const { lane, ask } = makeLane(remember);
  const tasks = Array.from({ length: 16 }, () => ask());
  expect(() => ask()).toThrow('remember queue is full');
  // Here the total of 16 refuses the dream, not the smaller limit for other kinds, as no such task
  // is pending.
  expect(() => lane.enqueueDream({ assertOpen: () => {} })).toThrow('task queue is full');
  await expect.poll(() => remember.mock.calls.length).toBe(1);
  lane.dispose();
  // The first task was running and the other 15 were queued, yet all of them end with the same
  // code.
  expect(tasks.map(({ taskId }) => lane.get(taskId, undefined)?.error?.code)).toEqual(
    Array.from({ length: 16 }, () => 'workspace_removed'),
  );
  expect(() => ask()).toThrow('being removed');
});

test('what is told of a failure holds no key, not even a hidden one, and no half sign', () => {
  // The first has invisible characters within the key, the second has one in place of the blank
  // before it.
  for (const hidden of ['Bearer abc\u200bdefgh\u0000ijkl', 'Bearer\u200babcdefghijkl']) {
    const failure = Object.assign(new Error('outer'), { data: { details: `Sent ${hidden}` } });
    expect(workspaceMemoryFailureDiagnostics(failure).details).toBe('Sent Bearer [redacted]');
  }
  // The text has 1 + 3000 code units. It is cut after 1985, right behind a whole sign, and the 15
  // of the suffix make it 2000.
  const long = workspaceMemoryFailureDiagnostics(`x${'👍'.repeat(1500)}`).details ?? '';
  expect(long.length).toBeLessThanOrEqual(2000);
  expect(long.endsWith('👍... [truncated]')).toBe(true);
});
