import { type LoadedSettings, readEntry } from './settings.ts';
import { readSettingsFile } from './settingsReader.ts';

/**
 * Takes entries out of a list in every file that the user can write, or they would be back at the next start.
 * What other sessions have written since this one read the files stays. False when no file had such an entry.
 */
export function removeListEntries(
  settings: LoadedSettings,
  path: readonly string[],
  isMeant: (entry: unknown) => boolean,
): boolean {
  const scopes = (['User', 'Workspace'] as const).filter(scope => {
    const read = readSettingsFile(settings.forScope(scope).path);
    const list = read.kind === 'read' ? readEntry(read.settings, path) : undefined;
    return Array.isArray(list) && list.some(isMeant);
  });
  const change = (list: unknown) =>
    Array.isArray(list) ? list.filter(entry => !isMeant(entry)) : list;
  for (const scope of scopes) settings.changeEntry({ scope, path, change });
  return scopes.length > 0;
}
