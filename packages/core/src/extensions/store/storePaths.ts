import { mkdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';

export interface StorePaths {
  /** One folder for each extension. */
  extensionsDir: string;
  storeDir: string;
  enablementPath: string;
  statePath: string;
  previousStatePath: string;
  /** New files of extensions, until they take the place of the old ones. */
  staging: string;
  /** The old ones, until the change is certain. */
  rollback: string;
  transactions: string;
}

export function getStorePaths(
  extensionsDir = Storage.getUserExtensionsDir(),
  storeDir = join(dirname(extensionsDir), 'extension-store'),
): StorePaths {
  return {
    extensionsDir: resolve(extensionsDir),
    storeDir: resolve(storeDir),
    enablementPath: resolve(extensionsDir, 'extension-enablement.json'),
    statePath: resolve(storeDir, 'state.json'),
    previousStatePath: resolve(storeDir, 'state.previous.json'),
    staging: resolve(storeDir, 'staging'),
    rollback: resolve(storeDir, 'rollback'),
    transactions: resolve(storeDir, 'transactions'),
  };
}

export async function prepareStoreFolders(paths: StorePaths): Promise<void> {
  const { extensionsDir, storeDir, staging, rollback, transactions } = paths;
  for (const folder of [extensionsDir, storeDir, staging, rollback, transactions]) {
    await mkdir(folder, { recursive: true, mode: 0o700 });
  }
}
