/** Unpacks what an extension was fetched as, into a folder that is thrown away when this fails. */

import { existsSync } from 'node:fs';
import { lstat, open, readdir, readlink, rename, rmdir, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { listFolderTree } from '../../utils/files/folderTree.ts';
import { redactUrlCredentials } from '../../utils/network/redactUrl.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { MANIFEST_NAMES } from '../convert/manifestNames.ts';
import { ArchiveCounter, type ArchiveLimits } from './archiveLimits.ts';
import { extractTarArchive } from './tar.ts';
import { extractZipArchive } from './zip.ts';

/**
 * A name ending in `.tgz` has no value of its own here. Its content is passed on as `.tar.gz`.
 */
export type ArchiveSuffix = '.zip' | '.tar.gz';

export interface ExtractionOptions {
  limits?: ArchiveLimits;
  /** Where the name does not tell it. */
  suffix?: ArchiveSuffix;
  /** One of them must lie at the top. */
  manifests?: readonly string[];
  /** Links to files of the same archive may stay links. */
  allowContainedSymlinks?: boolean;
}

/** Afterwards the manifest lies at the root of the folder. The archive stays where it is. */
export async function extractArchiveFile(
  archivePath: string,
  destination: string,
  signal?: AbortSignal,
  options: ExtractionOptions = {},
): Promise<void> {
  signal?.throwIfAborted();
  // Without a given suffix the name alone decides, before the disk is touched. A `.tgz` name
  // passes only when the caller sets `suffix`.
  if (!options.suffix && !/\.(?:zip|tar\.gz)$/i.test(archivePath)) {
    const path = redactUrlCredentials(archivePath);
    throw new Error(`Unsupported archive file for extension install: ${path}`);
  }
  try {
    await extractFile(archivePath, destination, signal, options);
    signal?.throwIfAborted();
    // The order matters: moving the folder's content up changes where relative links lead, so they
    // are checked only in their final place.
    await flattenSingleExtensionDirectory(destination, archivePath, options.manifests);
    if (options.allowContainedSymlinks) await checkLinks(destination, archivePath, options.limits);
    signal?.throwIfAborted();
  } catch (error) {
    // A cancelled run fails with the signal's own reason instead of being reported as a damaged
    // archive.
    signal?.throwIfAborted();
    throw new Error(
      `Extension archive could not be extracted. Make sure it is a valid .zip or .tar.gz file. ${getErrorMessage(error)}`,
      { cause: error },
    );
  }
  // Outside the `try`, so a well-formed archive without a manifest gets its own message and not
  // the one about an invalid file.
  assertExtractedArchiveContainsExtensionSource(destination, options.manifests);
}

export async function extractFile(
  archivePath: string,
  destination: string,
  signal?: AbortSignal,
  options: ExtractionOptions = {},
): Promise<void> {
  // A given suffix wins over the name. The name is lowered first, so `EXT.ZIP` is taken as a zip.
  const name = options.suffix ?? archivePath.toLowerCase();
  if (name.endsWith('.tar.gz')) {
    await extractTarArchive(archivePath, destination, { ...options, signal });
  } else if (name.endsWith('.zip')) {
    await extractZipArchive(archivePath, destination, signal, options.limits);
  } else throw new Error(`Unsupported file extension for extraction: ${archivePath}`);
}

/** Many archives hold one folder that is named after the version. Its content moves up. */
export async function flattenSingleExtensionDirectory(
  destination: string,
  archivePath: string,
  manifests = MANIFEST_NAMES,
): Promise<void> {
  // When the archive was saved in the destination itself, its name is left out, so that it does
  // not count as one of the unpacked entries.
  const own = dirname(resolve(archivePath)) === resolve(destination) ? basename(archivePath) : '';
  const entries = (await readdir(destination, { withFileTypes: true })).filter(
    ({ name }) => name !== own,
  );
  // Up to two entries are allowed, such as the folder and a readme beside it. With three or more
  // nothing moves, and the manifest check that follows in `extractArchiveFile` decides.
  if (hasManifest(destination, manifests) || entries.length > 2) return;
  const folder = entries.find(entry => entry.isDirectory())?.name;
  if (folder === undefined || !hasManifest(join(destination, folder), manifests)) return;
  const inner = await readdir(join(destination, folder));
  // The set also holds the folder's own name and the archive's. `ext/ext` is therefore refused,
  // since the inner entry could not take the place of the folder it lies in. All names are
  // compared before the first rename, so a refusal leaves the tree as it was.
  const present = new Set([...entries.map(({ name }) => name), own]);
  const taken = inner.find(name => present.has(name));
  if (taken !== undefined) {
    throw new Error(
      `Extension archive cannot be flattened because "${taken}" exists at both the archive root and inside "${folder}".`,
    );
  }
  for (const name of inner) await rename(join(destination, folder, name), join(destination, name));
  // `rmdir` removes only an empty folder, so it has to follow the last rename.
  await rmdir(join(destination, folder));
}

export function assertExtractedArchiveContainsExtensionSource(
  destination: string,
  manifests = MANIFEST_NAMES,
): void {
  if (hasManifest(destination, manifests)) return;
  throw new Error(
    `Extension archive is missing a supported extension manifest. Expected one of: ${manifests.join(', ')} at the archive root, or inside a single top-level extension directory.`,
  );
}

function hasManifest(folder: string, manifests: readonly string[]): boolean {
  // `existsSync` follows links, so a manifest that is a link to nothing counts as absent.
  return manifests.some(name => existsSync(join(folder, name)));
}

/** What a link leads to may have moved, and counts once more for whoever follows it. */
async function checkLinks(
  destination: string,
  archivePath: string,
  limits: ArchiveLimits | undefined,
): Promise<void> {
  // This count starts from zero, apart from the one made while unpacking. A 300 MB file and one
  // link to it come to 600 MB here and fail the default limit of 512 MB.
  const counter = new ArchiveCounter(limits);
  for (const entry of await listFolderTree(destination)) {
    const path = join(entry.parentPath, entry.name);
    if (resolve(path) === resolve(archivePath) || entry.isDirectory()) continue;
    if (entry.isSymbolicLink()) {
      const target = await readlink(path);
      // A relative link is read from the folder that holds it, not from the destination.
      const place = resolve(dirname(path), target);
      const isContained = !isAbsolute(target) && isWithinRoot(place, resolve(destination));
      // `lstat` does not follow the target, so a link to a folder or to another link is refused. A
      // missing target makes `lstat` itself throw.
      if (!isContained || !(await lstat(place)).isFile()) {
        throw new Error(`The link ${entry.name} does not lead to a file of the archive.`);
      }
    }
    // `stat` follows links, so a link adds the size of its target.
    counter.addEntry((await stat(path)).size);
  }
}

export function isSupportedArchive(name: string): boolean {
  return /\.(?:zip|tar\.gz|tgz)$/i.test(name);
}

/** By its first bytes: some addresses say nothing of the kind of file. */
export async function getArchiveSuffix(path: string): Promise<ArchiveSuffix | undefined> {
  const file = await open(path, 'r');
  try {
    // The buffer starts zeroed, so a file of fewer than two bytes matches neither mark and gives
    // undefined.
    const { buffer } = await file.read(Buffer.alloc(2), 0, 2, 0);
    if (buffer.toString('latin1') === 'PK') return '.zip';
    return buffer.readUInt16BE(0) === 0x1f8b ? '.tar.gz' : undefined;
  } finally {
    await file.close();
  }
}
