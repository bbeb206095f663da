import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import type { FileDiscoveryService, FileFilteringOptions } from './fileDiscoveryService.ts';

export interface FolderStructureOptions {
  /** How many entries are listed at most. */
  maxItems?: number;
  /** Names of folders that are mentioned but not opened. */
  ignoredFolders?: ReadonlySet<string>;
  fileIncludePattern?: RegExp;
  fileService?: FileDiscoveryService;
  fileFilteringOptions?: FileFilteringOptions;
}

/** An overview of a folder for the model. Never fails: an error becomes the text. */
export async function getFolderStructure(
  directory: string,
  options: FolderStructureOptions = {},
): Promise<string> {
  const root = resolve(directory);
  const { maxItems = DEFAULT_MAX_ITEMS } = options;
  try {
    const tree = await readTree(root, maxItems, options);
    if (!tree) {
      return `Error: Could not read directory "${root}". Check path and permissions.`;
    }
    const lines = drawTree(tree, '');
    return [`Showing up to ${maxItems} items:`, '', `${root}${sep}`, ...lines].join('\n');
  } catch (error) {
    debugLogger.error(`Error getting folder structure for ${root}:`, error);
    return `Error processing directory "${root}": ${getErrorMessage(error)}`;
  }
}

interface Folder {
  path: string;
  entries: Array<{ label: string; folder?: Folder }>;
  /** Something in it was left out. */
  isCut: boolean;
}

/** Breadth first: the outline of a large project says more than the depths of its first folder. */
async function readTree(
  root: string,
  maxItems: number,
  options: FolderStructureOptions,
): Promise<Folder | undefined> {
  const { ignoredFolders = DEFAULT_IGNORED_FOLDERS } = options;
  const tree: Folder = { path: root, entries: [], isCut: false };
  let count = 0;
  const queue = [tree];
  for (const folder of queue) {
    if (count >= maxItems) {
      folder.isCut = true;
      continue;
    }
    const items = await readFolder(folder.path, options);
    if (!items) {
      if (folder === tree) return undefined;
      continue;
    }
    for (const item of items) {
      if (count >= maxItems) {
        folder.isCut = true;
        break;
      }
      count++;
      if (!item.isDirectory()) {
        folder.entries.push({ label: item.name });
        continue;
      }
      const child: Folder = { path: join(folder.path, item.name), entries: [], isCut: false };
      folder.entries.push({ label: item.name + sep, folder: child });
      if (ignoredFolders.has(item.name)) child.isCut = true;
      else queue.push(child);
    }
  }
  return tree;
}

async function readFolder(
  path: string,
  { fileIncludePattern, fileService, fileFilteringOptions }: FolderStructureOptions,
): Promise<Dirent[] | undefined> {
  let items: Dirent[];
  try {
    items = await readdir(path, { withFileTypes: true });
  } catch {
    return undefined;
  }
  const byPath = new Map(
    items
      .filter(item => item.isDirectory() || fileIncludePattern?.test(item.name) !== false)
      .sort(foldersFirst)
      .map(item => [join(path, item.name) + (item.isDirectory() ? sep : ''), item]),
  );
  const paths = [...byPath.keys()];
  return (fileService?.filterFiles(paths, fileFilteringOptions) ?? paths)
    .map(each => byPath.get(each))
    .filter(item => item !== undefined);
}

function drawTree(folder: Folder, indent: string): string[] {
  const entries = folder.isCut ? [...folder.entries, { label: '...' }] : folder.entries;
  return entries.flatMap((entry, index) => {
    const isLast = index === entries.length - 1;
    const line = `${indent}${isLast ? '└───' : '├───'}${entry.label}`;
    const inner = 'folder' in entry ? entry.folder : undefined;
    return [line, ...(inner ? drawTree(inner, `${indent}${isLast ? '    ' : '│   '}`) : [])];
  });
}

/** Folders tell more when not all fits. Without locale, so that a folder always gives the same text. */
function foldersFirst(one: Dirent, other: Dirent): number {
  const kinds = Number(other.isDirectory()) - Number(one.isDirectory());
  return kinds || (one.name < other.name ? -1 : 1);
}

const DEFAULT_MAX_ITEMS = 200;
const DEFAULT_IGNORED_FOLDERS: ReadonlySet<string> = new Set([
  'node_modules',
  '.git',
  'dist',
  'build',
  'coverage',
  '.venv',
]);

const debugLogger = createDebugLogger('FOLDERS');
