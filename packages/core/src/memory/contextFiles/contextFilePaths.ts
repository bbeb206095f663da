import { existsSync } from 'node:fs';
import { lstat, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import type { FileDiscoveryService } from '../../files/fileDiscoveryService.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage, isNodeError } from '../../utils/errors/errors.ts';
import { isSubpath } from '../../utils/paths/paths.ts';
import { DEFAULT_CONTEXT_FILENAMES, getAllMemoryFilenames } from './contextFileNames.ts';

/**
 * The nearest folder upwards that holds a repository. Below `/tmp` any user of the machine could make one, and what he
 * writes beside it would instruct the agent. As for git, his doesn't count.
 */
export async function findProjectRoot(startDirectory: string): Promise<string | undefined> {
  let directory = resolve(startDirectory);
  const own = await stat(directory).catch(() => undefined);
  const owners = [own?.uid, process.getuid?.(), ROOT];
  for (;;) {
    if (await holdsRepository(directory, owners)) return directory;
    const parent = dirname(directory);
    if (parent === directory) return undefined;
    directory = parent;
  }
}

/**
 * The folder whose files count as the project's. A repository that holds the home folder, as people
 * keep one for their settings, is not the project of everything below it.
 */
export async function findContextRoot(directory: string, userHome: string): Promise<string> {
  const root = await findProjectRoot(directory);
  return root && !isSubpath(root, resolve(userHome)) ? root : resolve(directory);
}

/** The context files that count for several folders: the user's, the extensions', the projects'. */
export async function getMemoryFilePathsInternal(
  workingDirectory: string,
  includeDirectories: readonly string[],
  userHome: string,
  fileService: FileDiscoveryService,
  extensionContextFilePaths: readonly string[] = [],
  isTrusted: boolean,
  isImplicitDiscoveryEnabled = true,
  names: readonly string[] = getAllMemoryFilenames(),
): Promise<string[]> {
  const directories = [
    ...new Set([...includeDirectories, ...(isImplicitDiscoveryEnabled ? [workingDirectory] : [])]),
  ];
  const discover = async (directory: string): Promise<string[]> => [
    ...findContextFiles(
      Storage.getGlobalTarnDir(),
      names.filter(name => IS_TEXT.test(basename(name))),
    ),
    ...extensionContextFilePaths.filter(file => existsSync(file)),
    // An empty name stands for a folder that is no project.
    ...(isTrusted && directory
      ? await findProjectFiles(directory, userHome, fileService, names)
      : []),
  ];
  const paths: string[] = [];
  for (let start = 0; start < directories.length; start += BATCH_SIZE) {
    const batch = directories.slice(start, start + BATCH_SIZE);
    for (const result of await Promise.allSettled(batch.map(discover))) {
      if (result.status === 'fulfilled') paths.push(...result.value);
      else {
        const reason = getErrorMessage(result.reason);
        debugLogger.error(`Error discovering files in directory: ${reason}`);
      }
    }
  }
  return [...new Set(paths)];
}

/** A project chooses the names, and settings and keys lie in the user's folder, too. */
const IS_TEXT = /^[^.]+$|^[^.].*\.(?:md|mdx|markdown|txt)$/i;

/** Of several paths to one file, the first stays. */
export async function dedupeByCanonicalIdentity(paths: readonly string[]): Promise<string[]> {
  const identities = await Promise.all(paths.map(getCanonicalPath));
  return paths.filter((_, index) => identities.indexOf(identities[index] ?? '') === index);
}

export function getCanonicalPath(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}

/** From the root of the project down to the folder. */
async function findProjectFiles(
  directory: string,
  userHome: string,
  fileService: FileDiscoveryService,
  names: readonly string[],
): Promise<string[]> {
  const root = await findContextRoot(directory, userHome);
  const chain = [resolve(directory)];
  while (chain[0] && chain[0] !== root) chain.unshift(dirname(chain[0]));
  return chain
    .flatMap(folder => findContextFiles(folder, names))
    .filter(file => !fileService.shouldIgnoreFile(file, { respectGitIgnore: false }));
}

function findContextFiles(folder: string, names: readonly string[]): string[] {
  const files = names.map(name => join(folder, basename(name))).filter(file => existsSync(file));
  return names === DEFAULT_CONTEXT_FILENAMES ? files.slice(0, 1) : files;
}

async function holdsRepository(
  directory: string,
  owners: ReadonlyArray<number | undefined>,
): Promise<boolean> {
  const path = join(directory, '.git');
  try {
    const status = await lstat(path);
    return (status.isDirectory() || status.isFile()) && owners.includes(status.uid);
  } catch (error) {
    if (!isNodeError(error)) {
      debugLogger.warn(`Non-standard error checking for .git at ${path}: ${String(error)}`);
    } else if (error.code !== 'ENOENT') {
      debugLogger.warn(`Error checking for .git at ${path}: ${error.message}`);
    }
    return false;
  }
}

const ROOT = 0;
const BATCH_SIZE = 10;

const debugLogger = createDebugLogger('CONTEXT_FILES');
