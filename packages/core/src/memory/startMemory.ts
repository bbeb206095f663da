import { mkdir } from 'node:fs/promises';
import type { Config } from '../config/config.ts';
import { registerCleanup } from '../runtime/exitCleanup.ts';
import { followTurns, writesSkills } from './followTurns.ts';
import { MemoryManager } from './memoryManager.ts';
import { getMemoryBaseDir } from './store/memoryPaths.ts';

/** Gives a session its memory. */
export function startMemory(config: Config): MemoryManager {
  const manager = new MemoryManager(config);
  followTurns(config, manager);
  // By itself: the end of the session has a time limit too, and more important things to do.
  const unregister = registerCleanup(() => manager.close());
  config.addOwnedResource({ name: 'memory', release: unregister });
  // Made before any tool writes there, because no other user of the machine may read what it holds.
  if (config.isManagedMemoryAvailable()) {
    const folder = mkdir(getMemoryBaseDir(), { recursive: true, mode: 0o700 });
    manager.tasks.track(folder.catch(() => {}));
  }
  if (config.getTeamMemoryEnabled()) {
    config.afterStart(() => manager.tasks.track(bringInTeamMemory(config)));
  }
  if (writesSkills(config)) {
    config.afterStart(() => manager.tasks.track(lookAfterSkills(config, manager)));
  }
  return manager;
}

async function lookAfterSkills(config: Config, manager: MemoryManager): Promise<void> {
  const { maybeRunAutoSkillCurator } = await import('../skills/curator/curatorRun.ts');
  await maybeRunAutoSkillCurator(config.getProjectRoot());
  await manager.showPendingSkills(config.getProjectRoot());
}

async function bringInTeamMemory(config: Config): Promise<void> {
  const { pullTeamMemory } = await import('./team/teamMemorySync.ts');
  if (!(await pullTeamMemory(config))) return;
  const { refreshMemoryInstruction } = await import('./store/memoryRefresh.ts');
  await refreshMemoryInstruction(config);
}
