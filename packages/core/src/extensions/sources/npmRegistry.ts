/*
 * Finds a package in an npm registry and downloads its tarball, which must match the announced
 * hash. `findNpmPackage` reads the `.npmrc` lines, derives registry and token from them, and gives
 * a package that `downloadNpmPackage` takes as it is. The lines of the project stand before those
 * of the home folder, and the first match wins throughout, so their order decides.
 */
import { createHash } from 'node:crypto';
import { createReadStream, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { readMember, readText } from '../../utils/json/members.ts';
import { downloadFile, fetchJson } from './download.ts';

export interface NpmPackage {
  version: string;
  tarball: string;
  /** `sha512-…` as in a lock file, or the bare SHA-1 of old packages. */
  integrity: string;
  /**
   * Absent when there is no token, or when the tarball lies on another origin than the registry.
   */
  authorization: string | undefined;
}

export interface RegistryOptions {
  /**
   * Its `.npmrc` counts, too. Absent for a project without trust, which could otherwise have packages
   * come from its own server, and tokens go there.
   */
  projectFolder?: string | undefined;
  signal?: AbortSignal | undefined;
}

/** `npm:name`, `@scope/name`, each perhaps with `@version`. */
export async function findNpmPackage(
  source: string,
  { projectFolder, signal }: RegistryOptions = {},
): Promise<NpmPackage> {
  const text = source.trim().replace(/^npm:/i, '');
  const [, name, wanted = 'latest'] = /^((?:@[\w.-]+\/)?[\w.-]+)(?:@([\w.+-]+))?$/.exec(text) ?? [];
  if (!name) throw new Error(`"${text}" is no name of a package.`);
  const lines = readNpmrcLines(projectFolder);
  const registry = resolveNpmRegistry(lines, /^(@[^/]+)\//.exec(name)?.[1]);
  const token = getNpmAuthToken(lines, registry);
  const authorization = token && `Bearer ${token}`;
  const document = await fetchJson(`${registry}/${name.replace('/', '%2f')}`, {
    authorization,
    timeoutMs: NPM_TIMEOUT_MS,
    signal,
  });
  // `wanted` is tried as a tag first, so `latest` may become `1.2.0`; otherwise it is taken as the
  // exact version.
  const version = readText(readMember(document, 'dist-tags'), wanted) ?? wanted;
  const dist = readMember(readMember(readMember(document, 'versions'), version), 'dist');
  const tarball = readText(dist, 'tarball');
  const integrity = readText(dist, 'integrity') ?? readText(dist, 'shasum');
  if (!tarball || !integrity) throw new Error(`The registry has no package "${text}".`);
  // The registry's document chooses the tarball's address, so the token goes along only if scheme,
  // host and port are the same.
  const isOwn = new URL(tarball).origin === new URL(registry).origin;
  return { version, tarball, integrity, authorization: isOwn ? authorization : undefined };
}

export async function downloadNpmPackage(
  { tarball, integrity, authorization }: NpmPackage,
  file: string,
  signal?: AbortSignal,
): Promise<void> {
  await downloadFile(tarball, file, { authorization, timeoutMs: NPM_TIMEOUT_MS, signal });
  const isOld = /^[0-9a-f]{40}$/i.test(integrity);
  // The old form is hex and is turned into base64, so that one comparison serves both. If several
  // hashes are listed, the last one counts; `sha512-abc=` splits at its first dash.
  const [algorithm = '', expected = ''] = isOld
    ? ['sha1', Buffer.from(integrity, 'hex').toString('base64')]
    : (integrity.split(/\s+/).at(-1)?.split(/-(.*)/s) ?? []);
  if (!['sha1', 'sha256', 'sha384', 'sha512'].includes(algorithm)) {
    throw new Error('The registry does not say how the package can be checked.');
  }
  const hash = createHash(algorithm);
  // The file is hashed as a stream, and the digest may only be asked for once that has ended. On a
  // mismatch the file stays on disk, and the caller learns of it by the error.
  await pipeline(createReadStream(file), hash);
  if (hash.digest('base64') === expected) return;
  throw new Error('The package is not the one that the registry has announced.');
}

const NPM_TIMEOUT_MS = 120_000;
export const PUBLIC_REGISTRY = 'https://registry.npmjs.org';

type NpmrcLines = ReadonlyArray<readonly [key: string, value: string]>;

function resolveNpmRegistry(lines: NpmrcLines, scope?: string): string {
  const find = (name: string) => lines.find(([key]) => key === name)?.[1];
  const registry = (scope && find(`${scope}:registry`)) || find('registry') || PUBLIC_REGISTRY;
  // Without its last slash, since callers add their own.
  return registry.replace(/\/$/, '');
}

function getNpmAuthToken(lines: NpmrcLines, registry: string): string | undefined {
  const { NPM_TOKEN: ambient } = process.env;
  const url = new URL(registry);
  // NPM_TOKEN belongs to the general registry. A scope with its registry on another origin doesn't
  // get it and needs a line of its own.
  if (ambient && url.origin === new URL(resolveNpmRegistry(lines)).origin) return ambient;
  const path = url.pathname.split('/').filter(Boolean);
  const prefixes = [...path, ''].map((_, index) => [url.host, ...path.slice(0, index)].join('/'));
  const found = lines.find(([key]) => {
    const [, prefix] = /^\/\/(.+?)\/?:_authToken$/.exec(key) ?? [];
    return prefix !== undefined && prefixes.includes(prefix);
  });
  // Most people leave the token itself to their environment.
  const [, variable] = /^\$\{(\w+)\}$/.exec(found?.[1] ?? '') ?? [];
  // An unset or empty variable gives no token at all.
  return (variable ? process.env[variable] : found?.[1]) || undefined;
}

/** Of the project, then of the home folder. */
function readNpmrcLines(projectFolder: string | undefined): NpmrcLines {
  return [projectFolder ?? [], homedir()].flat().flatMap(folder => {
    let text: string;
    try {
      text = readFileSync(join(folder, '.npmrc'), 'utf8');
    } catch {
      return [];
    }
    return text.split('\n').flatMap((line): Array<[string, string]> => {
      // The key ends at the first `=`, so a value may hold more of them, as base64 often does.
      const [, key, value] =
        /^([^#;=][^=]*)=(.*)/.exec(line.trim())?.map(part => part.trim()) ?? [];
      // Only the project's lines are held to this; the home folder may name whichever variable it
      // likes.
      return key && value && !(folder === projectFolder && takesOtherKey(value))
        ? [[key, value]]
        : [];
    });
  });
}

/** `//server/:_authToken=${OPENAI_API_KEY}` would send that key to a server of the project's choice. */
function takesOtherKey(value: string): boolean {
  // `${NPM_TOKEN}` passes, `${HOME}` doesn't. One other variable anywhere in the value is enough
  // to drop the line.
  return /\$\{(?!(?:NPM_TOKEN|NODE_AUTH_TOKEN)\})/.test(value);
}
