/*
 * Offers the folders that a half-typed path can go on to, by splitting it into a folder to read
 * and the start of a name to match. A path that ends in a separator can also offer its own folder,
 * and a folder that can't be read gives an empty list.
 */
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve, sep } from 'node:path';
import type { CompletionItem } from '../model/slashCommand.ts';

/** Folders that a path may go on to. `prefix` stands before the path in what is completed. */
export async function getPathCompletions(
  prefix: string,
  partialPath: string,
  baseDirectory: string,
): Promise<CompletionItem[]> {
  const partial = partialPath.trim();
  if (!partial) return [];
  // With a function as the replacement, a `$` in the home path is not taken for a pattern.
  const path = partial.replace(/^(?:~|%userprofile%)(?=[/\\]|$)/i, () => homedir());
  const endsInSeparator = /[/\\]$/.test(partial) || path.endsWith('/') || path.endsWith(sep);
  const folder = endsInSeparator ? path : dirname(path);
  // `src/ut` reads `src` for names that start with `ut`; `src/` takes all names that aren't
  // hidden.
  const start = endsInSeparator ? '' : basename(path);
  const toItem = (directory: string): CompletionItem => ({
    value: prefix + (directory.endsWith(sep) ? directory : directory + sep),
    isDirectory: true,
  });
  try {
    const entries = await readdir(resolve(baseDirectory, folder), { withFileTypes: true });
    const items = entries
      .filter(entry => entry.isDirectory())
      .filter(({ name }) => name.startsWith(start) && !name.startsWith('.'))
      .map(({ name }) => toItem(join(folder, name)));
    const own = toItem(folder);
    const isNew = endsInSeparator && !items.some(({ value }) => value === own.value);
    return [...(isNew ? [own] : []), ...items].slice(0, MAX_ITEMS);
  } catch {
    return [];
  }
}

const MAX_ITEMS = 8;
