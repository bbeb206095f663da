/*
 * Checks which cleanup runs for each mix of force and setting, and that a derived config is
 * refused.
 */
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import { ArenaManager } from './arenaManager.ts';

test.each([
  [true, true, 'all'],
  [false, true, 'processes'],
  [false, false, 'all'],
])('an arena is cleaned up (forced: %s, to be kept: %s): %s', async (force, isKept, expected) => {
  const cleaned: string[] = [];
  const config = new Config({ agentsSettings: { arena: { preserveArtifacts: isKept } } });
  // The recording functions cover the real methods on this one instance.
  const manager = Object.assign(new ArenaManager(config), {
    cleanup: async () => void cleaned.push('all'),
    cleanupRuntime: async () => void cleaned.push('processes'),
  });
  config.setArenaManager(manager);
  // The refusal must leave the list empty.
  await expect(deriveConfig(config).cleanupArenaRuntime(force)).rejects.toThrow('Derived Configs');
  await config.cleanupArenaRuntime(force);
  // The second call finds no manager, so the list keeps one entry.
  await config.cleanupArenaRuntime(force);
  expect(cleaned).toEqual([expected]);
});
