import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { ideContextStore } from '@tarn-code/core/ide/ideContextStore';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { loadSettings } from '../config/settings/settingsLoader.ts';
import { getTrustedFoldersPath } from '../config/trust/trustedFolders.ts';

interface CacheEntry {
  settings: LoadedSettings;
  fingerprint: string;
}

/** The least used first. */
const entries = new Map<string, CacheEntry>();

/**
 * For requests that only read: they come often, and name the same few folders. Whoever starts a session
 * loads settings of its own, because that session changes them.
 */
export function loadCachedSettings(folder: string): LoadedSettings {
  const known = entries.get(folder);
  entries.delete(folder);
  const entry = known && isEntryFresh(folder, known) ? known : createEntry(folder);
  entries.set(folder, entry);
  const [oldest] = entries.keys();
  if (entries.size > MAX_FOLDERS && oldest !== undefined) entries.delete(oldest);
  return entry.settings;
}

function createEntry(folder: string): CacheEntry {
  // Another folder's variables have no say in this process.
  const settings = loadSettings(folder, { skipLoadEnvironment: true });
  return { settings, fingerprint: takeFingerprint(folder, settings) };
}

function isEntryFresh(folder: string, { settings, fingerprint }: CacheEntry): boolean {
  return takeFingerprint(folder, settings) === fingerprint;
}

/** Of all that decides what the settings of a folder are. */
function takeFingerprint(folder: string, settings: LoadedSettings): string {
  const { system, systemDefaults, user, workspace } = settings;
  const files = [system, systemDefaults, user, workspace].map(({ path }) => path);
  const variables = [folder, join(folder, '.tarn'), homedir()].map(place => join(place, '.env'));
  return JSON.stringify([
    ideContextStore.get()?.workspaceState?.isTrusted ?? null,
    getRealPath(folder),
    // In the home folder itself, the settings of the project don't count.
    getRealPath(homedir()),
    ...[...files, ...variables, getTrustedFoldersPath()].map(describeFile),
  ]);
}

function describeFile(path: string): readonly unknown[] {
  try {
    const { ino, size, mtimeNs } = statSync(path, { bigint: true });
    return [ino, size, mtimeNs].map(String);
  } catch {
    // What can't be looked at can't be read either, and so sets nothing.
    return [];
  }
}

const MAX_FOLDERS = 20;
