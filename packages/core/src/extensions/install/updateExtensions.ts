/*
 * Compares what was recorded at install time with what the source offers now.
 * `checkForExtensionUpdate` picks the question by the type of the source: remote ones are compared
 * by revision, a local folder by the version in its manifest or marketplace.
 * `checkForAllExtensionUpdates` runs this for many extensions at once and reports through a
 * callback, turning a failed check into a state of its own.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ExtensionRecord, InstallMetadata } from '../extensionRecord.ts';
import { MANIFEST_FILE, readManifest } from '../manifest.ts';
import { findGitHubRelease } from '../sources/githubReleases.ts';
import { findRemoteCommit } from '../sources/gitSource.ts';
import { readLocalMarketplace } from '../sources/marketplace.ts';
import { findNpmPackage, type RegistryOptions } from '../sources/npmRegistry.ts';

export const ExtensionUpdateState = {
  CHECKING: 'checking for updates',
  UP_TO_DATE: 'up to date',
  UPDATE_AVAILABLE: 'update available',
  NOT_UPDATABLE: 'not updatable',
  ERROR: 'error',
} as const;
/**
 * Shares its name with the object, so one import serves as value and as type.
 */
export type ExtensionUpdateState = (typeof ExtensionUpdateState)[keyof typeof ExtensionUpdateState];

/** Asks the source without bringing anything here. */
export async function checkForExtensionUpdate(
  { installMetadata, version }: ExtensionRecord,
  options: RegistryOptions,
): Promise<ExtensionUpdateState> {
  const { externalContent, ref } = installMetadata ?? {};
  // When a marketplace led to content elsewhere, that place is asked instead of the marketplace.
  // The `ref` still comes from the outer metadata.
  const { type, source, revision } = externalContent ?? installMetadata ?? {};
  if (!installMetadata || !source) return ExtensionUpdateState.NOT_UPDATABLE;
  // No answer counts as up to date. With `v1` installed, `v2` is an update, and so is any answer
  // when no revision was recorded.
  const judge = (newest: string | undefined) =>
    newest !== undefined && newest !== revision
      ? ExtensionUpdateState.UPDATE_AVAILABLE
      : ExtensionUpdateState.UP_TO_DATE;
  switch (type) {
    case 'git':
      return judge(await findRemoteCommit(source, ref));
    case 'github-release':
      return judge((await findGitHubRelease(source, ref, options.signal))?.tag);
    case 'npm':
      return judge((await findNpmPackage(source, options)).version);
    case 'local': {
      const newest = await readLocalVersion(installMetadata);
      if (newest === undefined) return ExtensionUpdateState.NOT_UPDATABLE;
      // Any difference counts, a lower version too.
      return newest === version
        ? ExtensionUpdateState.UP_TO_DATE
        : ExtensionUpdateState.UPDATE_AVAILABLE;
    }
    // Linked folders and snapshots end here, among others.
    default:
      return ExtensionUpdateState.NOT_UPDATABLE;
  }
}

/** Tells the state of each as soon as it is known. */
export async function checkForAllExtensionUpdates(
  extensions: readonly ExtensionRecord[],
  tell: (name: string, state: ExtensionUpdateState) => void,
  options: RegistryOptions,
): Promise<void> {
  await Promise.all(
    extensions.map(async extension => {
      const { name, installMetadata } = extension;
      if (installMetadata) tell(name, ExtensionUpdateState.CHECKING);
      // Caught for each extension, so that one unreachable source does not reject the whole
      // `Promise.all`.
      const state = await checkForExtensionUpdate(extension, options).catch(error => {
        log.warn(`Nobody knows whether there is a newer ${name}:`, error);
        return ExtensionUpdateState.ERROR;
      });
      // After an abort no final state is told, and the whole call rejects.
      options.signal?.throwIfAborted();
      tell(name, state);
    }),
  );
}

/** The text that an install was given. */
export function getUpdateSource({ source, pluginName }: Partial<InstallMetadata>): string {
  return pluginName ? `${source}:${pluginName}` : (source ?? '');
}

async function readLocalVersion({
  source = '',
  pluginName,
}: Partial<InstallMetadata>): Promise<string | undefined> {
  if (!pluginName) {
    // A folder that has lost its manifest gives nothing, which the caller reports as not
    // updatable.
    return existsSync(join(source, MANIFEST_FILE)) ? readManifest(source).version : undefined;
  }
  const plugins = (await readLocalMarketplace(source))?.plugins ?? [];
  const listed = plugins.find(({ name }) => name === pluginName);
  // A marketplace entry need not have a version, and without a text there is nothing to compare.
  return typeof listed?.['version'] === 'string' ? listed['version'] : undefined;
}

const log = createDebugLogger('EXTENSIONS');
