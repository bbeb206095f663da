import { type Dirent, readdirSync, statSync } from 'node:fs';
import { isMisleading } from './misleadingNames.ts';
import { isUnreadableName } from './wildcardExpansion.ts';

type EntryTest = (path: string, entry: Dirent) => boolean;

/**
 * Whether something below a folder passes a test. Also true for a folder that can't be looked through
 * in a moment: it may hold anything. Installed packages are many and hold no secrets of the user, so of
 * these only links and misleading names are tested: a project may have come with them.
 */
export function someBelow(top: string, test: EntryTest): boolean {
  return walk(top, MAX_ENTRIES, (path, entry) => {
    if (test(path, entry)) return true;
    if (!isPackages(entry)) return false;
    const odd = findOddEntries(path);
    return !odd || odd.some(it => test(it.path, it.entry));
  });
}

function walk(top: string, limit: number, test: EntryTest): boolean {
  const folders = [top];
  let count = 0;
  for (const folder of folders) {
    for (const entry of readEntries(folder)) {
      const path = `${folder}/${entry.name}`;
      if (test(path, entry) || ++count > limit) return true;
      // Where it leads, or what lies in it, can't be told.
      if (isUnreadableName(entry.name) && !entry.isFile()) return true;
      if (entry.isDirectory() && !isPackages(entry)) folders.push(path);
    }
  }
  return false;
}

interface OddEntry {
  path: string;
  entry: Dirent;
}

/** Nothing when there are too many packages. They change only when some are installed. */
function findOddEntries(packages: string): OddEntry[] | undefined {
  const changedAt = statSync(packages, { throwIfNoEntry: false })?.ctimeMs;
  const known = knownPackages.get(packages);
  if (known && known.changedAt === changedAt) return known.odd;
  const odd: OddEntry[] = [];
  const isTooMuch = walk(packages, MAX_PACKAGE_ENTRIES, (path, entry) => {
    if (entry.isSymbolicLink() || isMisleading(entry)) odd.push({ path, entry });
    if (!isPackages(entry)) return false;
    const inner = findOddEntries(path);
    odd.push(...(inner ?? []));
    return !inner;
  });
  const found = isTooMuch ? undefined : odd;
  knownPackages.set(packages, { changedAt, odd: found });
  return found;
}

const knownPackages = new Map<
  string,
  { changedAt?: number | undefined; odd?: OddEntry[] | undefined }
>();

function isPackages(entry: Dirent): boolean {
  return entry.name === 'node_modules' && entry.isDirectory();
}

function readEntries(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

const MAX_ENTRIES = 40_000;
const MAX_PACKAGE_ENTRIES = 200_000;
