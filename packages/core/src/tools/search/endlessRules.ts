/**
 * ripgrep reads every `.gitignore` to its end. A project can bring one that has none, such as a link to
 * `/dev/zero`, and with it the search would fill the memory until its time is over.
 */
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { readFileStatus } from '../../utils/files/fileStatus.ts';
import { MAX_TEXT_BYTES } from '../../utils/files/regularFile.ts';

/** In the folder and those above it, up to the top of the repository. */
export function hasEndlessRulesAbove(folder: string): boolean {
  if (isEndless(path.join(folder, RULE_FILE))) return true;
  if (existsSync(path.join(folder, '.git'))) {
    return isEndless(path.join(folder, '.git', 'info', 'exclude'));
  }
  const parent = path.dirname(folder);
  return parent !== folder && hasEndlessRulesAbove(parent);
}

/** Takes as long as the search itself, so it is only for one that doesn't come to an end. */
export async function hasEndlessRulesBelow(folder: string, signal: AbortSignal): Promise<boolean> {
  const folders = [folder];
  for (let next = folders.pop(); next !== undefined; next = folders.pop()) {
    if (signal.aborted) return false;
    if (isEndless(path.join(next, RULE_FILE))) return true;
    for (const entry of await readdir(next, { withFileTypes: true }).catch(() => [])) {
      const isSearched = entry.isDirectory() && !NEVER_SEARCHED.has(entry.name);
      if (isSearched) folders.push(path.join(next, entry.name));
    }
  }
  return false;
}

export function isEndless(file: string): boolean {
  try {
    const status = readFileStatus(file);
    if (!status || status.isDirectory()) return false;
    return !status.isFile() || status.size > MAX_TEXT_BYTES;
  } catch {
    return false;
  }
}

const RULE_FILE = '.gitignore';
const NEVER_SEARCHED: ReadonlySet<string> = new Set(['.git', 'node_modules']);
