import { homedir } from 'node:os';
import { join } from 'node:path';
import { TARN_DIR } from '../../config/storage/homeFolder.ts';
import { Storage } from '../../config/storage/storage.ts';
import type { FileDiscoveryService } from '../../files/fileDiscoveryService.ts';
import { isSubpath } from '../../utils/paths/paths.ts';
import { getAllMemoryFilenames, LOCAL_CONTEXT_FILENAME } from './contextFileNames.ts';
import {
  dedupeByCanonicalIdentity,
  findContextRoot,
  getMemoryFilePathsInternal,
} from './contextFilePaths.ts';
import { ContextReader, type InstructionsLoadedOptions } from './contextReader.ts';
import { type ContextItem, concatenateInstructions } from './framing.ts';
import { createMemoryTypeClassifier } from './memoryTypes.ts';
import { loadRules, type RuleFile } from './rules.ts';

export interface HierarchicalMemory {
  /** Context files and the rules that always count, framed. */
  content: string;
  fileCount: number;
  ruleCount: number;
  conditionalRules: RuleFile[];
  /** Where the globs of the rules begin. */
  projectRoot: string;
}

export interface ContextLoadOptions extends InstructionsLoadedOptions {
  /** The names of context files; else those that this process uses. */
  fileNames?: readonly string[];
  /** False: only the extra folders are read, not the working folder. */
  implicitDiscovery?: boolean;
  userHome?: string;
  /** Whether a file must stay away from the model. Asked only for those that are there. */
  isDenied?: (filePath: string, isImported?: boolean) => boolean;
  /** Told of a file that is left out, because all together would have more than a megabyte. */
  onTooLong?: (filePath: string) => void;
}

/**
 * Reads the standing instructions of user and project. The nearest come last, where they weigh most.
 * An empty working folder is no project. Nothing here fails because of a single file.
 */
export async function loadServerHierarchicalMemory(
  workingDirectory: string,
  extraDirectories: readonly string[],
  fileService: FileDiscoveryService,
  extensionContextFilePaths: readonly string[],
  isTrusted: boolean,
  importFormat: 'tree' | 'flat' = 'tree',
  ruleExcludes: readonly string[] = [],
  options: ContextLoadOptions = {},
): Promise<HierarchicalMemory> {
  const { userHome = homedir(), implicitDiscovery = true, isDenied = () => false } = options;
  const { onTooLong = () => {} } = options;
  const projectRoot = workingDirectory ? await findContextRoot(workingDirectory, userHome) : '';
  const found = await getMemoryFilePathsInternal(
    workingDirectory,
    extraDirectories,
    userHome,
    fileService,
    extensionContextFilePaths,
    isTrusted,
    implicitDiscovery,
    options.fileNames ?? getAllMemoryFilenames(),
  );
  const userFolder = Storage.getGlobalTarnDir();
  const classify = createMemoryTypeClassifier(
    userHome,
    projectRoot || undefined,
    extensionContextFilePaths,
  );
  const readsProject = projectRoot !== '' && isTrusted && implicitDiscovery;
  const orderOf = (file: string) => {
    const type = classify(file);
    if (type === 'user' || type === 'extension') return type === 'user' ? 0 : 1;
    return projectRoot && isSubpath(projectRoot, file) ? 2 : 3;
  };
  const files = [
    ...[join(userFolder, OUTPUT_LANGUAGE_FILE), ...found].sort(
      (one, other) => orderOf(one) - orderOf(other),
    ),
    ...(readsProject ? [join(projectRoot, TARN_DIR, LOCAL_CONTEXT_FILENAME)] : []),
  ];

  const reader = new ContextReader({
    projectRoot,
    userHome,
    fileService,
    classify,
    isDenied,
    onTooLong,
    options,
  });
  const items: ContextItem[] = [];
  for (const file of await dedupeByCanonicalIdentity(files)) {
    items.push(...(await reader.readWithImports(file, importFormat)));
  }
  const displayDirectory = workingDirectory || userFolder;
  const rules = await loadRules(projectRoot || userFolder, readsProject, ruleExcludes, isDenied);
  return {
    content: [concatenateInstructions(items, displayDirectory), rules.content]
      .filter(Boolean)
      .join('\n\n'),
    fileCount: items.length,
    ruleCount: rules.ruleCount,
    conditionalRules: rules.conditionalRules,
    projectRoot: projectRoot || userFolder,
  };
}

/** Written from the user's settings. */
const OUTPUT_LANGUAGE_FILE = 'output-language.md';
