/** What the user has chosen for his extensions, beside whether they are on. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWriteJSON, moveCorruptFileAside } from '../utils/files/atomicWrite.ts';
import { withFileLock } from '../utils/files/fileLock.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { parseJson } from '../utils/json/parseJson.ts';

export type ExtensionScopeLabel = 'user' | 'project';

export interface ExtensionPreferences {
  favorites: readonly string[];
  scopes: Readonly<Record<string, ExtensionScopeLabel>>;
  /** By the name of the extension. */
  disabledMcpServers: Readonly<Record<string, readonly string[]>>;
}

/**
 * It is one shared object and is handed out as it is, so a change has to return a new object and
 * not write into this one.
 */
export const NO_PREFERENCES: ExtensionPreferences = {
  favorites: [],
  scopes: {},
  disabledMcpServers: {},
};

/**
 * Never fails because of the file's state: if it is missing, unreadable or no JSON object, there
 * are simply no preferences.
 */
export async function readPreferences(extensionsDir: string): Promise<ExtensionPreferences> {
  const text = await readFile(getPath(extensionsDir), 'utf8').catch(() => undefined);
  const value = text === undefined ? undefined : parseJson(text);
  if (!isRecord(value)) return NO_PREFERENCES;
  // Each member is checked by itself, so a broken one does not cost the others. A scope that is
  // not "project" is read as "user".
  return {
    favorites: readTexts(value['favorites']),
    scopes: Object.fromEntries(
      Object.entries(isRecord(value['scopes']) ? value['scopes'] : {}).map(([name, scope]) => [
        name,
        scope === 'project' ? 'project' : 'user',
      ]),
    ),
    disabledMcpServers: Object.fromEntries(
      Object.entries(isRecord(value['disabledMcpServers']) ? value['disabledMcpServers'] : {}).map(
        ([name, servers]) => [name, readTexts(servers)],
      ),
    ),
  };
}

/** Begins with what other processes have written by now. */
export async function changePreferences(
  extensionsDir: string,
  change: (before: ExtensionPreferences) => ExtensionPreferences,
): Promise<ExtensionPreferences> {
  const path = getPath(extensionsDir);
  // The lock is held from reading to writing. Otherwise two processes could start from the same
  // state, and the later write would undo the earlier change.
  return withFileLock(path, async () => {
    const text = await readFile(path, 'utf8').catch(() => undefined);
    // Text that does not parse would be read as no preferences and then overwritten, so it is put
    // aside first.
    if (text !== undefined && parseJson(text) === undefined) moveCorruptFileAside(path);
    // The caller gets the state inside the lock and must build on it, not on what it read earlier.
    const after = change(await readPreferences(extensionsDir));
    await atomicWriteJSON(path, after);
    return after;
  });
}

function getPath(extensionsDir: string): string {
  return join(extensionsDir, 'extension-preferences.json');
}

/**
 * Entries that are not text are dropped one by one, and anything but a list becomes an empty one.
 */
function readTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(it => typeof it === 'string') : [];
}
