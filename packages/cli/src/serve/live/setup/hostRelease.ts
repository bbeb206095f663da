/** Which companion program there is, and its download from one of two places. */
import { createHash } from 'node:crypto';
import { open, rm } from 'node:fs/promises';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { networkFetch } from '@tarn-code/core/utils/network/dispatchers';
import { readBodyChunks, readBoundedBody } from '@tarn-code/core/utils/network/readBody';
import { VERSION_PATTERN } from '../../../updates/managedInstallation.ts';
import { RELEASE_BASES } from '../../../updates/standalone/releaseDownload.ts';
import { LIVE_HOST_BUNDLE_ID, LIVE_HOST_PROTOCOL_VERSION } from '../host/hostFrames.ts';

export type HostArchitecture = 'arm64' | 'x64';

export interface ReleaseAsset {
  name: string;
  size: number;
  sha256: string;
}

export interface LiveHostRelease {
  schemaVersion: 1;
  version: string;
  protocolVersion: number;
  bundleId: string;
  assets: Record<HostArchitecture, ReleaseAsset>;
}

export interface ReleaseSource {
  label: string;
  url: string;
}

/**
 * Builds a new object from checked fields, so unknown members of the manifest don't get further.
 * Both architectures must be valid, even though a download uses one.
 */
export function parseLiveHostReleaseManifest(given: unknown): LiveHostRelease {
  if (!isRecord(given) || !isRecord(given['assets'])) {
    throw new Error('Live Host manifest is invalid.');
  }
  const { schemaVersion, version, protocolVersion, bundleId, assets } = given;
  const isCompatible =
    schemaVersion === 1 &&
    protocolVersion === LIVE_HOST_PROTOCOL_VERSION &&
    bundleId === LIVE_HOST_BUNDLE_ID;
  // The version is put into the download address as it stands, so it has to match the pattern
  // before anybody uses it.
  if (!isCompatible || typeof version !== 'string' || !VERSION_PATTERN.test(version)) {
    throw new Error('Live Host manifest is incompatible.');
  }
  return {
    schemaVersion,
    version,
    protocolVersion,
    bundleId,
    assets: {
      arm64: parseAsset(assets['arm64'], 'Tarn-Live-Host-arm64.zip'),
      x64: parseAsset(assets['x64'], 'Tarn-Live-Host-x64.zip'),
    },
  };
}

function parseAsset(given: unknown, expectedName: string): ReleaseAsset {
  const { name, size, sha256 } = isRecord(given) ? given : {};
  // The size later bounds how much is read, so it must be a whole number from 1 byte to 300 MiB,
  // which is 314,572,800 bytes.
  const isSize =
    typeof size === 'number' && Number.isInteger(size) && size >= 1 && size <= MAX_DOWNLOAD_BYTES;
  // Lower case only, because the digest is later compared as text with the lower-case output of
  // `digest('hex')`.
  const isDigest = typeof sha256 === 'string' && /^[\da-f]{64}$/.test(sha256);
  if (name === expectedName && isSize && isDigest) return { name: expectedName, size, sha256 };
  throw new Error('Live Host manifest asset is invalid.');
}

/** What the first source can't give comes from the second. Nothing is left of a download that fails. */
export async function downloadLiveHostRelease(
  architecture: HostArchitecture,
  destination: string,
  onProgress: (received: number, size: number) => void,
  sources: readonly ReleaseSource[] = RELEASE_SOURCES,
): Promise<{ manifest: LiveHostRelease; asset: ReleaseAsset }> {
  const failures: Error[] = [];
  for (const { label, url } of sources) {
    try {
      // `downloadAsset` refuses to open a file that exists, so what an earlier run or the previous
      // source has left must go first.
      await rm(destination, { force: true });
      const manifest = await fetchManifest(`${url}/live-host-latest/manifest.json`);
      const asset = manifest.assets[architecture];
      // Version 1.2.3 for arm64 gives `live-host-v1.2.3/Tarn-Live-Host-arm64.zip` under the base
      // address. Manifest and archive come from the same source, so the two are not mixed between
      // sources.
      const address = `${url}/live-host-v${manifest.version}/${asset.name}`;
      await downloadAsset(address, asset, destination, onProgress);
      return { manifest, asset };
    } catch (error) {
      failures.push(new Error(`${label}: ${getErrorMessage(error)}`, { cause: error }));
    }
  }
  await rm(destination, { force: true });
  const reasons = failures.map(({ message }) => message).join(' ');
  // The message joins the reasons in the order of the sources, each after its label, and the
  // separate errors remain available with their causes.
  throw new AggregateError(failures, `Tarn Live Host download failed. ${reasons}`);
}

async function fetchManifest(url: string): Promise<LiveHostRelease> {
  const response = await networkFetch(url, { signal: AbortSignal.timeout(MANIFEST_TIMEOUT_MS) });
  if (!response.ok) {
    // A body that nobody reads would keep its connection busy, so it is cancelled before the error
    // is thrown.
    await response.body?.cancel();
    throw new Error(`Live Host manifest download failed (${response.status}).`);
  }
  const text = (await readBoundedBody(response, MAX_MANIFEST_BYTES)).toString('utf8');
  return parseLiveHostReleaseManifest(JSON.parse(text));
}

async function downloadAsset(
  url: string,
  { name, size, sha256 }: ReleaseAsset,
  destination: string,
  onProgress: (received: number, size: number) => void,
): Promise<void> {
  // The time counts from the creation of the signal and not from the last chunk, so a slow but
  // steady download is also held to ten minutes.
  const response = await networkFetch(url, { signal: AbortSignal.timeout(ARCHIVE_TIMEOUT_MS) });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`${name} download failed (${response.status}).`);
  }
  const hash = createHash('sha256');
  let received = 0;
  // `wx` fails if the path exists, even as a link, so nothing is written through a file that
  // somebody else put there. Mode 0o600 leaves it to the user alone.
  const file = await open(destination, 'wx', 0o600);
  try {
    const tooLarge = () => new Error(`${name} is larger than its manifest says.`);
    for await (const chunk of readBodyChunks(response, size, tooLarge)) {
      hash.update(chunk);
      // On an open handle `writeFile` goes on from the current position, so the chunks follow one
      // another. Waiting for each write keeps that order.
      await file.writeFile(chunk);
      received += chunk.length;
      onProgress(received, size);
    }
  } finally {
    await file.close();
  }
  // A body that ends early fails on its length, for example 3 of 10 bytes, and one of the right
  // length but other content on its digest. The caller removes the file.
  if (received === size && hash.digest('hex') === sha256) return;
  throw new Error(`${name} is not the file that its manifest describes.`);
}

const [KELVO, GITHUB] = RELEASE_BASES;
/**
 * The order is the order of trying: the second address is asked only after the first has failed.
 */
const RELEASE_SOURCES: readonly ReleaseSource[] = [
  { label: 'Kelvo', url: KELVO },
  { label: 'GitHub', url: GITHUB },
];
const MAX_DOWNLOAD_BYTES = 300 * 1024 * 1024;
const MAX_MANIFEST_BYTES = 64 * 1024;
const MANIFEST_TIMEOUT_MS = 15_000;
const ARCHIVE_TIMEOUT_MS = 10 * 60_000;
