import { blankForeignFilters } from '@tarn-code/core/git/strictGit';
import { loadTrustedFolders } from '../../../config/trust/trustedFolders.ts';

/** The variables for git where a step reads files as they are committed. */
export function readFilters(directory: string): Record<string, string> {
  return blankForeignFilters(directory, loadTrustedFolders().isPathTrusted(directory) === true);
}
