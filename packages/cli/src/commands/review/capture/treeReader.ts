import { lstatSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { readRegularFile } from '@tarn-code/core/utils/files/regularFile';
import { isResolvedPathWithinDirectory } from '@tarn-code/core/utils/paths/paths';

/** Gives a file of a checkout by its path in the repository, or nothing. */
export type TreeReader = (path: string) => Buffer | undefined;

/** Reads nothing outside of the tree, wherever a link in it leads. */
export function containedWorktreeReader(worktreeRoot: string): TreeReader {
  return path => {
    try {
      const file = join(worktreeRoot, path);
      if (!lstatSync(file).isFile()) return undefined;
      const realRoot = realpathSync.native(worktreeRoot);
      if (!isResolvedPathWithinDirectory(realpathSync.native(file), realRoot)) return undefined;
      return readRegularFile(file);
    } catch {
      return undefined;
    }
  };
}

export function countLines(content: Buffer): number {
  let count = 0;
  for (let at = content.indexOf(LF); at >= 0; at = content.indexOf(LF, at + 1)) count++;
  return content.length === 0 || content.at(-1) === LF ? count : count + 1;
}

const LF = 0x0a;
