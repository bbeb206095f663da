/*
 * Runs the watcher on a real folder: writes to a neighbouring log stay unreported, while the
 * awaited entry and a rename of the folder itself are told.
 */
import { appendFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { watchEntries } from './entryWatcher.ts';

const home = useTestHome();

test('a busy folder is quiet until the awaited entry or the folder itself changes', async () => {
  const folder = join(home.project, 'data');
  home.write('data/build.log', '');
  const onChange = vi.fn();
  const onError = vi.fn();
  const watcher = watchEntries([join(folder, '.tarn')], { onChange, onError });
  for (let line = 0; line < 10; line++) appendFileSync(join(folder, 'build.log'), 'x');
  // Events arrive asynchronously, so silence proves something only after a pause.
  await sleep(100);
  expect(onChange).not.toHaveBeenCalled();
  home.write('data/.tarn/settings.json', {});
  await vi.waitFor(() => expect(onChange).toHaveBeenCalledWith({ isFolder: false }), 5_000);
  // Drops the earlier calls, so that only the rename can satisfy the next wait.
  onChange.mockClear();
  renameSync(folder, `${folder}.old`);
  await vi.waitFor(() => expect(onChange).toHaveBeenCalled(), 5_000);
  watcher.close();
  expect(onError).not.toHaveBeenCalled();
});
