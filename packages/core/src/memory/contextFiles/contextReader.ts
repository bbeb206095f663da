import { dirname } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import type { FileDiscoveryService } from '../../files/fileDiscoveryService.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { readRegularFile } from '../../utils/files/regularFile.ts';
import { isSubpath } from '../../utils/paths/paths.ts';
import { normalizeContent } from '../../utils/text/sanitizeText.ts';
import { findContextRoot, getCanonicalPath } from './contextFilePaths.ts';
import type { ContextItem } from './framing.ts';
import { expandImports, type ImportedFile } from './imports.ts';
import type { MemoryType } from './memoryTypes.ts';

/** Told for each file that was read. */
export interface InstructionsLoadedNotice {
  filePath: string;
  memoryType: MemoryType;
  loadReason: 'session_start' | 'import' | 'refresh';
  /** The context file at the beginning of a chain of imports, and the one that holds the reference. */
  triggerFilePath?: string;
  parentFilePath?: string;
}

export interface InstructionsLoadedOptions {
  loadReason?: 'session_start' | 'refresh';
  onInstructionsLoaded?: (notice: InstructionsLoadedNotice) => unknown;
}

interface ReaderSetting {
  /** Empty without a project. */
  projectRoot: string;
  userHome: string;
  fileService: FileDiscoveryService;
  classify: (filePath: string) => MemoryType;
  isDenied: (filePath: string, isImported: boolean) => boolean;
  onTooLong: (filePath: string) => void;
  options: InstructionsLoadedOptions;
}

/**
 * Reads the context files of one load, each file once and all within one limit. What a file may
 * import ends with its own tree: a cloned project must not bring the user's other files to a model.
 */
export class ContextReader {
  private readonly setting: ReaderSetting;
  private readonly seen = new Set<string>();
  private remainingFiles = MAX_FILES;
  private remainingBytes = MAX_BYTES;
  private remainingImports = MAX_IMPORTS;

  constructor(setting: ReaderSetting) {
    this.setting = setting;
  }

  /** The file, and with `flat` those it imports behind it. Nothing for a file that can't be read. */
  async readWithImports(path: string, format: 'tree' | 'flat'): Promise<ContextItem[]> {
    const { classify, options } = this.setting;
    const trees = await this.findTrees(path);
    const isProjectFile = !['user', 'extension'].includes(classify(path));
    // A link in a repository reaches as far as an import. The user's own links are theirs.
    const file = await this.read(path, isProjectFile ? trees : undefined);
    if (!file) return [];
    await this.notify({ filePath: path, loadReason: options.loadReason ?? 'session_start' });

    const read = async (imported: string, parent: string): Promise<ImportedFile | undefined> => {
      if (this.remainingImports === 0) return undefined;
      this.remainingImports--;
      const found = await this.read(imported, trees, true);
      if (found) {
        await this.notify({
          filePath: imported,
          loadReason: 'import',
          triggerFilePath: path,
          parentFilePath: parent,
        });
      }
      return found;
    };
    const { content, imported } = await expandImports(file, { format, read });
    return [{ filePath: path, content }, ...imported];
  }

  /** The real folders from which the file may import. */
  private async findTrees(path: string): Promise<string[]> {
    const { classify, projectRoot, userHome } = this.setting;
    const type = classify(path);
    if (type === 'extension') return [await getCanonicalPath(dirname(path))];
    if (type === 'user') {
      // Who keeps the file elsewhere and links to it has the rest there as well.
      const folders = [Storage.getGlobalTarnDir(), dirname(await getCanonicalPath(path))];
      return Promise.all(folders.map(getCanonicalPath));
    }
    const isInProject = projectRoot && isSubpath(projectRoot, path);
    const root = isInProject ? projectRoot : await findContextRoot(dirname(path), userHome);
    return [await getCanonicalPath(root)];
  }

  private async read(
    path: string,
    trees: readonly string[] | undefined,
    isImported = false,
  ): Promise<ImportedFile | undefined> {
    const realPath = await getCanonicalPath(path);
    if (this.seen.has(realPath)) return undefined;
    if (trees && !(await this.isWithin(trees, realPath))) {
      debugLogger.warn(`Context file ${path} lies outside of its project and is left out.`);
      return undefined;
    }
    if (this.setting.fileService.shouldIgnoreFile(path, { respectGitIgnore: false })) {
      return undefined;
    }
    const content = await this.readText(realPath);
    if (content === undefined || this.setting.isDenied(path, isImported)) return undefined;
    this.seen.add(realPath);
    return { filePath: path, content };
  }

  private async isWithin(trees: readonly string[], realPath: string): Promise<boolean> {
    const tree = trees.find(each => isSubpath(each, realPath));
    if (!tree) return false;
    // The user's folder may lie inside a project's; it stays the user's.
    const userFolder = await getCanonicalPath(Storage.getGlobalTarnDir());
    return isSubpath(userFolder, tree) || !isSubpath(userFolder, realPath);
  }

  private async readText(path: string): Promise<string | undefined> {
    try {
      if (this.remainingFiles === 0) throw new Error('there are too many context files');
      const bytes = readRegularFile(path, this.remainingBytes);
      if (bytes.includes(0)) return undefined;
      this.remainingFiles--;
      this.remainingBytes -= bytes.length;
      return hideUsedKeys(normalizeContent(bytes.toString('utf8')));
    } catch (error) {
      if (hasErrorCode(error, 'EFBIG')) this.setting.onTooLong(path);
      if (!hasErrorCode(error, 'ENOENT')) {
        debugLogger.warn(`Failed to read context file ${path}: ${getErrorMessage(error)}`);
      }
      return undefined;
    }
  }

  private async notify(notice: Omit<InstructionsLoadedNotice, 'memoryType'>): Promise<void> {
    const { classify, options } = this.setting;
    try {
      await options.onInstructionsLoaded?.({ ...notice, memoryType: classify(notice.filePath) });
    } catch (error) {
      debugLogger.warn(`An InstructionsLoaded hook failed: ${getErrorMessage(error)}`);
    }
  }
}

const MAX_FILES = 200;
const MAX_BYTES = 1_024 * 1_024;
/** Most of what looks like a reference names no file. */
const MAX_IMPORTS = 5_000;

const debugLogger = createDebugLogger('CONTEXT_FILES');
