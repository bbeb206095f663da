import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { TARN_DIR } from '../../config/storage/homeFolder.ts';
import { Storage } from '../../config/storage/storage.ts';
import { findDefinitionFiles } from '../../files/definitionFiles.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { explainClosedFile, type ReadingSession } from '../../permissions/deniedReads.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import { BUILT_IN_OUTPUT_STYLES } from './builtInStyles.ts';
import type { OutputStyle } from './outputStyle.ts';
import { parseOutputStyleFile } from './styleFile.ts';

export interface OutputStyleCatalogOptions {
  /** Without it, only built-in styles and those of the user are there. */
  projectRoot?: string;
  /** The user has not said yet what he thinks of the project: its styles replace no others. */
  isUndecided?: boolean;
  /** Whether a file must stay away from the model. A link may give it the name of a style. */
  isDenied?: (filePath: string) => boolean;
}

/** The styles of a session's folder, as far as its user trusts it. */
export function describeStyleSources(
  config: ReadingSession & {
    getProjectRoot(): string;
    isTrustedFolder(): boolean | undefined;
  },
): OutputStyleCatalogOptions {
  const isTrusted = config.isTrustedFolder();
  const isDenied = (filePath: string) => explainClosedFile(config, filePath) !== undefined;
  if (isTrusted === false) return { isDenied };
  return { projectRoot: config.getProjectRoot(), isUndecided: isTrusted === undefined, isDenied };
}

/** All styles to choose from. Of equal names, the project's wins over the user's, and both over ours. */
export async function loadOutputStyleCatalog({
  projectRoot,
  isUndecided = false,
  isDenied = () => false,
}: OutputStyleCatalogOptions = {}): Promise<OutputStyle[]> {
  const userFolder = resolve(Storage.getGlobalTarnDir(), STYLE_FOLDER);
  const projectFolder = projectRoot && resolve(projectRoot, TARN_DIR, STYLE_FOLDER);
  const [project, user] = await Promise.all([
    projectRoot && projectFolder && projectFolder !== userFolder
      ? loadFolder(projectFolder, 'project', isDenied, projectRoot)
      : [],
    loadFolder(userFolder, 'user', isDenied),
  ]);
  const winners = new Map<string, OutputStyle>();
  const others = [...user, ...BUILT_IN_OUTPUT_STYLES];
  for (const style of isUndecided ? [...others, ...project] : [...project, ...others]) {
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

/** One byte more than allowed tells that the file is too large. */
async function readBoundedStyleFile(path: string): Promise<Buffer> {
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

const MAX_OUTPUT_STYLE_FILE_BYTES = 64 * 1_024;

const STYLE_FOLDER = 'output-styles';

/** Without a root, links lead wherever the user wants. */
async function loadFolder(
  folder: string,
  source: 'user' | 'project',
  isDenied: (filePath: string) => boolean,
  projectRoot?: string,
): Promise<OutputStyle[]> {
  const files = await findDefinitionFiles(folder, { ending: /\.md$/i, boundary: projectRoot });
  const open = files.filter(({ path }) => !isDenied(path));
  const styles = await Promise.all(open.map(({ path }) => loadFile(path, source)));
  return styles.filter(style => style !== undefined);
}

/** A file that can't be used must not cost the user the other styles. */
async function loadFile(
  file: string,
  source: 'user' | 'project',
): Promise<OutputStyle | undefined> {
  try {
    // It may be a file from elsewhere, which can't be told from the file itself.
    if (source === 'project' && (await stat(file)).nlink > 1) throw new Error('it is a hard link');
    const bytes = await readBoundedStyleFile(file);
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
