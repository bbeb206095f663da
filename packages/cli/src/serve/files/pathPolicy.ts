/** Which paths a client may name, and what may be done with them. */
import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { FsError } from './fsError.ts';

export type FsIntent = 'read' | 'list' | 'glob' | 'stat' | 'write' | 'edit';

/**
 * Whether a path has a form that names something else than it seems to, here or on the machine of
 * whoever works on the project next: `\\?\C:\x`, `//server/share`, `a/.../b`, `aux.ts`, `name.`.
 */
export function hasSuspiciousPathPattern(
  path: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const hasWindowsForm = platform === 'win32' && (path.indexOf(':', 2) >= 0 || /~\d/.test(path));
  if (hasWindowsForm || DEVICE_OR_NETWORK.test(path)) return true;
  return path.split(/[\\/]/).some(segment => {
    if (segment === '' || segment === '.' || segment === '..') return false;
    return /[.\s]$/.test(segment) || RESERVED_NAME.test(segment);
  });
}

const DEVICE_OR_NETWORK = /^(?:\\\\[?.]\\|\/\/[?.]\/|\\\\[^\\]|\/\/[^/])/;
const RESERVED_NAME = /(?:^|\.)(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

export interface ExistingAncestor {
  ancestor: string;
  /** What is missing below it; empty when the path exists. */
  tail: string;
}

export async function findExistingAncestor(path: string): Promise<ExistingAncestor> {
  let ancestor = path;
  let tail = '';
  for (let hops = 0; hops < MAX_ANCESTOR_HOPS; hops++) {
    const status = await statIfPresent(ancestor);
    if (status) {
      if (tail === '' || status.isDirectory()) return { ancestor, tail };
      throw new FsError('parse_error', `path component is not a directory: ${ancestor}`, {
        hint: 'a non-directory file occupies a path segment',
      });
    }
    const parent = dirname(ancestor);
    if (parent === ancestor) {
      throw new FsError('path_not_found', `no existing ancestor for ${path}`);
    }
    tail = join(basename(ancestor), tail).replace(/[\\/]$/, '');
    ancestor = parent;
  }
  throw new FsError(
    'path_not_found',
    `path traversal exceeded ${MAX_ANCESTOR_HOPS} hops while finding ancestor`,
    { hint: 'path is too deeply nested or filesystem is responding unexpectedly' },
  );
}

const MAX_ANCESTOR_HOPS = 256;

async function statIfPresent(path: string) {
  try {
    return await stat(path);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined;
    throw error;
  }
}

export function assertTrustedForIntent(isTrusted: boolean, intent: FsIntent): void {
  if (isTrusted || (intent !== 'write' && intent !== 'edit')) return;
  throw new FsError(
    'untrusted_workspace',
    `workspace is not trusted; ${intent} operations are forbidden`,
    { hint: 'mark the folder as trusted in the daemon configuration to allow writes' },
  );
}

/** "owner": only the user of the daemon may read new files. "system": as the user's programs make them. */
export type NewFileMode = 'owner' | 'system';

/** Nothing when the user has not decided. */
export function parseNewFileModePolicy(
  env: NodeJS.ProcessEnv,
  warn: (line: string) => void,
): NewFileMode | undefined {
  const given = env[NEW_FILE_MODE_ENV] ?? '';
  const word = given.trim().toLowerCase();
  if (word === '') return undefined;
  if (word === 'system') return 'system';
  if (word !== 'owner' && word !== '0600') {
    warn(
      `ignoring invalid ${NEW_FILE_MODE_ENV}=${given} (expected 'system' or 'owner'); new files keep the 0600 default`,
    );
  }
  return 'owner';
}

const NEW_FILE_MODE_ENV = 'TARN_SERVE_NEW_FILE_MODE';
