/*
 * Ends the arena of a config by a full or a runtime cleanup and then lets go of the manager, so a
 * further call does nothing.
 */
import { isDerivedConfig } from '../../config/derivedConfig.ts';
import type { AgentsSettings } from '../../config/valueTypes.ts';
import type { ArenaManager } from './arenaManager.ts';

export interface ArenaHost {
  getArenaManager(): ArenaManager | undefined;
  setArenaManager(manager: ArenaManager | undefined): void;
  getAgentsSettings(): AgentsSettings;
}

/** With `force`, also what the settings would keep for a later look. */
export async function cleanupArenaRuntime(config: ArenaHost, force: boolean): Promise<void> {
  if (isDerivedConfig(config)) throw new Error('Derived Configs cannot clean up Arena runtime');
  const manager = config.getArenaManager();
  if (!manager) return;
  // A missing arena setting counts as not kept.
  const isKept = !force && config.getAgentsSettings().arena?.preserveArtifacts === true;
  await (isKept ? manager.cleanupRuntime() : manager.cleanup());
  // Not reached when the cleanup fails, so the manager stays set.
  config.setArenaManager(undefined);
}
