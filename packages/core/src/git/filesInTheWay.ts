/**
 * Files of the user that git does not know, in places for which a commit has some of its own. Git spares new ones, but
 * replaces those that it ignores without a word, such as a `.env` of which there is no other copy.
 */
import { join, posix } from 'node:path';
import { readEntryStatus } from '../utils/files/fileStatus.ts';

/** How git gets there. A merge brings only what has changed, and a rebase applies the own commits anew. */
export type UpdateKind = 'checkout' | 'merge' | 'rebase';

/** What git prints with `-z`. Fails when git does. */
export type ListByGit = (...query: string[]) => Promise<string[]>;

/** By their names below the top of the work tree, in which `list` runs. */
export async function findFilesInTheWay(
  root: string,
  names: readonly string[],
  list: ListByGit,
  { onlyIgnored = false }: { onlyIgnored?: boolean } = {},
): Promise<string[]> {
  const places = [...new Set(names.flatMap(name => findOccupiedPlace(root, name) ?? []))];
  const kind = onlyIgnored ? ['--ignored', '--exclude-standard'] : [];
  const unknown: string[] = [];
  while (places.length > 0) {
    // As many as fit into a command.
    const some = places.splice(0, 200);
    unknown.push(...(await list('ls-files', '--others', ...kind, '-z', '--', ...some)));
  }
  return unknown;
}

/** The files that come with a commit. Of those that the index has, git knows whether they may go. */
export async function listComingFiles(
  commit: string,
  kind: UpdateKind,
  list: ListByGit,
): Promise<string[]> {
  const missing = await list('diff-index', '--cached', '--diff-filter=D', ...NAMES, commit);
  if (kind === 'rebase') {
    // On its way, git makes files that a later commit takes away again.
    return [...missing, ...(await list('log', ...CHANGES, `${commit}..HEAD`))];
  }
  if (kind === 'checkout' || missing.length === 0) return missing;
  // Without a common commit, all of it is new.
  const [base] = await list('merge-base', 'HEAD', commit).catch(() => []);
  if (!base) return missing;
  const changed = new Set(await list('diff-tree', '-r', ...NAMES, base.trim(), commit));
  return missing.filter(name => changed.has(name));
}

const NAMES = ['--name-only', '--no-renames', '-z'];
/** For `git log`: the files that each commit has changed. */
export const CHANGES = ['--no-show-signature', '--format=', '-m', ...NAMES];

/**
 * What stands where a file is to come: something of its name, or a file in place of a folder above it. Git tells of
 * what lies in another repository only by the name of that.
 */
function findOccupiedPlace(root: string, file: string): string | undefined {
  let found: string | undefined;
  for (let place = file; place !== '.'; place = posix.dirname(place)) {
    const status = readEntryStatus(join(root, place));
    const isInTheWay = status && (place === file || !status.isDirectory());
    const isRepository = found !== undefined && readEntryStatus(join(root, place, '.git'));
    if (isInTheWay || isRepository) found = place;
  }
  return found;
}
