/** Finds the files that people write as slash commands of their own. */
import { readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isResolvedPathWithinDirectory } from '../utils/paths/paths.ts';

export interface CommandFile {
  /** "git:commit" for `git/commit.md`. */
  name: string;
  path: string;
}

/**
 * In the order of their names. Links count too, unless they lead out of the folder given as `boundary`:
 * a cloned project must not bring in files from elsewhere. A folder that does not exist has no files.
 */
export async function findCommandFiles(folder: string, boundary?: string): Promise<CommandFile[]> {
  const search: Search = {
    files: [],
    links: [],
    visited: new Set(),
    boundary: boundary && (await realpath(boundary).catch(() => boundary)),
  };
  await searchFolder(folder, [], search);
  // Behind the folders themselves, so that each has its own name and not that of a link to it.
  for (const { path, names } of search.links) await followLink(path, names, search);
  return search.files.sort((one, other) => (one.name < other.name ? -1 : 1));
}

interface Search {
  files: CommandFile[];
  /** Grows while it is worked through. */
  links: Array<{ path: string; names: readonly string[] }>;
  /** Real paths of folders: a link to one further up would never end. */
  visited: Set<string>;
  boundary: string | undefined;
}

async function searchFolder(path: string, names: readonly string[], search: Search): Promise<void> {
  const real = await realpath(path).catch(() => undefined);
  if (real === undefined || search.visited.has(real) || isOutside(real, search)) return;
  search.visited.add(real);
  const entries = await readdir(path, { withFileTypes: true }).catch(error => {
    log.warn(`The commands in ${path} can not be listed:`, error);
    return [];
  });
  await Promise.all(
    entries.map(async entry => {
      const inner = { path: join(path, entry.name), names: [...names, entry.name] };
      if (entry.isSymbolicLink()) search.links.push(inner);
      else if (entry.isDirectory()) await searchFolder(inner.path, inner.names, search);
      else addFile(inner.path, inner.names, search);
    }),
  );
}

async function followLink(path: string, names: readonly string[], search: Search): Promise<void> {
  const status = await stat(path).catch(() => undefined);
  if (status?.isDirectory()) return searchFolder(path, names, search);
  if (status && !isOutside(await realpath(path), search)) addFile(path, names, search);
}

function isOutside(real: string, { boundary }: Search): boolean {
  const isOut = boundary !== undefined && !isResolvedPathWithinDirectory(real, boundary);
  if (isOut)
    log.warn(`Commands are not taken from ${real}, because it lies outside of the project.`);
  return isOut;
}

function addFile(path: string, names: readonly string[], { files }: Search): void {
  const [, stem] = /^(.+)\.(?:md|toml)$/.exec(names.at(-1) ?? '') ?? [];
  if (!stem) return;
  const segments = [...names.slice(0, -1), stem].map(name => name.replaceAll(':', '_'));
  files.push({ path, name: segments.join(':') });
}

const log = createDebugLogger('COMMANDS');
