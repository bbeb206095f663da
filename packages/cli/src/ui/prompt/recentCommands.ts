/** The commands that the user has run lately, so that completion offers them first. */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { atomicWriteJSON } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLock } from '@tarn-code/core/utils/files/fileLock';

/** From the name of a command to the time of its last use, in milliseconds. */
export type RecentCommands = ReadonlyMap<string, { usedAt: number }>;

const MAX_RECENT_COMMANDS = 50;

export async function loadRecentCommands(): Promise<RecentCommands> {
  try {
    const stored: unknown = JSON.parse(await readFile(getPath(), 'utf8'));
    if (typeof stored !== 'object' || stored === null) return new Map();
    return new Map(
      Object.entries(stored).flatMap(([name, usedAt]) =>
        typeof usedAt === 'number' ? [[name, { usedAt }] as const] : [],
      ),
    );
  } catch {
    return new Map();
  }
}

/** Gives the commands as they are from now on. */
export async function noteCommandUse(name: string, usedAt = Date.now()): Promise<RecentCommands> {
  try {
    return await withFileLock(getPath(), async () => {
      const others = [...(await loadRecentCommands())].filter(([known]) => known !== name);
      const newest = [[name, { usedAt }] as const, ...others]
        .sort(([, one], [, other]) => other.usedAt - one.usedAt)
        .slice(0, MAX_RECENT_COMMANDS);
      const stored = Object.fromEntries(newest.map(([each, use]) => [each, use.usedAt]));
      await atomicWriteJSON(getPath(), stored, { mode: 0o600 });
      return new Map(newest);
    });
  } catch (error) {
    logger.debug('The use of a command could not be noted:', error);
    return await loadRecentCommands();
  }
}

function getPath(): string {
  return path.join(Storage.getGlobalTarnDir(), 'recent-commands.json');
}

const logger = createDebugLogger('COMMANDS');
