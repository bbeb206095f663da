/** Finds the files in which people define commands, rules, output styles and workflows. */
import { readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isResolvedPathWithinDirectory } from '../utils/paths/paths.ts';

export interface DefinitionFile {
  path: string;
  /** Below the folder of the search: `['git', 'commit.md']`. */
  names: readonly string[];
}

export interface DefinitionSearch {
  /** The ending of the names that count. */
  ending: RegExp;
  /**
   * Links are followed, unless they lead out of this folder: a cloned project must not bring in files from
   * elsewhere. Left out for the user's own folders.
   */
  boundary?: string | undefined;
  /** Whether the folders in the folder are searched, too. */
  isDeep?: boolean;
}

/** In the order of their paths. A folder that does not exist has no files. */
export async function findDefinitionFiles(
  folder: string,
  { ending, boundary, isDeep = false }: DefinitionSearch,
): Promise<DefinitionFile[]> {
  const walk: Walk = {
    files: [],
    links: [],
    visited: new Set(),
    ending,
    boundary: boundary && (await realpath(boundary).catch(() => boundary)),
    isDeep,
  };
  await searchFolder({ path: folder, names: [] }, walk);
  // Behind the folders themselves, so that each has its own name and not that of a link to it.
  for (const link of walk.links) await followLink(link, walk);
  return walk.files.sort((one, other) => (one.path < other.path ? -1 : 1));
}

interface Walk extends Required<Pick<DefinitionSearch, 'ending' | 'isDeep'>> {
  files: DefinitionFile[];
  /** Grows while it is worked through. */
  links: DefinitionFile[];
  /** Real paths of folders: a link to one further up would never end. */
  visited: Set<string>;
  boundary: string | undefined;
}

async function searchFolder({ path, names }: DefinitionFile, walk: Walk): Promise<void> {
  const real = await realpath(path).catch(() => undefined);
  if (real === undefined || walk.visited.has(real) || isOutside(path, real, walk)) return;
  walk.visited.add(real);
  const entries = await readdir(path, { withFileTypes: true }).catch(error => {
    log.warn(`The folder ${path} can not be listed:`, error);
    return [];
  });
  await Promise.all(
    entries.map(async entry => {
      const inner = { path: join(path, entry.name), names: [...names, entry.name] };
      if (entry.isSymbolicLink()) walk.links.push(inner);
      else if (!entry.isDirectory()) addFile(inner, walk);
      else if (walk.isDeep) await searchFolder(inner, walk);
    }),
  );
}

async function followLink(link: DefinitionFile, walk: Walk): Promise<void> {
  const status = await stat(link.path).catch(() => undefined);
  if (!status) return;
  if (!status.isDirectory()) {
    if (!isOutside(link.path, await realpath(link.path), walk)) addFile(link, walk);
  } else if (walk.isDeep) await searchFolder(link, walk);
}

function isOutside(path: string, real: string, { boundary }: Walk): boolean {
  const isOut = boundary !== undefined && !isResolvedPathWithinDirectory(real, boundary);
  if (isOut) log.warn(`${path} is left out, because it leads out of the project to ${real}.`);
  return isOut;
}

function addFile(file: DefinitionFile, { files, ending }: Walk): void {
  if (ending.test(file.names.at(-1) ?? '')) files.push(file);
}

const log = createDebugLogger('DEFINITIONS');
