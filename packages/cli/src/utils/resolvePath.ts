import { expandHomeDir } from '@tarn-code/core/utils/paths/paths';

/** A path from the command line, where no shell may have expanded the home folder. */
export function resolvePath(path: string): string {
  return expandHomeDir(path);
}
