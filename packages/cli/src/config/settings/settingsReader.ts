import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { JsoncParseError, parseJsoncObject } from '../../utils/jsoncEditor.ts';
import { migrateSettings, needsMigration } from '../migration/migrateSettings.ts';
import type { Settings } from '../settingsSchema/settingsSchema.ts';

export type ReadSettings =
  | {
      kind: 'read';
      /** In the current format. */
      settings: Settings;
      /** Absent while there is no file. */
      rawJson?: string;
      wasMigrated: boolean;
    }
  | BrokenSettings;

export interface BrokenSettings {
  kind: 'broken';
  /** With line and column where they are known. */
  message: string;
  /** The file is empty or ends too early, which no person does on purpose. */
  isCutOff: boolean;
  /** Absent when the file can't even be read. */
  rawJson?: string;
}

export function readSettingsFile(path: string): ReadSettings {
  let rawJson: string;
  try {
    rawJson = readRegularText(path);
  } catch (error) {
    // The home of a service account may be /dev/null: nothing can lie below it.
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) {
      return { kind: 'read', settings: {}, wasMigrated: false };
    }
    return { kind: 'broken', message: getErrorMessage(error), isCutOff: false };
  }
  try {
    const parsed = parseJsoncObject(rawJson);
    const wasMigrated = needsMigration(parsed);
    return {
      kind: 'read',
      settings: wasMigrated ? migrateSettings(parsed) : parsed,
      rawJson,
      wasMigrated,
    };
  } catch (error) {
    if (!(error instanceof JsoncParseError)) throw error;
    return {
      kind: 'broken',
      message:
        rawJson.trim() === ''
          ? 'The file is empty. Delete it, or write {} into it.'
          : `${error.message} (${describePosition(rawJson, error.offset)})`,
      isCutOff: error.isCutOff,
      rawJson,
    };
  }
}

function describePosition(text: string, offset: number): string {
  const lines = text
    .replace(/^\uFEFF/, '')
    .slice(0, offset)
    .split(/\r\n|\n|\r/);
  return `line ${lines.length}, column ${(lines.at(-1)?.length ?? 0) + 1}`;
}
