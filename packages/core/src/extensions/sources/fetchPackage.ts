/** Brings the files of an extension here, from wherever the user has named. */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, realpath, rename, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { readText } from '../../utils/json/members.ts';
import { redactUrlCredentials } from '../../utils/network/redactUrl.ts';
import { expandTilde } from '../../utils/paths/paths.ts';
import {
  extractArchiveFile,
  getArchiveSuffix,
  isSupportedArchive,
} from '../archive/extractArchive.ts';
import { SUPPORTED_MANIFESTS } from '../convert/detectFormat.ts';
import { resolvePluginRelativeFile } from '../convert/pluginFiles.ts';
import type { InstallMetadata } from '../extensionRecord.ts';
import { downloadFile } from './download.ts';
import { downloadGitHubRelease, findGitHubRelease } from './githubReleases.ts';
import { cloneRepository } from './gitSource.ts';
import {
  loadSource,
  MARKETPLACE_FILE,
  type MarketplaceConfig,
  type MarketplacePlugin,
  readLocalMarketplace,
  resolveInstallSource,
} from './marketplace.ts';
import { downloadNpmPackage, findNpmPackage, type RegistryOptions } from './npmRegistry.ts';
import {
  getFullSource,
  parseExtensionSourceType,
  parseSourceAndPluginName,
} from './sourceForms.ts';

/**
 * Folders named like this one with ".unpacked" and ".plugin" at the end are also made beside it,
 * so its parent has to be writable.
 */
export interface FetchOptions extends RegistryOptions {
  /** An empty folder to put things into. */
  folder: string;
  /**
   * Belongs to the source that the user named. It is not passed on to the place where a
   * marketplace keeps a plug-in.
   */
  ref?: string | undefined;
  /** Asked when the source is a marketplace and names no plug-in. */
  choosePlugin?: ((marketplace: MarketplaceConfig) => Promise<string>) | undefined;
}

/**
 * The folder is not always the one in the options. For a local folder it is the user's own, which
 * must not be moved or deleted afterwards, and for a plug-in it may lie inside the fetched
 * marketplace.
 */
export interface FetchedPackage {
  folder: string;
  metadata: InstallMetadata;
  /** What a marketplace says of the plug-in. */
  listed?: MarketplacePlugin;
}

/**
 * The source is split from the name of a plug-in, its files are brought here, and what they
 * contain decides the rest. They are either the package itself or a marketplace out of which one
 * plug-in is picked.
 */
