import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { create } from 'tar';

const PACKAGE_NAME = '@tarn-code/tarn-code';
const packageFolder = join('build', 'package');

export interface ReleaseOptions {
  /** Takes the place of the key with which releases are signed. */
  publicKey?: string;
}

/** A copy of the built program that was published as another version. */
export function makeRelease(
  folder: string,
  version: string,
  { publicKey }: ReleaseOptions = {},
): string {
  const manifest = JSON.parse(readFileSync(join(packageFolder, 'package.json'), 'utf8'));
  const ownVersion = JSON.stringify(manifest.version);
  for (const file of manifest.files) {
    const target = join(folder, file);
    cpSync(join(packageFolder, file), target);
    if (!/\.c?js$/.test(file)) continue;
    const text = readFileSync(target, 'utf8');
    const changed = text
      .replaceAll(ownVersion, JSON.stringify(version))
      .replace(RELEASE_KEY, key => publicKey ?? key);
    if (changed !== text) writeFileSync(target, changed);
  }
  const { optionalDependencies: _libraries, ...others } = manifest;
  const config = { ...manifest.config, releaseChannel: 'latest' };
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ ...others, version, config }));
  return folder;
}

const RELEASE_KEY = /MCowBQYDK2VwAyEA[\w+/]{43}=/;

export interface PackageRegistry {
  /** What leads npm there, and keeps it from the user's own files. */
  env: Record<string, string>;
  publish(version: string): void;
  /** There is a newer version, which the test does not install. */
  announce(version: string): void;
  /** Whether questions stay without an answer. */
  setHanging(isHanging: boolean): void;
  close(): Promise<void>;
}

/** As much of a package registry as npm needs for one package. */
export async function startPackageRegistry(folder: string): Promise<PackageRegistry> {
  const archives = new Map<string, Buffer>();
  let latest = '';
  let isHanging = false;
  const server = createServer((request, response) => {
    if (isHanging) return;
    const version = /\/archives\/(.+)\.tgz$/.exec(request.url ?? '')?.[1];
    if (version) return void response.end(archives.get(version));
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify(describePackage(address, archives, latest)));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    env: {
      npm_config_registry: address,
      npm_config_cache: join(folder, 'npm-cache'),
      npm_config_update_notifier: 'false',
      // Each question has to reach the registry.
      npm_config_prefer_online: 'true',
    },
    publish(version) {
      const release = makeRelease(join(folder, 'releases', version), version);
      // As npm packs it, which takes seconds to press as hard as it can.
      const file = join(folder, `${version}.tgz`);
      const options = { file, cwd: release, prefix: 'package', gzip: { level: 1 }, sync: true };
      create({ ...options, portable: true }, readdirSync(release));
      archives.set(version, readFileSync(file));
      latest = version;
    },
    announce(version) {
      archives.set(version, Buffer.alloc(0));
      latest = version;
    },
    setHanging(value) {
      isHanging = value;
    },
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

function describePackage(
  address: string,
  archives: ReadonlyMap<string, Buffer>,
  latest: string,
): object {
  const versions = [...archives].map(([version, archive]) => {
    const integrity = `sha512-${createHash('sha512').update(archive).digest('base64')}`;
    const dist = { tarball: `${address}/archives/${version}.tgz`, integrity };
    return [version, { name: PACKAGE_NAME, version, bin: { tarn: 'index.js' }, dist }] as const;
  });
  return {
    name: PACKAGE_NAME,
    'dist-tags': { latest },
    versions: Object.fromEntries(versions),
  };
}
