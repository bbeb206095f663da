/** An archive comes from outside: nothing in it may reach beyond the folder into which it is unpacked. */

import { spawn } from 'node:child_process';
import { mkdir, realpath, rm } from 'node:fs/promises';
import { isAbsolute, join, posix, relative, resolve, win32 } from 'node:path';
import { ArchiveCounter } from '@tarn-code/core/extensions/archive/archiveLimits';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { listFolderTree } from '@tarn-code/core/utils/files/folderTree';
import { isSamePathOrInside, isWindowsTarget } from './installation.ts';

export async function extractArchive(
  archive: string,
  destination: string,
  target: string,
): Promise<void> {
  await mkdir(destination, { recursive: true });
  // Later checks compare resolved paths with this one. If a link led to the destination, an
  // unresolved root would make good entries look as if they lay outside.
  const root = await realpath(destination);
  if (isWindowsTarget(target)) {
    await expandArchive(archive, root);
    // Expand-Archive runs without a filter of ours, so everything it wrote is looked at. With tar
    // the paths were filtered beforehand, and just the links need a second look.
    return await validateExtractedPaths(root, false);
  }
  await extractTar(archive, root);
  await validateExtractedPaths(root, true);
}

async function extractTar(archive: string, root: string): Promise<void> {
  const { extract } = await import('tar');
  const counter = new ArchiveCounter(LIMITS);
  let excess: unknown;
  // Runs for an entry before its content is written, and counts the size that the header claims.
  // An error from the counter is kept rather than thrown, and from then on all further entries are
  // refused.
  const isWanted = (path: string, entry: { size?: number }) => {
    try {
      counter.addEntry(entry.size ?? 0);
    } catch (error) {
      excess = error;
    }
    return excess === undefined && isSafeTarEntry(path, entry, root);
  };
  const options = { file: archive, cwd: root, preservePaths: false, strict: true };
  try {
    await extract({ ...options, filter: isWanted });
    // Refused entries do not make extract fail, so the kept error has to be thrown here.
    if (excess) throw excess;
  } catch (error) {
    // Files that were begun still arrive for a moment. Why it failed matters more.
    await rm(root, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
    // Once a limit is exceeded, that is the reason to report, even if tar failed with another
    // error afterwards.
    throw excess ?? error;
  }
}

/** Several times of what a release has. */
const LIMITS = { maxBytes: 2 * 1024 ** 3, maxEntries: 50_000 };

/** What stands in the header of an entry. */
export interface TarEntry {
  type?: string;
  linkpath?: string;
}

/** Entries that are not safe are left out. */
export function isSafeTarEntry(path: string, entry: object, destination: string): boolean {
  const { type, linkpath }: TarEntry = entry;
  if (!isSafeEntryPath(path)) return false;
  if (type === 'SymbolicLink') {
    return Boolean(linkpath) && isSafeTarLinkTarget(path, linkpath ?? '', destination);
  }
  // Hard links, devices and pipes end here with false.
  return type === 'File' || type === 'OldFile' || type === 'Directory';
}

function isSafeEntryPath(path: string): boolean {
  if (posix.isAbsolute(path) || win32.isAbsolute(path) || path.includes('\0')) return false;
  // The search for .. uses the path as written, since normalizing would hide it: tarn/../x would
  // become x. A path such as ./ has no pieces left and is refused too.
  return !path.split(/[\\/]/).includes('..') && splitEntryPath(path).length > 0;
}

/** A link may lead only to what lies in the archive's own top folder. */
export function isSafeTarLinkTarget(
  path: string,
  linkTarget: string,
  destination: string,
): boolean {
  if (posix.isAbsolute(linkTarget) || win32.isAbsolute(linkTarget)) return false;
  const pieces = splitEntryPath(path);
  const [root] = pieces;
  if (root === undefined) return false;
  // A target counts from the folder that holds the link. For tarn/bin with target lib this gives
  // tarn/lib, which is inside; for tarn/up with ../.. it gives the parent of the destination,
  // which is not. This is a calculation on text, so links that lead through other links are left
  // to validateExtractedPaths.
  const resolved = resolve(destination, ...pieces.slice(0, -1), linkTarget.replaceAll('\\', '/'));
  return isSamePathOrInside(resolved, join(destination, root));
}

/**
 * Gives the names along a path with either kind of slash: ./tarn//lib/ becomes tarn and lib.
 */
function splitEntryPath(path: string): string[] {
  return posix
    .normalize(path.replaceAll('\\', '/'))
    .split('/')
    .filter(piece => piece !== '' && piece !== '.');
}

/** Looks again at what has arrived on the disk. Deletes all of it when something leads out. */
export async function validateExtractedPaths(
  destination: string,
  symbolicLinksOnly: boolean,
): Promise<void> {
  const entries = await listFolderTree(destination);
  for (const entry of entries) {
    if (symbolicLinksOnly && !entry.isSymbolicLink()) continue;
    const path = join(entry.parentPath, entry.name);
    const name = relative(destination, path);
    const fault = await findFault(path, name, destination);
    if (!fault) continue;
    // Deleted before the error goes out, so a caller that catches it finds no partly checked
    // folder.
    await rm(destination, { recursive: true, force: true });
    throw new Error(fault);
  }
}

async function findFault(
  path: string,
  name: string,
  destination: string,
): Promise<string | undefined> {
  // Returns the fault as text, or undefined if there is none. realpath follows whole chains of
  // links, and it throws for a link to nothing, which thus counts as a fault as well.
  try {
    const resolved = await realpath(path);
    if (isAbsolute(resolved) && isSamePathOrInside(resolved, destination)) return undefined;
    return `Path traversal detected in archive: ${name} resolves to ${resolved}`;
  } catch (error) {
    return `Invalid archive entry: ${name} could not be resolved (${getErrorMessage(error)})`;
  }
}

function expandArchive(archive: string, destination: string): Promise<void> {
  const command = getExpandCommand(archive, destination);
  return new Promise((done, reject) => {
    const child = spawn('powershell.exe', ['-NoProfile', '-Command', command], {
      stdio: 'ignore',
      windowsHide: true,
    });
    child.once('error', reject);
    // The output of PowerShell is ignored, so the exit code is all that an error can tell.
    child.once('exit', code =>
      code === 0 ? done() : reject(new Error(`Expand-Archive exited with code ${code}`)),
    );
  });
}

export function getExpandCommand(archive: string, destination: string): string {
  return `Expand-Archive -Path ${quote(archive)} -DestinationPath ${quote(destination)} -Force`;
}

/** PowerShell takes several characters for a single quote. */
function quote(path: string): string {
  // Inside single quotes PowerShell reads a doubled quote as one character, so it's becomes
  // 'it''s'. Each kind is doubled as itself, which keeps the path unchanged.
  return `'${path.replace(/['‘’‚‛]/g, '$&$&')}'`;
}
