import { existsSync } from 'node:fs';
import type { Config } from '@tarn-code/core/config/config';

/** Most projects have none, and then nothing is loaded for them. */
export async function followSchedules(config: Config): Promise<void> {
  if (!config.isCronEnabled() || !existsSync(config.getStorage().getScheduledTasksPath())) return;
  const { followProjectTasks } = await import('@tarn-code/core/scheduling/sessionSchedules');
  await followProjectTasks(config);
}