export async function fetchPackage(text: string, options: FetchOptions): Promise<FetchedPackage> {
  const { repo, pluginName } = parseSourceAndPluginName(text);
  const type = parseExtensionSourceType(repo);
  // A web address whose path ends in ".json" is a marketplace document and has no files to fetch.
  // "/list.json?v=2" matches, "/list.json.zip" does not.
  if (type === 'http' && /\.json(?:[?#]|$)/i.test(repo)) {
    return fetchFromDocument(repo, pluginName, options);
  }
  // Marketplaces are read as they are now, and not as they were at their last release.
  const fetched = await fetchSource(repo, options, pluginName === undefined);
  const isMarketplace = existsSync(join(fetched.folder, MARKETPLACE_FILE));
  const isPackage = SUPPORTED_MANIFESTS.some(name => existsSync(join(fetched.folder, name)));
  // Something that is both a package and a marketplace is installed as the package unless a
  // plug-in is named. Something that is neither is also returned as fetched.
  if (pluginName === undefined && (isPackage || !isMarketplace)) return fetched;
  return pickPlugin(fetched, pluginName, options);
}

/** The list of plug-ins in a repository that only git can read. */
export async function readRemoteMarketplace(
  source: string,
): Promise<MarketplaceConfig | undefined> {
  // The clone lives only for this call. The await below keeps the folder until the list has been
  // read, and it is removed after a failure, too.
  const folder = await mkdtemp(join(tmpdir(), 'tarn-marketplace-'));
  try {
    await cloneRepository(source, undefined, folder);
    return await readLocalMarketplace(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * The kind of source selects the way: local, npm, release, archive address, and git for all that
 * is left. Each way returns metadata that says which one was taken.
 */
async function fetchSource(
  source: string,
  options: FetchOptions,
  usesReleases = true,
): Promise<FetchedPackage> {
  const { folder, ref, signal } = options;
  const type = parseExtensionSourceType(source);
  // Passwords belong to git's own store of them.
  const address = redactUrlCredentials(getFullSource(source, type));
  // Only the cleaned address is recorded. The fetching below goes on with the source as given,
  // which may need its password.
  const kept = { source: address, ...(ref !== undefined && { ref }) };
  if (type === 'local') {
    const path = resolve(expandTilde(source.trim()));
    const status = await stat(path).catch(() => undefined);
    if (!status) throw new Error(`There is nothing at ${path}.`);
    const real = await realpath(path);
    const metadata = { source: real, type: 'local' } as const;
    // A local folder is used where it lies and nothing is copied. Its real path is recorded, so
    // links on the way to it are already followed.
    if (status.isDirectory()) return { folder: real, metadata };
    if (!isSupportedArchive(real)) throw new Error(`${path} is neither a folder nor an archive.`);
    await unpack(real, folder, signal);
    return { folder, metadata };
  }
  if (type === 'npm') {
    const found = await findNpmPackage(source, options);
    await fetchArchive(folder, signal, file => downloadNpmPackage(found, file, signal));
    return { folder, metadata: { ...kept, type: 'npm', revision: found.version } };
  }
  if (type === 'github' && usesReleases) {
    // If the releases can't be listed, the repository is cloned instead, as it is when none is
    // found. A stop by the caller is thrown again so that it does not start a clone. A failure in
    // downloading a release that was found is not caught.
    const release = await findGitHubRelease(source, ref, signal).catch(error => {
      signal?.throwIfAborted();
      log.warn('The releases can not be listed, so git is asked:', error);
      return undefined;
    });
    if (release) {
      await fetchArchive(folder, signal, file => downloadGitHubRelease(release, file, signal));
      return { folder, metadata: { ...kept, type: 'github-release', revision: release.tag } };
    }
  }
  // Only the path of the address is tested, so a query after "tool.zip" does not hide the ending.
  if (type === 'http' && isSupportedArchive(new URL(source).pathname)) {
    await fetchArchive(folder, signal, file => downloadFile(source, file, { signal }));
    return { folder, metadata: { ...kept, type: 'archive-url' } };
  }
  const revision = await cloneRepository(source, ref, folder);
  // The clone is not given the signal, so a stop in the meantime is noticed only here.
  signal?.throwIfAborted();
  return { folder, metadata: { ...kept, type: 'git', revision } };
}

async function fetchArchive(
  folder: string,
  signal: AbortSignal | undefined,
  download: (file: string) => Promise<void>,
): Promise<void> {
  // The archive is put into the folder that its contents will replace, so unpack removes it along
  // with the old folder.
  const file = join(folder, '.download');
  await mkdir(folder, { recursive: true });
  await download(file);
  await unpack(file, folder, signal);
}

async function unpack(file: string, folder: string, signal?: AbortSignal): Promise<void> {
  // The name ".download" says nothing of the format, so the file itself is handed over to find
  // out.
  const suffix = await getArchiveSuffix(file);
  if (!suffix) throw new Error(`${basename(file)} is no .zip or .tar.gz archive.`);
  // The files are unpacked beside the folder and then take its place. The old folder has to last
  // until extraction is done, because a downloaded archive lies inside it. If extraction fails, it
  // is left as it was.
  const unpacked = `${folder}.unpacked`;
  try {
    const names = [...SUPPORTED_MANIFESTS, MARKETPLACE_FILE];
    await mkdir(unpacked, { recursive: true });
    await extractArchiveFile(file, unpacked, signal, { suffix, manifests: names });
    // A rename can't replace a folder that has something in it, so the old one goes first.
    await rm(folder, { recursive: true, force: true });
    await rename(unpacked, folder);
  } finally {
    // After a successful rename there is nothing left here, and force lets that pass. After a
    // failure it clears what was half unpacked.
    await rm(unpacked, { recursive: true, force: true });
  }
}

async function pickPlugin(
  { folder, metadata }: FetchedPackage,
  pluginName: string | undefined,
  options: FetchOptions,
): Promise<FetchedPackage> {
  // Looks for the plug-in in the list of a marketplace that is already here. Its files are either
  // in the same folder or have to be fetched from elsewhere.
  const marketplace = await readLocalMarketplace(folder);
  if (!marketplace) throw new Error(`${metadata.source} is no marketplace.`);
  const plugin = await choosePlugin(marketplace, pluginName, options);
  // The recorded source remains the marketplace, with the plug-in's name beside it.
  const named = { ...metadata, pluginName: plugin.name };
  const { source = './' } = plugin;
  // "./tools/a", "../a", "/a" and a single word like "formatter" are places in the marketplace.
  // "owner/repo" is not, and goes on to be fetched. What does not resolve or does not exist gives
  // the same error.
  if (typeof source === 'string' && /^\.{0,2}(?:\/|$)|^[\w-]+$/.test(source)) {
    const path = resolvePluginRelativeFile(folder, source);
    if (!path || !existsSync(path)) {
      throw new Error(`The marketplace "${marketplace.name}" does not have "${plugin.name}".`);
    }
    return { folder: path, metadata: named, listed: plugin };
  }
  // A source may be an object with a repo or a url, or a plain text. They are tried in that order.
  const address = readText(source, 'repo') ?? readText(source, 'url') ?? source;
  const inner = await fetchRemote(String(address), options);
  // The metadata keeps both ends: the marketplace outside, and inside it where the files really
  // came from.
  const externalContent = inner.metadata;
  return { folder: inner.folder, metadata: { ...named, externalContent }, listed: plugin };
}

/** A marketplace that is a single document somewhere on the web. */
async function fetchFromDocument(
  source: string,
  pluginName: string | undefined,
  options: FetchOptions,
): Promise<FetchedPackage> {
  const marketplace = await loadSource(source, options.signal);
  if (!marketplace) throw new Error(`There is no marketplace at ${redactUrlCredentials(source)}.`);
  const plugin = await choosePlugin(marketplace, pluginName, options);
  const address = resolveInstallSource({ source, type: 'http' }, plugin);
  if (!address) throw new Error(`"${plugin.name}" is offered without an address.`);
  // The address may itself name a plug-in, and then only its part before that name can be fetched.
  const isNamed = parseSourceAndPluginName(address).pluginName !== undefined;
  const inner = isNamed
    ? await fetchRemote(parseSourceAndPluginName(address).repo, options)
    : await fetchRemote(address, options);
  const isMarketplace = existsSync(join(inner.folder, MARKETPLACE_FILE));
  // If that place is a marketplace, the plug-in is picked from it by the name in the document. If
  // not, what was fetched is taken as the plug-in.
  if (isNamed && isMarketplace) return pickPlugin(inner, plugin.name, options);
  // The metadata is that of the fetched files, so the address of the document is not in it.
  return { ...inner, listed: plugin };
}

/** What others offer never leads to the user's own folders. */
async function fetchRemote(source: string, options: FetchOptions): Promise<FetchedPackage> {
  if (parseExtensionSourceType(source) === 'local') {
    throw new Error(`The marketplace leads to a folder of this machine: ${source}`);
  }
  // It needs a folder of its own, because the marketplace may already fill the one in the options.
  const folder = `${options.folder}.plugin`;
  return fetchSource(source, { ...options, folder, ref: undefined });
}

async function choosePlugin(
  marketplace: MarketplaceConfig,
  pluginName: string | undefined,
  { choosePlugin: ask }: FetchOptions,
): Promise<MarketplacePlugin> {
  if (marketplace.plugins.length === 0) {
    throw new Error('No plugins available in this marketplace.');
  }
  // A name given by the user comes before asking. Without a way to ask, the name stays undefined
  // and the error below lists what there is.
  const name = pluginName ?? (await ask?.(marketplace));
  // The name must match exactly, and an answer to the question is checked like a typed name. If
  // two plug-ins share a name, the first is taken.
  const plugin = marketplace.plugins.find(each => each.name === name);
  if (plugin) return plugin;
  const names = marketplace.plugins.map(each => each.name).join(', ');
  throw new Error(
    name === undefined
      ? `This is a marketplace. Name one of its plug-ins: ${names}.`
      : `The marketplace "${marketplace.name}" has no "${name}". It has: ${names}.`,
  );
}

const log = createDebugLogger('EXTENSIONS');
