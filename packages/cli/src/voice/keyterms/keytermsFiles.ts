/**
 * The file with the user's own terms. It may come with a cloned project, and what stands in it is sent to
 * a service: so it is read only where it can be nothing else than a small file of that project.
 */

import type { BigIntStats } from 'node:fs';
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readSync,
  realpathSync,
} from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { resolvePath } from '@tarn-code/core/config/storage/homeFolder';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { getWorkspaceFolder } from '../../config/settings/settingsPaths.ts';
import { parseKeyterms } from './keytermsContext.ts';

interface KeytermsFileSetting {
  path: string;
  scope: 'system' | 'user';
}

interface KeytermsFileCandidate {
  filePath: string;
  workspaceRoot: string;
  mustBeInWorkspace: boolean;
}

interface CanonicalKeytermsFile {
  filePath: string;
  stat: BigIntStats;
}

/** Without a trusted project, and without a file that can be read, there are none. */
export function readUserKeyterms(settings: LoadedSettings): string[] {
  if (!settings.isTrusted) return [];
  for (const candidate of resolveKeytermsFiles(settings)) {
    try {
      const file = canonicalizeKeytermsFile(candidate);
      const terms = parseKeyterms((file && readRegularFileNoFollow(file)) ?? '');
      if (terms.length > 0) return terms;
    } catch {
      // Dictation works without them.
    }
  }
  return [];
}

export function resolveKeytermsFiles(settings: LoadedSettings): KeytermsFileCandidate[] {
  const workspaceFile = settings.workspace.path;
  if (!workspaceFile) return [];
  const workspaceRoot = getWorkspaceFolder(workspaceFile);
  const written = readKeytermsFileSettings(settings);
  if (written.length === 0) {
    const filePath = join(dirname(workspaceFile), DEFAULT_KEYTERMS_FILENAME);
    return [{ filePath, workspaceRoot, mustBeInWorkspace: true }];
  }
  return written.map(({ path, scope }) => {
    const isOwnPath = isAbsolute(path) || /^~(?:[/\\]|$)/.test(path);
    return {
      filePath: isOwnPath ? resolvePath(path) : resolve(workspaceRoot, path),
      workspaceRoot,
      mustBeInWorkspace: scope === 'system' || !isOwnPath,
    };
  });
}

/** A project can't name one: its file has a fixed place. */
export function readKeytermsFileSettings({ system, user }: LoadedSettings): KeytermsFileSetting[] {
  const scopes = [
    ['system', system],
    ['user', user],
  ] as const;
  return scopes.flatMap(([scope, { settings }]) => {
    const path = settings.general?.voice?.keytermsFile;
    return typeof path === 'string' && path.trim() ? [{ path: path.trim(), scope }] : [];
  });
}

/** Nothing for links, pipes, what has a second name elsewhere, and what lies outside. */
export function canonicalizeKeytermsFile({
  filePath,
  workspaceRoot,
  mustBeInWorkspace,
}: KeytermsFileCandidate): CanonicalKeytermsFile | undefined {
  const stat = lstatSync(filePath, { bigint: true, throwIfNoEntry: false });
  if (!stat || !isSmallFile(stat)) return undefined;
  const canonical = join(realpathSync(dirname(filePath)), basename(filePath));
  if (mustBeInWorkspace && !isSubpath(realpathSync(workspaceRoot), canonical)) return undefined;
  return { filePath: canonical, stat };
}

/** Nothing when another file has taken its place since it was looked at. */
export function readRegularFileNoFollow({
  filePath,
  stat,
}: CanonicalKeytermsFile): string | undefined {
  const file = openSync(filePath, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    const opened = fstatSync(file, { bigint: true });
    if (!isSmallFile(opened) || IDENTITY.some(key => opened[key] !== stat[key])) return undefined;
    const bytes = Buffer.alloc(MAX_KEYTERMS_FILE_BYTES + 1);
    let length = 0;
    for (let added = 1; added > 0 && length < bytes.length; length += added) {
      added = readSync(file, bytes, length, bytes.length - length, null);
    }
    return length > MAX_KEYTERMS_FILE_BYTES ? undefined : bytes.toString('utf8', 0, length);
  } finally {
    closeSync(file);
  }
}

function isSmallFile(stat: BigIntStats): boolean {
  return stat.isFile() && stat.nlink <= 1n && stat.size <= BigInt(MAX_KEYTERMS_FILE_BYTES);
}

const IDENTITY = ['dev', 'ino', 'mode', 'size', 'mtimeNs', 'ctimeNs'] as const;
const DEFAULT_KEYTERMS_FILENAME = 'keyterms.txt';
const MAX_KEYTERMS_FILE_BYTES = 64 * 1024;
// Windows has neither of the last two.
const {
  O_RDONLY,
  O_NOFOLLOW = 0,
  O_NONBLOCK = 0,
}: typeof constants & {
  O_NOFOLLOW?: number;
  O_NONBLOCK?: number;
} = constants;
