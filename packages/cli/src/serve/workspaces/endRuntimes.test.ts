/*
 * Checks that neither the forced nor the orderly end stops at a runtime that throws. Both run over
 * the same two fakes, the first of which fails each time, and the recorded calls and errors show
 * that the second still gets its turn.
 */
import { expect, test } from 'vitest';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { endRuntimes, killRuntimes } from './endRuntimes.ts';
import { createWorkspaceGenerationGuard } from './generationGuard.ts';

test('a workspace that can not be ended saves no other one', async () => {
  const ended: string[] = [];
  const makeRuntime = (workspaceCwd: string, fails: boolean) => {
    const end = (how: string) => {
      ended.push(`${workspaceCwd} ${how}`);
      if (fails) throw new Error('no such process');
    };
    // The same failure comes in two shapes: `killAllSync` throws at once, while the async
    // `shutdown` turns it into a rejected promise.
    const bridge = { killAllSync: () => end('killed'), shutdown: async () => end('closed') };
    return { workspaceCwd, generationGuard: createWorkspaceGenerationGuard(), bridge };
  };
  const runtimes = [makeRuntime('/a', true), makeRuntime('/b', false)];
  const errors: string[] = [];
  const daemon = {
    registry: { listManaged: () => runtimes },
    log: { error: (message: string) => errors.push(message) },
  } as unknown as ServeDaemon;
  killRuntimes(daemon);
  await endRuntimes(daemon);
  expect(ended).toEqual(['/a killed', '/b killed', '/a closed', '/b closed']);
  expect(errors).toEqual(['force-kill error', '/a did not end: no such process']);
  expect(runtimes.map(({ generationGuard }) => generationGuard.isOpen)).toEqual([false, false]);
});
