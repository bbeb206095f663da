/** Lists of plug-ins that others keep. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { atomicWriteJSON, moveCorruptFileAside } from '../../utils/files/atomicWrite.ts';
import { withFileLock } from '../../utils/files/fileLock.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { redactUrlCredentials } from '../../utils/network/redactUrl.ts';
import { expandTilde } from '../../utils/paths/paths.ts';
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import { type DiscoveredPlugin, describeListedPlugin } from './discoveredPlugin.ts';
import { fetchJson } from './download.ts';
import {
  type ExtensionSourceType,
  getFullSource,
  parseExtensionSourceType,
  parseGitHubRepo,
} from './sourceForms.ts';

/**
 * Relative to the root of a folder or repository; the local path and both GitHub addresses are
 * built from it.
 */
export const MARKETPLACE_FILE = '.claude-plugin/marketplace.json';

/**
 * One entry of `marketplaces.json`. The name serves as its key: `addSource` refuses a second one,
 * and `removeSource` and `markSourceUpdated` look entries up by it.
 */
export interface MarketplaceSource {
  name: string;
  source: string;
  type: ExtensionSourceType;
  addedAt: string;
  lastUpdatedAt?: string;
}

export interface MarketplaceConfig {
  name: string;
  plugins: readonly MarketplacePlugin[];
}

/** As the list has it; only the name is known to be a good one. */
export type MarketplacePlugin = Record<string, unknown> & { name: string };

/**
 * A list without a name or without an array of plug-ins is refused as a whole, while a plug-in
 * with a bad name is only left out.
 */
export function parseMarketplace(value: unknown): MarketplaceConfig | undefined {
  const name = readText(value, 'name');
  const plugins = readMember(value, 'plugins');
  if (!name || !Array.isArray(plugins)) return undefined;
  return { name, plugins: plugins.filter(isPlugin) };
}

/** Its name becomes a part of what is installed from, where other words would mean other things. */
function isPlugin(value: unknown): value is MarketplacePlugin {
  const name = readText(value, 'name') ?? '';
  // `my-tool` passes; `.hidden`, `a/b` and `a:b` don't. A further colon or a slash would shift
  // where `source:name` is split later.
  return isRecord(value) && /^[A-Za-z0-9_-][\w.-]*$/.test(name);
}

export async function readLocalMarketplace(folder: string): Promise<MarketplaceConfig | undefined> {
  const file = join(folder, MARKETPLACE_FILE);
  return existsSync(file) ? parseMarketplace(parseJson(readRegularText(file))) : undefined;
}

