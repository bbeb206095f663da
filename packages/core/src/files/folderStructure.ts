import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { allocateTextBudget } from '../engine/scheduler/responseBudget.ts';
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
    const left = describeHidden(tree);
    const lines = [...drawTree(tree, INDENT), ...(left ? [`${INDENT}... and ${left}`] : [])];
    return [`Showing up to ${maxItems} items:`, '', `${root}${sep}`, ...lines].join('\n');
  } catch (error) {
    debugLogger.error(`Error getting folder structure for ${root}:`, error);
    return `Error processing directory "${root}": ${getErrorMessage(error)}`;
  }
}

interface Folder {
  path: string;
  folders: Array<{ name: string; folder: Folder }>;
  files: string[];
  /** What is not shown of it. */
  hidden: { folders: number; files: number };
  isOpened: boolean;
}

/**
 * All folders come before many files of one, the upper ones first: the outline of a project says more
 * than a hundred names that are alike. What room is left, the folders share for their files.
 */
async function readTree(
  root: string,
  maxItems: number,
  options: FolderStructureOptions,
): Promise<Folder | undefined> {
  const { ignoredFolders = DEFAULT_IGNORED_FOLDERS } = options;
  const tree = createFolder(root);
  const opened: Folder[] = [];
  // Read side by side: a session waits for the outline before it asks the model.
  const queue: Array<{ folder: Folder; reading: Promise<Dirent[] | undefined> }> = [];
  const open = (folder: Folder) => {
    const reading = readFolder(folder.path, options);
    // The first failure ends the loop, and the others would count as unhandled.
    reading.catch(() => {});
    queue.push({ folder, reading });
  };
  open(tree);
  let folderCount = 0;
  for (const { folder, reading } of queue) {
    const items = await reading;
    if (!items && folder === tree) return undefined;
    folder.isOpened = true;
    opened.push(folder);
    for (const item of items ?? []) {
      if (!item.isDirectory()) {
        folder.files.push(item.name);
        continue;
      }
      // Some room is left for files in any case.
      if (folderCount >= maxItems * MAX_FOLDER_SHARE) {
        folder.hidden.folders++;
        continue;
      }
      folderCount++;
      const child = createFolder(join(folder.path, item.name));
      folder.folders.push({ name: item.name, folder: child });
      if (!ignoredFolders.has(item.name)) open(child);
    }
  }
  // What lies right below the root says most about a project.
  const room = maxItems - folderCount;
  const rootShare = Math.min(tree.files.length, Math.ceil(room / 2));
  tree.hidden.files = tree.files.splice(rootShare).length;
  const others = opened.filter(folder => folder !== tree);
  const isAside = ({ path }: Folder) =>
    path
      .slice(root.length)
      .split(sep)
      .some(name => ASIDE.has(name.toLowerCase()));
  const left = shareRoom(
    others.filter(folder => !isAside(folder)),
    room - rootShare,
  );
  shareRoom(others.filter(isAside), left);
  return tree;
}

/** Gives what is left of it. A few names of many say less than their number, so it is all of them or none. */
function shareRoom(folders: readonly Folder[], room: number): number {
  const counts = folders.map(({ files }) => files.length);
  const shares = allocateTextBudget(counts, room);
  let left = room;
  for (const [index, folder] of folders.entries()) {
    if (folder.files.length <= (shares[index] ?? 0)) left -= folder.files.length;
    else folder.hidden.files = folder.files.splice(0).length;
  }
  return left;
}

function createFolder(path: string): Folder {
  return { path, folders: [], files: [], hidden: { folders: 0, files: 0 }, isOpened: false };
}

async function readFolder(
  path: string,
  { fileIncludePattern, fileService, fileFilteringOptions }: FolderStructureOptions,
): Promise<Dirent[] | undefined> {
  const items = await readdir(path, { withFileTypes: true }).catch(() => undefined);
  if (!items) return undefined;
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

/** It goes out with every request, so blanks do in place of lines. */
function drawTree({ folders, files }: Folder, indent: string): string[] {
  return [
    ...folders.flatMap(({ name, folder }) => {
      const left = folder.isOpened ? describeHidden(folder) : '...';
      const label = `${indent}${name}${sep}${left && ` (${left})`}`;
      return [label, ...drawTree(folder, indent + INDENT)];
    }),
    ...files.map(name => indent + name),
  ];
}

function describeHidden({ hidden }: Folder): string {
  return Object.entries(hidden)
    .filter(([, count]) => count > 0)
    .map(([kind, count]) => {
      const isPart = kind === 'folders';
      return `${count} ${isPart ? 'more ' : ''}${count === 1 ? kind.slice(0, -1) : kind}`;
    })
    .join(', ');
}

/** Folders first. Without locale, so that a folder always gives the same text. */
function foldersFirst(one: Dirent, other: Dirent): number {
  const kinds = Number(other.isDirectory()) - Number(one.isDirectory());
  return kinds || (one.name < other.name ? -1 : 1);
}

const INDENT = '  ';
const DEFAULT_MAX_ITEMS = 200;
const MAX_FOLDER_SHARE = 2 / 3;
/** Who asks about a project wants to know its sources first. */
const ASIDE: ReadonlySet<string> = new Set([
  '__tests__',
  'assets',
  'doc',
  'docs',
  'e2e',
  'examples',
  'fixtures',
  'locales',
  'public',
  'test',
  'tests',
  'vendor',
]);
const DEFAULT_IGNORED_FOLDERS: ReadonlySet<string> = new Set([
  'node_modules',
  '.git',
  'dist',
  'build',
  'coverage',
  '.venv',
]);

const debugLogger = createDebugLogger('FOLDERS');
