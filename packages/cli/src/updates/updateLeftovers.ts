/*
 * Picks the cleanup that fits how this copy was installed: one call for a standalone folder, two
 * for a managed npm installation, and nothing for the rest.
 */
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getInstallationInfo } from './installKind.ts';
import {
  getBootstrapPath,
  getLauncherRoot,
  getUpdateRoot,
  getVersionsFolder,
} from './managedInstallation.ts';
import {
  cleanupOrphanedManagedNpmUpdateArtifacts,
  removeReplacedVersions,
} from './managedNpmUpdate.ts';
import { removeUpdateLeftovers } from './standalone/standaloneUpdate.ts';

/** What killed updates of this copy have left. The next update would do it, but may never come. */
export async function removeLeftoversOfUpdates(): Promise<void> {
  const { standaloneDir } = getInstallationInfo();
  if (standaloneDir !== undefined) return await removeUpdateLeftovers(standaloneDir);
  const bootstrap = getBootstrapPath();
  if (bootstrap === undefined) return;
  // The launcher root depends on the bootstrap path, so this line must come after the check for
  // undefined.
  const launcherRoot = getLauncherRoot(getUpdateRoot(Storage.getGlobalTarnDir()), bootstrap);
  await cleanupOrphanedManagedNpmUpdateArtifacts(launcherRoot, getVersionsFolder(launcherRoot));
  // Runs after the orphans are gone, and is skipped if removing them fails.
  await removeReplacedVersions(launcherRoot, bootstrap);
}
