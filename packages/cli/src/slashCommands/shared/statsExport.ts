/** Writes figures of use into a file of the working folder, and nowhere else. */
import { existsSync } from 'node:fs';
import { lstat, mkdir, realpath } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isWithinRoot } from '@tarn-code/core/utils/paths/pathContainment';
import { realpathNearestExistingAsync } from '@tarn-code/core/utils/paths/symlinks';
import { t } from '../../i18n/translate.ts';

/** Gives the path that was written. */
export async function writeStatsExport(cwd: string, file: string, text: string): Promise<string> {
  const root = resolve(cwd);
  // An absolute file name replaces the root here, which is why the result still has to be compared
  // with the root.
  const target = resolve(root, file);
  const folder = dirname(target);
  // Compares the paths as written, before the disk is touched. The root itself is refused because
  // it is a folder.
  if (target === root || !isWithinRoot(target, root)) throw createPathError();
  // As it has to be once the missing folders are made.
  const expected = await realpathNearestExistingAsync(folder);
  // Compares the paths with links resolved: a folder "out" that links elsewhere passes the check
  // above but fails here. It must come before mkdir, or folders could be made outside of the root.
  if (!isWithinRoot(expected, await realpath(root))) throw createPathError();
  await mkdir(folder, { recursive: true });
  await validateStatsExportDirectoryIdentity(root, folder, expected);
  await validateStatsExportFileTarget(target);
  // Has to run before the write, since afterwards the former text could no longer be compared.
  assertNothingLost(target, text);
  await atomicWriteFile(target, text, { mode: 0o600, noFollow: true });
  await validateStatsExportFinalFile(root, target);
  return target;
}

/** Older figures begin with the same line. */
function assertNothingLost(path: string, text: string): void {
  // A missing file counts as an empty one and, like a file of nothing but white space, may be
  // filled.
  const present = existsSync(path) ? readRegularText(path) : '';
  // For the text "a,b\n1,2\n" the heading is "a,b". A file starting with "a,b\n" is replaced,
  // while "mine" or "a,bc\n" is kept and the export fails.
  const [heading = ''] = text.split('\n', 1);
  if (present.trim() === '' || present.startsWith(`${heading}\n`)) return;
  throw new Error(
    t('{{path}} holds something else and was not replaced. Name another file.', { path }),
  );
}

export async function validateStatsExportFileTarget(path: string): Promise<void> {
  try {
    // lstat looks at the link and not at what it points to, so a linked file is refused even if
    // its target is a regular file.
    if (!(await lstat(path)).isFile()) throw createPathError();
  } catch (error) {
    // Before the write a missing file is the normal case; other errors are passed on.
    if (!hasErrorCode(error, 'ENOENT')) throw error;
  }
}

/**
 * Looks at the path again after the write. Here a missing file is a failure, unlike in the check
 * before the write.
 */
export async function validateStatsExportFinalFile(cwd: string, path: string): Promise<void> {
  const stats = await lstat(path).catch(error => {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
    throw new Error(t('The exported file is missing: {{path}}', { path }));
  });
  if (!stats.isFile()) throw createPathError();
  const [root, file] = await Promise.all([realpath(cwd), realpath(path)]);
  if (!isWithinRoot(file, root)) throw createPathError();
}

/** A folder can have become a link since it was looked at. */
export async function validateStatsExportDirectoryIdentity(
  cwd: string,
  folder: string,
  expected: string,
): Promise<void> {
  // Both sides are resolved, because the working folder may itself be reached through a link and
  // would then not match the real path of the folder.
  const [root, actual] = await Promise.all([realpath(cwd), realpath(folder)]);
  if (!isWithinRoot(actual, root) || actual !== expected) throw createPathError();
}

function createPathError(): Error {
  return new Error(t('Figures can only be written to a file inside of the working folder.'));
}