/** Nothing when there is none. */
export async function loadSource(
  source: string,
  signal?: AbortSignal,
): Promise<MarketplaceConfig | undefined> {
  const type = parseExtensionSourceType(source);
  if (type === 'local') return readLocalMarketplace(resolve(expandTilde(source)));
  const repository = parseGitHubRepo(source);
  if (repository) {
    const { owner, repo } = repository;
    const { GITHUB_TOKEN: token } = process.env;
    const address = `https://api.github.com/repos/${owner}/${repo}/contents/${MARKETPLACE_FILE}`;
    const raw = `https://raw.githubusercontent.com/${owner}/${repo}/HEAD/${MARKETPLACE_FILE}`;
    // A failure here, such as a spent rate limit, isn't reported but leads to the raw file. That
    // one is asked for without the token, so its error is the one a caller gets to see.
    const found = await fetchJson(address, {
      accept: 'application/vnd.github.v3.raw',
      signal,
      ...(token && { authorization: `token ${token}` }),
    }).catch(() => undefined);
    return parseMarketplace(found ?? (await fetchJson(raw, { signal })));
  }
  if (type === 'http' && /\.json(?:[?#]|$)/i.test(source)) {
    return parseMarketplace(await fetchJson(source, { signal }));
  }
  // An npm package can't be a marketplace, so it ends here like a source without a list.
  if (type !== 'http' && type !== 'git') return undefined;
  const { readRemoteMarketplace } = await import('./fetchPackage.ts');
  return readRemoteMarketplace(source);
}

/** What to give to an install. Nothing for a plug-in that would come from the user's own folders. */
export function resolveInstallSource(
  marketplace: Pick<MarketplaceSource, 'source' | 'type'>,
  plugin: MarketplacePlugin,
): string | undefined {
  // This has to agree with the test in `loadSource`. A repository or folder holds its plug-ins, so
  // `owner/repo` and `tool` give `owner/repo:tool`; a bare document holds none, and the plug-in's
  // own `source` must say where it is.
  const isDocument = marketplace.type === 'http' && /\.json(?:[?#]|$)/i.test(marketplace.source);
  if (!isDocument) return `${marketplace.source}:${plugin.name}`;
  const { source } = plugin;
  const kind = readText(source, 'source');
  const repo = readText(source, 'repo') ?? '';
  if (kind === 'github') {
    // Neither half may begin with a dot, which keeps `../../x` from passing as a repository.
    return /^[\w-][\w.-]*\/[\w-][\w.-]*$/.test(repo)
      ? `${getFullSource(repo, 'github')}:${plugin.name}`
      : undefined;
  }
  const address = typeof source === 'string' ? source : readText(source, 'url');
  // The list comes from the web, so a path in it would point into the user's own disk. Absolute
  // paths, `./x`, `~/x` and words that aren't remote, such as `somewhere`, give nothing.
  if (!address || isAbsolute(address) || /^[.~]/.test(address) || !isRemote(address)) {
    log.warn(
      `Ignoring local path source "${address}" from remote marketplace "${redactUrlCredentials(marketplace.source)}".`,
    );
    return undefined;
  }
  return getFullSource(address, 'github');
}

function isRemote(address: string): boolean {
  return (
    /^(?:https:\/\/|git@|ssh:\/\/|sso:\/\/)/i.test(address) ||
    /^[\w-][\w.-]*\/[\w-][\w.-]*$/.test(address)
  );
}

export interface FoundPlugins {
  plugins: DiscoveredPlugin[];
  /** Why a marketplace can't be read, by its name. */
  failures: Array<{ name: string; error: unknown }>;
}

/** Of all marketplaces side by side. The first one that has a plug-in counts. */
export async function discoverPlugins(
  sources: readonly MarketplaceSource[],
  installed: ReadonlySet<string>,
  signal?: AbortSignal,
): Promise<FoundPlugins> {
  const found: FoundPlugins = { plugins: [], failures: [] };
  // Results keep the order of `sources`, so an index fits both, and one marketplace that fails
  // doesn't take the others with it.
  const results = await Promise.allSettled(sources.map(({ source }) => loadSource(source, signal)));
  const seen = new Set<string>();
  for (const [index, result] of results.entries()) {
    const marketplace = sources[index];
    if (!marketplace) continue;
    const config = result.status === 'fulfilled' ? result.value : undefined;
    if (!config) {
      const error = result.status === 'rejected' ? result.reason : new Error('There is no list.');
      found.failures.push({ name: marketplace.name, error });
      continue;
    }
    for (const plugin of config.plugins) {
      // The key has the name that the list gives itself, so two sources with the same list show
      // each plug-in once.
      const key = `${config.name}/${plugin.name}`;
      const installSource = resolveInstallSource(marketplace, plugin);
      // An entry that can't be installed isn't marked as seen, so a later marketplace can still
      // supply the same key.
      if (seen.has(key) || !installSource) continue;
      seen.add(key);
      const place = { marketplaceName: sanitizeLine(config.name), installSource };
      found.plugins.push(
        describeListedPlugin(plugin, { ...place, installed: installed.has(plugin.name) }),
      );
    }
  }
  return found;
}

// The marketplaces that the user has added

export async function getSources(extensionsDir: string): Promise<MarketplaceSource[]> {
  // A file that can't be read counts as an empty list, as before the first marketplace is added.
  const text = await readFile(getPath(extensionsDir), 'utf8').catch(() => undefined);
  const value = text === undefined ? [] : parseJson(text);
  // Entries that lack a needed member are left out. As `changeSources` starts from this result,
  // the next change also drops them from the file.
  return Array.isArray(value) ? value.filter(isSource) : [];
}

/** Fails when there is no marketplace at the source. */
export async function addSource(extensionsDir: string, source: string): Promise<MarketplaceSource> {
  const type = parseExtensionSourceType(source);
  // A local path is made absolute, so that it still holds when the program is started in another
  // folder.
  const given =
    type === 'local' ? resolve(expandTilde(source.trim())) : getFullSource(source, type);
  // Loading comes before the lock is taken, so a slow server doesn't keep other processes from
  // changing the list.
  const config = await loadSource(given);
  if (!config) throw new Error(`There is no marketplace at ${redactUrlCredentials(given)}.`);
  const entry = {
    name: sanitizeLine(config.name),
    type,
    addedAt: new Date().toISOString(),
    // Passwords belong to git's own store of them.
    source: redactUrlCredentials(given),
  };
  await changeSources(extensionsDir, sources => {
    // The check runs under the lock, against the list as just read. Throwing here leaves the file
    // unwritten.
    if (sources.some(({ name }) => name === entry.name)) {
      throw new Error(`There is a marketplace "${entry.name}" already.`);
    }
    return [...sources, entry];
  });
  return entry;
}

/** False when there was none. */
export async function removeSource(extensionsDir: string, name: string): Promise<boolean> {
  // Set from within the callback, because `changeSources` itself returns nothing.
  let isRemoved = false;
  await changeSources(extensionsDir, sources => {
    const kept = sources.filter(source => source.name !== name);
    isRemoved = kept.length < sources.length;
    return kept;
  });
  return isRemoved;
}

/**
 * A name that isn't in the list changes no entry and raises no error.
 */
export async function markSourceUpdated(extensionsDir: string, name: string): Promise<void> {
  const lastUpdatedAt = new Date().toISOString();
  await changeSources(extensionsDir, sources =>
    sources.map(source => (source.name === name ? { ...source, lastUpdatedAt } : source)),
  );
}

/**
 * Reads, changes and writes the list under one lock, so that two processes don't overwrite each
 * other's entries. `change` gets the current list and returns the whole new one.
 */
async function changeSources(
  extensionsDir: string,
  change: (sources: MarketplaceSource[]) => MarketplaceSource[],
): Promise<void> {
  const { mkdir } = await import('node:fs/promises');
  await mkdir(extensionsDir, { recursive: true, mode: 0o700 });
  const path = getPath(extensionsDir);
  await withFileLock(path, async () => {
    // A file that isn't JSON is moved away before the write would replace it; the change then
    // starts from an empty list.
    if (existsSync(path) && parseJson(await readFile(path, 'utf8')) === undefined) {
      moveCorruptFileAside(path);
    }
    await atomicWriteJSON(path, change(await getSources(extensionsDir)));
  });
}

/**
 * Each of the four must be a text that isn't empty. `type` isn't compared with the known kinds,
 * and `lastUpdatedAt` may be absent.
 */
function isSource(value: unknown): value is MarketplaceSource {
  return ['name', 'source', 'type', 'addedAt'].every(member => readText(value, member));
}

function getPath(extensionsDir: string): string {
  return join(extensionsDir, 'marketplaces.json');
}

const log = createDebugLogger('EXTENSIONS');
