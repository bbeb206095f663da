/*
 * Follows one consolidation from two simultaneous requests to its cancellation, with the due check
 * and the work itself mocked. The list of a subscriber shows which states were told, and drain
 * shows whether work is still left.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import * as consolidation from './background/consolidation.ts';
import { MemoryManager } from './memoryManager.ts';

const home = useTestHome();

test('a consolidation that the user has cancelled stays cancelled, whatever it says at its end', async () => {
  vi.spyOn(consolidation, 'isDreamDue').mockResolvedValue(true);
  // This promise settles only through the abort signal, so the task keeps running until it is
  // cancelled.
  vi.spyOn(consolidation, 'runManagedAutoMemoryDream').mockImplementation(
    (_root, _now, _config, signal) =>
      new Promise((_resolve, reject) => {
        signal.addEventListener('abort', () => reject(new Error('It was aborted.')));
      }),
  );
  const config = new Config({ targetDir: home.project });
  const manager = new MemoryManager(config);
  const told: string[] = [];
  manager.tasks.subscribe(({ status }) => told.push(status), { taskType: 'dream' });
  manager.tasks.subscribe(() => told.push('wrong'), { taskType: 'extract' });
  expect(await manager.tasks.drain()).toBe(true);

  const request = { config, projectRoot: home.project, sessionId: 's' };
  // The second call finds the abort handle that the first stored before its first wait, and
  // creates no task.
  await Promise.all([manager.scheduleDream(request), manager.scheduleDream(request)]);
  const tasks = () => manager.tasks.listTasksByType('dream', home.project);
  expect(tasks()).toHaveLength(1);
  expect(await manager.tasks.drain({ timeoutMs: 20 })).toBe(false);
  const id = tasks()[0]?.id ?? '';
  expect([manager.cancelTask('other'), manager.cancelTask(id), manager.cancelTask(id)]).toEqual([
    false,
    true,
    false,
  ]);
  expect(await manager.tasks.drain()).toBe(true);
  // cancelTask sets the status before it aborts, so the rejection comes later and must not turn
  // cancelled into failed.
  expect(tasks()[0]).toMatchObject({ status: 'cancelled', progressText: 'Cancelled by user.' });
  expect(told).toEqual(['running', 'cancelled']);
});
