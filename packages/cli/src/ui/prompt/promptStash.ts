/** Keeps an unsent draft on the disk, so that closing the terminal does not lose it. */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

const STASH_VERSION = 1;

/** False when it could not be written. Works synchronously: the process may be about to end. */
export function savePromptStash(targetDir: string, text: string): boolean {
  try {
    const file = getStashPath(targetDir);
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    const content = JSON.stringify({ version: STASH_VERSION, text });
    atomicWriteFileSync(file, content, { mode: 0o600, forceMode: true, noFollow: true });
    return true;
  } catch {
    return false;
  }
}

export function loadPromptStash(targetDir: string): string | undefined {
  try {
    const stash: unknown = JSON.parse(readFileSync(getStashPath(targetDir), 'utf8'));
    const isStash = !Array.isArray(stash) && readMember(stash, 'version') === STASH_VERSION;
    return isStash ? readText(stash, 'text') : undefined;
  } catch {
    return undefined;
  }
}

export function clearPromptStash(targetDir: string): void {
  try {
    rmSync(getStashPath(targetDir), { force: true });
  } catch {
    // It will be offered once more, which does no harm.
  }
}

function getStashPath(targetDir: string): string {
  return path.join(new Storage(targetDir).getProjectDir(), 'prompt-stash.json');
}
