import { existsSync, watch } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { worksForChat } from '@tarn-code/core/sessions/worksForChat';

/**
 * Fires what the user has scheduled for the project, also when another session makes the first such
 * schedule. Called again when the window goes on with another session, whose scheduler is a new one.
 */
export async function followSchedules(config: Config): Promise<void> {
  // The answers would go to a chat.
  if (!config.isCronEnabled() || worksForChat(config)) return;
  const path = config.getStorage().getScheduledTasksPath();
  // Most projects have none, and then nothing is loaded for them.
  if (!existsSync(path)) await watchForFirst(config, path);
  if (!existsSync(path)) return;
  const { followProjectTasks } = await import('@tarn-code/core/scheduling/sessionSchedules');
  await followProjectTasks(config);
}

async function watchForFirst(config: Config, path: string): Promise<void> {
  if (watchedFiles.get(config) === path) return;
  watchedFiles.set(config, path);
  try {
    await mkdir(dirname(path), { recursive: true });
    const watcher = watch(dirname(path), { persistent: false }, (_event, name) => {
      if ((name !== null && name !== basename(path)) || !existsSync(path)) return;
      watchedFiles.delete(config);
      watcher.close();
      followSchedules(config).catch(warn);
    });
    watcher.on('error', warn);
    config.addOwnedResource({ name: 'first schedule', release: () => watcher.close() });
  } catch (error) {
    warn(error);
  }
}

const watchedFiles = new WeakMap<Config, string>();
const warn = (error: unknown) => logger.warn('The schedules are not followed:', error);
const logger = createDebugLogger('CRON');
