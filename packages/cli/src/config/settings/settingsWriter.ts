import { copyFileSync, existsSync, lstatSync, mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { assertIsInProject } from '@tarn-code/core/files/strayLinks';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLockSync } from '@tarn-code/core/utils/files/fileLock';
import { readChangeableText, readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import {
  applyUpdates,
  type JsonRecord,
  parseJsoncObject,
  updateJsoncContent,
} from '../../utils/jsoncEditor.ts';
import { migrateSettings, needsMigration } from '../migration/migrateSettings.ts';
import { getFlattenedSchema } from '../settingsSchema/settingsSchema.ts';
import { getNestedProperty } from './nestedSettings.ts';
import type { SettingsFile } from './settings.ts';
import {
  getSystemDefaultsPath,
  getSystemSettingsPath,
  getUserSettingsPath,
  getWorkspaceFolder,
} from './settingsPaths.ts';

const logger = createDebugLogger('SETTINGS');

export interface SaveOptions {
  throwOnWriteFailure?: boolean;
  /** Bring a file in an old format to the current one on the way. */
  migrate?: boolean;
  /** The caller has the lock of the file, for which it has waited without blocking its thread. */
  isLocked?: boolean;
}

/** What a file is told to hold. At `replacePath` the value replaces an object, too. */
export interface SettingsUpdate {
  updates: JsonRecord;
  replacePath?: readonly string[] | undefined;
}

/** False when the write was refused, which leaves the file as it was. */
export function saveSettings(
  file: SettingsFile,
  updates: JsonRecord = file.originalSettings,
  replacePath?: readonly string[],
  options: SaveOptions = {},
): boolean {
  return saveChange(file, () => ({ updates, replacePath }), options);
}

/** The change is made to what the file says by then: other processes may have written since it was read. */
export function saveChange(
  file: SettingsFile,
  change: (current: JsonRecord) => SettingsUpdate,
  options: SaveOptions = {},
): boolean {
  try {
    if (!isOfUser(file.path)) assertIsInProject(getWorkspaceFolder(file.path), file.path);
    mkdirSync(dirname(file.path), { recursive: true });
    const isWritten = changeSettingsFile(file.path, change, options);
    if (isWritten) return true;
    const message = `saveSettings: updateSettingsFilePreservingFormat returned false for ${file.path}`;
    if (options.throwOnWriteFailure) throw new Error(message);
    logger.error(message);
    return false;
  } catch (error) {
    logger.error('Error saving user settings file.', getErrorMessage(error));
    throw error;
  }
}

/** The user's own file may be a link to any place. */
function isOfUser(path: string): boolean {
  return [getUserSettingsPath(), getSystemSettingsPath(), getSystemDefaultsPath()].includes(path);
}

/** Changes only what the updates say, and writes nothing that it cannot verify. */
export function updateSettingsFilePreservingFormat(
  path: string,
  updates: JsonRecord,
  replacePath?: readonly string[],
  options: Pick<SaveOptions, 'migrate'> = {},
): boolean {
  return changeSettingsFile(path, () => ({ updates, replacePath }), options);
}

function changeSettingsFile(
  path: string,
  change: (current: JsonRecord) => SettingsUpdate,
  options: Pick<SaveOptions, 'migrate' | 'isLocked'>,
): boolean {
  const write = () => {
    if (!existsSync(path)) {
      const { updates } = change({});
      writeWithBackupSync(path, `${JSON.stringify(applyUpdates({}, updates), null, 2)}\n`);
      return true;
    }
    const text = readChangeableText(path);
    let current: JsonRecord;
    try {
      current = parseJsoncObject(text);
    } catch (error) {
      writeStderrLine('Error parsing settings file.');
      writeStderrLine(`Settings file may be corrupted: ${getErrorMessage(error)}`);
      return false;
    }

    const isOld = options.migrate === true && needsMigration(current);
    const known = isOld ? migrateSettings(current) : current;
    const { updates, replacePath } = change(known);
    let edited: string;
    try {
      edited = isOld
        ? updateJsoncContent(text, applyUpdates(known, updates, replacePath), true)
        : updateJsoncContent(text, updates, false, replacePath);
    } catch (error) {
      writeStderrLine(
        'Error: Refusing to write settings file — the result would not be valid JSON.',
      );
      writeStderrLine(getErrorMessage(error));
      return false;
    }
    if (edited !== text) writeWithBackupSync(path, edited, text);
    return true;
  };
  // Two sessions may write the same file.
  return options.isLocked ? write() : withFileLockSync(path, write);
}

/** Whether a change could be written into the file. */
export function isSoundSettingsFile(path: string): boolean {
  try {
    if (existsSync(path)) parseJsoncObject(readRegularText(path));
    return true;
  } catch {
    return false;
  }
}

/** Puts the backup that the last write left in the file's place. */
export function restoreSettingsFromBackup(path: string): boolean {
  const backup = backupPathOf(path);
  if (!existsSync(backup)) return false;
  try {
    copyFileSync(backup, path);
    rmSync(backup);
    return true;
  } catch (error) {
    writeStderrLine(
      `[settingsUtils] restoreSettingsFromBackup(${path}) failed: ${getErrorMessage(error)}`,
    );
    return false;
  }
}

/**
 * `replaced` is the text that was in the file; it parsed, so it is worth keeping. In a project the backup
 * would get into the next commit, and nothing reads it there.
 */
function writeWithBackupSync(path: string, content: string, replaced?: string): void {
  if (replaced !== undefined && isOfUser(path)) {
    const backup = backupPathOf(path);
    // Nobody but this program makes one. A link in its place would take the text to where it leads.
    if (lstatSync(backup, { throwIfNoEntry: false })?.isSymbolicLink()) rmSync(backup);
    writeSettingsText(path, backup, replaced);
  }
  writeSettingsText(path, path, content);
}

function writeSettingsText(settingsPath: string, target: string, text: string): void {
  const isPrivate = settingsPath === getUserSettingsPath() && holdsSecret(parseJsoncObject(text));
  atomicWriteFileSync(target, text, {
    flush: true,
    ...(isPrivate && { mode: 0o600, forceMode: true }),
  });
}

export function backupPathOf(path: string): string {
  return `${path}.orig`;
}

function holdsSecret(settings: JsonRecord): boolean {
  return Object.entries(getFlattenedSchema()).some(([key, { secret }]) => {
    if (secret === undefined || secret === false) return false;
    const value = getNestedProperty(settings, key);
    return value !== undefined && (secret === true || secret(value));
  });
}
