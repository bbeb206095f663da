/*
 * Looks up a release of a GitHub repository over the REST API and downloads what suits this
 * machine. `findGitHubRelease` settles on one address, either of an asset or of the source
 * tarball, and `downloadGitHubRelease` takes that result and fetches it. Both send GITHUB_TOKEN
 * when the environment has one.
 */
import { readMember, readText } from '../../utils/json/members.ts';
import { type DownloadOptions, downloadFile, fetchJson } from './download.ts';
import { parseGitHubRepo } from './sourceForms.ts';

export interface GitHubRelease {
  tag: string;
  /** The file for this machine, or else the sources. */
  address: string;
}

/** The newest one, or that of a tag. Nothing when the repository has none. */
export async function findGitHubRelease(
  source: string,
  tag: string | undefined,
  signal?: AbortSignal,
): Promise<GitHubRelease | undefined> {
  const { owner, repo } = parseGitHubRepo(source) ?? {};
  if (!owner || !repo) throw new Error(`Invalid GitHub repository source: ${source}.`);
  // Encoding keeps a tag within one segment of the path: `a/b` becomes `tags/a%2Fb`.
  const which = tag === undefined ? 'latest' : `tags/${encodeURIComponent(tag)}`;
  const release = await fetchJson(`${API}/repos/${owner}/${repo}/releases/${which}`, {
    ...getOptions(signal),
    accept: 'application/vnd.github+json',
  });
  const name = readText(release, 'tag_name');
  if (!name) return undefined;
  const assets = readMember(release, 'assets');
  const asset = findReleaseAsset(Array.isArray(assets) ? assets : []);
  // The `url` of an asset is its API address, which gives the bytes only to a request for
  // `application/octet-stream`, as the download makes it.
  const address = readText(asset, 'url') ?? readText(release, 'tarball_url');
  return address ? { tag: name, address } : undefined;
}

export function downloadGitHubRelease(
  { address }: GitHubRelease,
  file: string,
  signal?: AbortSignal,
): Promise<void> {
  return downloadFile(address, file, {
    ...getOptions(signal),
    accept: 'application/octet-stream',
  });
}

/** The one for this platform and processor, then for this platform, then the only one there is. */
export function findReleaseAsset(
  assets: readonly unknown[],
  platform: string = process.platform,
  arch: string = process.arch,
): unknown {
  const nameOf = (asset: unknown) => readText(asset, 'name')?.toLowerCase() ?? '';
  const only = assets.length === 1 ? assets[0] : undefined;
  // On Linux with x64, `linux.x64.tar.gz` wins over `linux.zip`. A lone `tool.zip` is taken
  // anywhere, but a lone `win32.zip` isn't taken on Linux, and the caller then falls back to the
  // sources.
  return (
    assets.find(asset => nameOf(asset).startsWith(`${platform}.${arch}.`)) ??
    assets.find(asset => nameOf(asset).startsWith(`${platform}.`)) ??
    (/darwin|linux|win32/.test(nameOf(only)) ? undefined : only)
  );
}

function getOptions(signal: AbortSignal | undefined): DownloadOptions {
  const { GITHUB_TOKEN: token } = process.env;
  return { signal, ...(token && { authorization: `token ${token}` }) };
}

const API = 'https://api.github.com';
