/** Own commands in the older form: their Markdown twins can do more, and take arguments better. */
import { readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { findCommandFiles } from '@tarn-code/core/extensions/commandFiles';
import { convertTomlToMarkdown } from '@tarn-code/core/extensions/convert/vururi';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';

export async function detectTomlCommands(folder: string): Promise<string[]> {
  const files = await findCommandFiles(folder, folder);
  return files.flatMap(({ path }) => (path.endsWith('.toml') ? path : []));
}

export interface MigrationReport {
  converted: string[];
  /** With the reason. */
  left: string[];
}

/** Writes the twins, and puts the old files aside. One that has a twin already is left as it is. */
export async function migrateTomlCommands(files: readonly string[]): Promise<MigrationReport> {
  const report: MigrationReport = { converted: [], left: [] };
  for (const file of files) {
    const twin = file.replace(/\.toml$/, '.md');
    try {
      const text = await convertTomlToMarkdown(await readFile(file, 'utf8'));
      await writeFile(twin, text, { flag: 'wx' });
      await rename(file, `${file}.bak`);
      report.converted.push(twin);
    } catch (error) {
      const reason = hasErrorCode(error, 'EEXIST') ? `${twin} exists` : getErrorMessage(error);
      report.left.push(`${file}: ${reason}`);
    }
  }
  return report;
}

/** Whether a week has passed since the user said "not now". */
export async function mayOfferMigration(now = Date.now()): Promise<boolean> {
  const text = await readFile(getRestPath(), 'utf8').catch(() => '');
  return !(Number(text) > now);
}

export async function restFromMigration(now = Date.now()): Promise<void> {
  await atomicWriteFile(getRestPath(), String(now + REST_MS));
}

const REST_MS = 7 * 24 * 60 * 60 * 1000;

function getRestPath(): string {
  return join(Storage.getGlobalTarnDir(), 'command-migration-rests');
}
