import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';

export function getOutputLanguageFilePath(): string {
  return join(Storage.getGlobalTarnDir(), 'output-language.md');
}

/** What a side request adds to its instruction, so that the user can read the answer. */
export async function getOutputLanguageInstruction(config: {
  getOutputLanguageFilePath?(): string;
}): Promise<string | undefined> {
  const path = config.getOutputLanguageFilePath?.();
  // The file is there only when the user has chosen a language.
  const preference = path && (await readFile(path, 'utf8').catch(() => '')).trim();
  if (!preference) return undefined;
  return [
    'Follow the user-visible output language preference below for this side query.',
    'This preference overrides any earlier language-selection rule in this system instruction.',
    preference,
  ].join('\n\n');
}
