/** Where the inbox of a session can be. */
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, posix } from 'node:path';

export const SOCKET_DIR_NAME = 'tarn-sockets';

/** The system has this many bytes for the path of a socket. */
export const MAX_SOCKET_PATH_BYTES = process.platform === 'darwin' ? 103 : 107;

interface Place {
  platform?: NodeJS.Platform;
  env?: Readonly<Record<string, string | undefined>>;
  temporaryFolder?: string;
  exists?: (path: string) => boolean;
}

/** The best one first. */
export function resolvePeerSocketCandidates(pid = process.pid, place: Place = {}): string[] {
  return listSocketPlaces(pid, place).filter(path => !isTooLong(path));
}

/** Also those whose path is too long for a socket. */
export function listSocketPlaces(
  pid = process.pid,
  {
    platform = process.platform,
    env = process.env,
    temporaryFolder = tmpdir(),
    exists = existsSync,
  }: Place = {},
): string[] {
  // Others can see the name of such a folder or pipe, but not guess it beforehand.
  const nonce = randomBytes(8).toString('hex');
  if (platform === 'win32') return [`\\\\.\\pipe\\${SOCKET_DIR_NAME}-${nonce}-${pid}`];
  const runtimeFolder = env['XDG_RUNTIME_DIR'];
  const paths = [
    ...(runtimeFolder ? [posix.join(runtimeFolder, SOCKET_DIR_NAME, `${pid}.sock`)] : []),
    // A phone has no "/tmp".
    ...[temporaryFolder, '/tmp']
      .filter(exists)
      .map(folder => posix.join(folder, `${SOCKET_DIR_NAME}-${nonce}`, `${pid}.sock`)),
  ];
  return [...new Set(paths)].filter(path => isLocalIpcPath(path, platform));
}

/** The folders that hold one folder for each session. */
export function listSharedSocketFolders(): string[] {
  return process.platform === 'win32' ? [] : [...new Set([tmpdir(), '/tmp'])].filter(existsSync);
}

export function isTooLong(path: string): boolean {
  return Buffer.byteLength(path) > MAX_SOCKET_PATH_BYTES;
}

/** Addresses come from others. None may lead to another machine, or depend on the folder we are in. */
export function isLocalIpcPath(
  candidate: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  if (!candidate || candidate.includes('\0')) return false;
  if (platform !== 'win32') return candidate.startsWith('/') && !candidate.startsWith('//');
  const path = candidate.replaceAll('/', '\\').toLowerCase();
  return path.startsWith('\\\\.\\pipe\\') || path.startsWith('\\\\?\\pipe\\');
}

/** Another name in the same folder. Nothing when that would be too long. */
export function siblingSocketPath(socketPath: string): string | undefined {
  const [pid = ''] = basename(socketPath, '.sock').split('-');
  const path = posix.join(dirname(socketPath), `${pid}-${randomBytes(4).toString('hex')}.sock`);
  return isTooLong(path) ? undefined : path;
}

/** Whose socket it is. Nothing for files that are none of ours. */
export function readSocketPid(name: string): number | undefined {
  const pid = /^([1-9]\d*)(?:-[0-9a-f]{8})?\.sock$/.exec(name)?.[1];
  return pid === undefined ? undefined : Number(pid);
}
