/**
 * Names of files that become other paths on their way from one command to the next. `xargs`, `read` and
 * variables without quotes split them at blanks, and take quotes and backslashes away: below a folder
 * `x ` lies `x /etc/shadow`, and `.\.` becomes the folder above. Others become options.
 */
import { type Dirent, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { findGitFolders } from '../git/gitFolders.ts';
import { mayMeanParent } from './wildcardExpansion.ts';

export function isMisleading(entry: Dirent): boolean {
  return isMisleadingName(entry.name, entry.isDirectory());
}

export function isMisleadingPath(path: string): boolean {
  const names = path.split('/').filter(Boolean);
  return names.some((name, index) => isMisleadingName(name, index < names.length - 1));
}

function isMisleadingName(name: string, hasMoreBehind: boolean): boolean {
  if (!/^[.-]|[\s\\'"]/.test(name)) return false;
  const pieces = name.replace(/[\\'"]/g, '').split(/\s/);
  // `--files0-from=/etc/shadow` is an option with the path of another file.
  if (pieces.some(piece => /^-.*=/.test(piece) || (hasMoreBehind && /^-/.test(piece)))) return true;
  // What follows in the path then begins with a slash.
  if (hasMoreBehind && pieces.at(-1) === '') return true;
  return pieces.some(piece => piece === '..' || mayMeanParent(piece));
}

/**
 * Whether the list of files that git keeps for a folder may hold such a name. They need not be on the
 * disk: a folder may have come with its `.git`.
 */
export function mayIndexMislead(folder: string): boolean {
  return findGitFolders(folder).some(({ path }) => {
    const file = join(path, 'index');
    const size = statSync(file, { throwIfNoEntry: false })?.size;
    if (size === undefined) return false;
    if (size > MAX_INDEX_SIZE) return true;
    const bytes = readFileSync(file);
    // The fourth version, and one in two files, write only parts of the names.
    const isWhole = bytes.length < 8 || (bytes.readUInt32BE(4) < 4 && !bytes.includes('link\0'));
    return !isWhole || MISLEADING_PATH.test(bytes.toString('latin1'));
  });
}

const MAX_INDEX_SIZE = 100_000_000;
/** With enough text behind it that the numbers between the names can't look alike. */
const MISLEADING_PATH =
  /\/(?<=(?:[\s\\'"]|[\s/\\'"]\.[\\'"]*\.[\\'"]*|-[\w-]*=|[\0-\x0f\x80-\x8f][^\0]-[^\0/]*)\/)[ -~]{8}/;
