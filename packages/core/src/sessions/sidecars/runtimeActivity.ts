// Whether some process may still run a session. It counts as ended only when a status file proves its
// process gone and no other one proves it alive.
import type { Dirent } from 'node:fs';
import { readdir, realpath } from 'node:fs/promises';
import { hostname } from 'node:os';
import { isAbsolute, join, relative, resolve } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { isPidAlive } from '../../utils/process/processIdentity.ts';
import { readRuntimeStatus } from './runtimeStatus.ts';

/**
 * "missing" also covers a file that makes no sense or names another session.
 */
export type RuntimeState = 'active' | 'dead' | 'missing';

/** "incomplete" means that the limit of a scan was reached. */
export type RuntimeScanResult = 'active' | 'dead' | 'not-found' | 'incomplete';

/**
 * Goes from the cheap places to the costly one: the exact path for each root and base, then all
 * project folders of the base, and at last a scan below the roots. An active state ends the search
 * at once, while a dead one is only remembered, because a later file may still show a living
 * process.
 */
export async function isSessionRuntimeActive(
  sessionId: string,
  projectRoots: string | readonly string[],
): Promise<boolean> {
  const roots = [...new Set([projectRoots].flat().map(root => resolve(root)))];
  let hasSeenDead = false;
  for (const base of getRuntimeBaseCandidates(roots)) {
    for (const root of roots) {
      const path = new Storage(root, base).getRuntimeStatusPath(sessionId);
      const state = await getRuntimeStatusPathState(path, sessionId);
      if (state === 'active') return true;
      hasSeenDead ||= state === 'dead';
    }
    const state = await getRuntimeStatusStateInBase(base, sessionId);
    if (state === 'active') return true;
    hasSeenDead ||= state === 'dead';
  }
  const found = await scanRuntimeStatusUnderRoots(roots, sessionId);
  // A scan that was cut short counts as active, since the folders it didn't reach may hold the
  // file of a living process.
  if (found === 'active' || found === 'incomplete') return true;
  // Without any status file the answer is true. One dead file and nothing active gives false.
  return !hasSeenDead && found !== 'dead';
}

/** A base that lies inside of one project is looked for in the others too. */
export function getRuntimeBaseCandidates(projectRoots: readonly string[]): string[] {
  const current = resolve(Storage.getRuntimeBaseDir());
  // With the roots /a and /b and the base /a/x, only /a yields a path inside, "x", and the
  // candidates become /a/x and /b/x. An empty path means that the base is the root itself, and an
  // absolute one that it lies on another drive.
  const inside = projectRoots
    .map(root => relative(root, current))
    .filter(path => path && !path.startsWith('..') && !isAbsolute(path));
  const others = inside.flatMap(path => projectRoots.map(root => join(root, path)));
  return [...new Set([current, ...others])];
}

export async function getRuntimeStatusStateInBase(
  runtimeBase: string,
  sessionId: string,
): Promise<RuntimeState> {
  const projects = join(runtimeBase, 'projects');
  let result: RuntimeState = 'missing';
  for (const entry of await listFolder(projects)) {
    if (!entry.isDirectory()) continue;
    const path = join(projects, entry.name, 'chats', `${sessionId}.runtime.json`);
    const state = await getRuntimeStatusPathState(path, sessionId);
    if (state === 'active') return state;
    // The loop goes on after a dead state, as another project folder may hold an active one.
    if (state === 'dead') result = state;
  }
  return result;
}

export async function scanRuntimeStatusUnderRoots(
  roots: readonly string[],
  sessionId: string,
): Promise<RuntimeScanResult> {
  // The set and the counter are shared by all roots, so overlapping roots are walked once and the
  // limit holds for the whole scan.
  const visited = new Set<string>();
  const counter = { scanned: 0 };
  let result: RuntimeScanResult = 'not-found';
  for (const root of roots) {
    const found = await scanRuntimeStatusDir(root, sessionId, visited, counter);
    if (found === 'active' || found === 'incomplete') return found;
    if (found === 'dead') result = found;
  }
  return result;
}

/** Looks for folders that other processes may have used as their runtime base. */
export async function scanRuntimeStatusDir(
  folder: string,
  sessionId: string,
  visited: Set<string>,
  counter: { scanned: number },
): Promise<RuntimeScanResult> {
  if (counter.scanned >= SCAN_LIMIT) return 'incomplete';
  // Counts before the check for repeated folders, so a folder met twice uses up the limit twice.
  counter.scanned += 1;
  // The real path makes two ways to the same folder count as one, which also keeps the walk from
  // going in circles.
  const path = await realpath(folder).catch(() => resolve(folder));
  if (visited.has(path)) return 'not-found';
  visited.add(path);

  let result: RuntimeScanResult = 'not-found';
  for (const entry of await listFolder(folder)) {
    if (!entry.isDirectory()) continue;
    let found: RuntimeState | RuntimeScanResult = 'not-found';
    // The folder that contains "projects" is taken for a runtime base. Its projects are checked by
    // their fixed layout and not scanned any deeper.
    if (entry.name === 'projects') found = await getRuntimeStatusStateInBase(folder, sessionId);
    else if (!isSkipped(entry.name)) {
      found = await scanRuntimeStatusDir(join(folder, entry.name), sessionId, visited, counter);
    }
    if (found === 'active' || found === 'incomplete') return found;
    if (found === 'dead') result = found;
  }
  return result;
}

const SCAN_LIMIT = 2000;

/**
 * Applies to the folders found during a scan, not to the roots themselves.
 */
function isSkipped(name: string): boolean {
  return name === 'node_modules' || (name.startsWith('.') && name !== '.tarn');
}

export async function getRuntimeStatusPathState(
  path: string,
  sessionId: string,
): Promise<RuntimeState> {
  const status = await readRuntimeStatus(path);
  // Also true when nothing could be read, because the id is then undefined.
  if (status?.sessionId !== sessionId) return 'missing';
  // The processes of another machine can't be asked.
  if (status.hostname !== hostname()) return 'active';
  return isPidAlive(status.pid) ? 'active' : 'dead';
}

async function listFolder(path: string): Promise<Dirent[]> {
  try {
    return await readdir(path, { withFileTypes: true });
  } catch (error) {
    // A folder that isn't there has no entries. Other errors, such as denied access, reach the
    // caller, so that they don't pass for a missing status.
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  }
}
