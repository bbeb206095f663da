/** Where a command may write a file: inside of the working folder, also when links are followed. */
import { realpath } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { isWithinRoot } from '@tarn-code/core/utils/paths/pathContainment';
import { t } from '../../i18n/translate.ts';

/**
 * Outcome of resolving paths by text alone. The two validate functions below take resolvedCwd and
 * outputDir from it and check them against the disk.
 */
export interface ExportTarget {
  filepath: string;
  outputDir: string;
  /** What the user is shown. */
  displayPath: string;
  resolvedCwd: string;
  outputDirKind: 'default' | 'custom';
  /** By its name alone. */
  isInsideCwd: boolean;
}

/**
 * Works on path text only and never touches the disk, so a link that leads out of the working
 * folder is not noticed here. With cwd `/work`, args ` out ` and filename `a.md`, filepath is
 * `/work/out/a.md` and displayPath is `out/a.md`.
 */
export function resolveExportTarget(cwd: string, args: string, filename: string): ExportTarget {
  const argument = args.trim();
  const resolvedCwd = resolve(cwd);
  const outputDir = resolve(resolvedCwd, argument);
  // An argument such as `.` resolves to the working folder itself and counts as default, so the
  // user is shown the bare filename.
  const isCustom = argument !== '' && outputDir !== resolvedCwd;
  return {
    filepath: join(outputDir, filename),
    outputDir,
    resolvedCwd,
    displayPath: isCustom ? join(argument, filename) : filename,
    outputDirKind: isCustom ? 'custom' : 'default',
    isInsideCwd: isWithinRoot(outputDir, resolvedCwd),
  };
}

export function describeOutsideCwd(): string {
  return t('Exports can only be written inside of the working folder');
}

/** For a folder that may not exist yet. Gives what is wrong with it. */
export async function validateExistingExportParentWithinCwd({
  resolvedCwd,
  outputDir,
}: ExportTarget): Promise<string | undefined> {
  logger.debug(
    'Validating existing export parent realpath:',
    describeFolder(resolvedCwd, outputDir),
  );
  // Both sides have their links resolved before they are compared. If the working folder is itself
  // reached through a link, a resolved parent would not match the unresolved root.
  const root = await resolveCwd(resolvedCwd);
  const parent = await resolveNearestExisting(resolvedCwd, outputDir);
  if (isWithinRoot(parent, root)) return undefined;
  logger.warn('Existing export parent escaped cwd:', parent);
  return `${describeOutsideCwd()} (parent path resolves outside cwd via symlink; ${describeFolder(resolvedCwd, outputDir)})`;
}

/** For a folder that exists. */
export async function validateExportTargetWithinCwd({
  resolvedCwd,
  outputDir,
}: ExportTarget): Promise<string | undefined> {
  const place = describeFolder(resolvedCwd, outputDir);
  logger.debug('Validating export target realpath:', place);
  try {
    // Either path may be the one that is missing; the catch below doesn't tell them apart.
    const [root, folder] = await Promise.all([realpath(resolvedCwd), realpath(outputDir)]);
    if (isWithinRoot(folder, root)) return undefined;
    logger.warn('Export target realpath escaped cwd:', folder);
    return `${describeOutsideCwd()} (target path resolves outside cwd via symlink; ${place})`;
  } catch (error) {
    // Only a missing path becomes a message for the user. Other failures, such as denied access,
    // are thrown to the caller.
    if (!hasErrorCode(error, 'ENOENT')) throw error;
    logger.warn('Export target realpath validation failed: missing path', place);
    return `Export target directory is not accessible (path does not exist; ${place}).`;
  }
}

async function resolveCwd(cwd: string): Promise<string> {
  try {
    return await realpath(cwd);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) throw new Error(describeMissingCwd());
    throw error;
  }
}

/**
 * Climbs from the folder towards cwd until realpath succeeds. If only `/work` exists, `/work/a/b`
 * and `/work/a` fail with ENOENT, and `/work` gives the answer.
 */
async function resolveNearestExisting(cwd: string, folder: string): Promise<string> {
  for (let current = folder; isWithinRoot(current, cwd); current = dirname(current)) {
    logger.debug('Resolving nearest existing export parent:', current);
    try {
      const found = await realpath(current);
      logger.debug('Resolved nearest existing export parent:', found);
      return found;
    } catch (error) {
      // Only a missing folder justifies going one level up. Going on after another error would
      // skip a folder that exists but can't be checked.
      if (!hasErrorCode(error, 'ENOENT')) {
        logger.warn('Failed to resolve existing export parent:', current, getErrorMessage(error));
        throw error;
      }
    }
    // The dirname of a filesystem root is that root again, so without this stop the loop could run
    // forever when cwd is the root.
    if (dirname(current) === current) break;
  }
  throw new Error(describeMissingCwd());
}

function describeMissingCwd(): string {
  return t('The working folder does not exist any more.');
}

function describeFolder(cwd: string, folder: string): string {
  // The relative path between equal folders is empty, hence the dot.
  return `target: ${relative(cwd, folder) || '.'}`;
}

const logger = createDebugLogger('EXPORT');
