/*
 * Tells from its path alone which kind of context file a file is. The folders are resolved once,
 * and the returned function compares each file with them, the first match deciding.
 */
import { dirname, join, resolve } from 'node:path';
import { TARN_DIR } from '../../config/storage/homeFolder.ts';
import { Storage } from '../../config/storage/storage.ts';
import { isSubpath } from '../../utils/paths/paths.ts';
import { LOCAL_CONTEXT_FILENAME } from './contextFileNames.ts';

/** Whose instructions a context file holds. */
export type MemoryType = 'extension' | 'user' | 'local' | 'project';

export function createMemoryTypeClassifier(
  userHome: string,
  projectRoot: string | undefined,
  extensionContextFilePaths: readonly string[],
): (filePath: string) => MemoryType {
  const home = resolve(userHome);
  const userFolder = resolve(Storage.getGlobalTarnDir());
  const root = projectRoot && resolve(projectRoot);
  const localFile = root && join(root, TARN_DIR, LOCAL_CONTEXT_FILENAME);
  const extensionFolders = extensionContextFilePaths.map(file => dirname(resolve(file)));

  return filePath => {
    const path = resolve(filePath);
    // An extension folder can lie inside the user's folder or the project, whose checks would then
    // claim its files.
    if (extensionFolders.some(folder => isSubpath(folder, path))) return 'extension';
    if (isSubpath(userFolder, path)) return 'user';
    // This file lies below the root, so the next check would call it project.
    if (path === localFile) return 'local';
    if (root && isSubpath(root, path)) return 'project';
    // Outside all these folders, only a file directly in the home folder is the user's.
    return dirname(path) === home ? 'user' : 'project';
  };
}
