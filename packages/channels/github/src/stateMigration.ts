/*
 * Moves the two files of a channel from the shared folder to the paths that `getPath` gives, and
 * then writes a marker so that later calls return at once. An error is logged and not thrown, so
 * the caller goes on without the old files.
 */
import { existsSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { encodeFileName, openStateFolder } from './stateFiles.ts';

export interface MigrationOptions {
  /** Where all workspaces kept their files together. */
  channelsFolder: string;
  channelName: string;
  getPath: (suffix: string) => string;
  log: (text: string) => void;
}

/** Moves the files of earlier versions to the workspace that first asks for them. */
export function migrateLegacyPublicationState({
  channelsFolder,
  channelName,
  getPath,
  log,
}: MigrationOptions): void {
  const marker = getPath('github-state-migrated');
  try {
    if (existsSync(marker)) return;
    openStateFolder(marker);
    for (const suffix of [DELIVERIES_FILE, AUDIT_FILE]) {
      const old = join(channelsFolder, `${encodeFileName(channelName)}-${suffix}`);
      // A file already at the new path wins, since a rename could replace it. This also lets a
      // repeated run pass over what was moved before.
      if (!existsSync(getPath(suffix)) && existsSync(old)) renameSync(old, getPath(suffix));
    }
    // Written last: when a move fails there is no marker, and the next call tries again.
    writeFileSync(marker, '', { mode: 0o600 });
  } catch (error) {
    const reason = sanitizeLogText(getErrorMessage(error), 200);
    log(`legacy GitHub state migration failed: ${reason}`);
  }
}

export const DELIVERIES_FILE = 'github-pending-deliveries.json';
export const AUDIT_FILE = 'github-audit.jsonl';
