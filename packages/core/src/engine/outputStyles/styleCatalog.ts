import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { TARN_DIR } from '../../config/storage/homeFolder.ts';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import { isSubpath } from '../../utils/paths/paths.ts';
import { BUILT_IN_OUTPUT_STYLES } from './builtInStyles.ts';
import type { OutputStyle } from './outputStyle.ts';
import { parseOutputStyleFile } from './styleFile.ts';

export interface OutputStyleCatalogOptions {
  /** Without it, only built-in styles and those of the user are there. */
  projectRoot?: string;
}

/** All styles to choose from. Of equal names, the project's wins over the user's, and both over ours. */
export async function loadOutputStyleCatalog({
  projectRoot,
}: OutputStyleCatalogOptions = {}): Promise<OutputStyle[]> {
  const userRoot = Storage.getGlobalTarnDir();
  const userFolder = resolve(userRoot, STYLE_FOLDER);
  const projectFolder = projectRoot && resolve(projectRoot, TARN_DIR, STYLE_FOLDER);
  const [project, user] = await Promise.all([
    projectRoot && projectFolder && projectFolder !== userFolder
      ? loadFolder(projectFolder, 'project', projectRoot)
      : [],
    loadFolder(userFolder, 'user', userRoot),
  ]);
  const winners = new Map<string, OutputStyle>();
  for (const style of [...project, ...user, ...BUILT_IN_OUTPUT_STYLES]) {
    const winner = winners.get(style.name.toLowerCase());
    if (!winner) winners.set(style.name.toLowerCase(), style);
    else {
      debugLogger.debug(
        `Output style "${style.name}" (${style.source}) is shadowed by the ${winner.source} style of the same name`,
      );
    }
  }
  const won = new Set(winners.values());
  return [...BUILT_IN_OUTPUT_STYLES, ...user, ...project].filter(style => won.has(style));
}

/**
 * The path to read, unless the file could show the model something from elsewhere: a repository may
 * hold links, and a hard link can't be told from the file itself.
 */
export async function resolveStyleFileToRead(
  file: string,
  source: 'user' | 'project',
  root: string,
): Promise<string | undefined> {
  const skip = (reason: string) => {
    debugLogger.warn(`Skipping output style ${file}: ${reason}`);
    return undefined;
  };
  const status = await (source === 'project' ? lstat(file) : stat(file));
  if (status.isSymbolicLink()) return skip('it is a symlink');
  if (!status.isFile()) return undefined;
  if (status.nlink > 1) return skip('it is a hard link');
  const [realFile, realRoot] = await Promise.all([realpath(file), realpath(root)]);
  return isSubpath(realRoot, realFile) ? realFile : skip(`it resolves outside ${realRoot}`);
}

/** One byte more than allowed tells that the file is too large. */
export async function readBoundedStyleFile(path: string): Promise<Buffer> {
  const buffer = Buffer.alloc(MAX_OUTPUT_STYLE_FILE_BYTES + 1);
  const handle = await openRegularFile(path);
  try {
    let length = 0;
    while (length < buffer.length) {
      const { bytesRead } = await handle.read(buffer, length, buffer.length - length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    return buffer.subarray(0, length);
  } finally {
    await handle.close();
  }
}

export const MAX_OUTPUT_STYLE_FILE_BYTES = 64 * 1_024;

const STYLE_FOLDER = 'output-styles';

async function loadFolder(
  folder: string,
  source: 'user' | 'project',
  root: string,
): Promise<OutputStyle[]> {
  // Most people have no such folder.
  const names = await readdir(folder).catch(() => []);
  const files = names.filter(name => /\.md$/i.test(name)).sort();
  const styles = await Promise.all(files.map(name => loadFile(join(folder, name), source, root)));
  return styles.filter(style => style !== undefined);
}

/** A file that can't be used must not cost the user the other styles. */
async function loadFile(
  file: string,
  source: 'user' | 'project',
  root: string,
): Promise<OutputStyle | undefined> {
  try {
    const path = await resolveStyleFileToRead(file, source, root);
    if (!path) return undefined;
    const bytes = await readBoundedStyleFile(path);
    if (bytes.length > MAX_OUTPUT_STYLE_FILE_BYTES) {
      throw new Error(`the file is larger than ${MAX_OUTPUT_STYLE_FILE_BYTES / 1_024} KB`);
    }
    return parseOutputStyleFile(bytes.toString('utf8'), file, source);
  } catch (error) {
    debugLogger.warn(`Skipping output style ${file}: ${getErrorMessage(error)}`);
    return undefined;
  }
}

const debugLogger = createDebugLogger('OUTPUT_STYLES');
