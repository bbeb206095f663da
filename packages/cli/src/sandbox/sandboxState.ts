/**
 * Sessions of all projects keep backups, lists and logs in the same folders. The container gets folders in
 * their place that hold what belongs to its own project, and what it leaves there is put back afterwards.
 */

import {
  appendFileSync,
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { getProjectHash, Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { FILE_HISTORY_DIR } from '@tarn-code/core/sessions/fileHistory/backups';
import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { listFolderTreeSync } from '@tarn-code/core/utils/files/folderTree';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { readRegularFile } from '@tarn-code/core/utils/files/regularFile';
import { isPidAlive } from '@tarn-code/core/utils/process/processIdentity';

export interface SandboxState {
  /** The folders that the container gets in place of the shared ones. */
  folders: ReadonlyArray<{ from: string; to: string }>;
  /** Here are the empty folders that hide others. */
  emptyFolder: string;
  /** For copies of files without the keys that the session does not use. */
  keysFolder: string;
  /** Of sessions that are not at work. They can be read. */
  closedTranscripts: readonly string[];
  /** The program that started the container, which goes on when this process is killed. */
  noteRunner(pid: number): void;
  /** Once the container has ended. */
  putBack(): void;
}

interface SharedFolder {
  path: string;
  /** Whether files only grow: then the container begins with none, and its lines are added. */
  isAppended: boolean;
  isEntry(name: string): boolean;
}

export function getSharedFolders(): SharedFolder[] {
  const home = Storage.getGlobalTarnDir();
  const base = Storage.getRuntimeBaseDir();
  const ofSession = (path: string, extension: string, isAppended = false): SharedFolder => {
    const isEntry = (name: string) =>
      name.endsWith(extension) && isValidSessionId(name.slice(0, name.length - extension.length));
    return { path, isAppended, isEntry };
  };
  const isUsageFile = (name: string) => /^(?:sessions|tokens-\d{4}-\d\d)\.jsonl$/.test(name);
  return [
    ofSession(join(home, FILE_HISTORY_DIR), ''),
    ofSession(Storage.getPlansDir(), '.md'),
    ofSession(join(base, 'todos'), '.json'),
    ofSession(Storage.getGlobalDebugDir(), '.log', true),
    { path: join(home, 'usage'), isAppended: true, isEntry: isUsageFile },
  ];
}

/**
 * Of the sessions that were there before, only the one at work gets back what it has changed. Backups that
 * an agent has forged for another one would be brought into the user's files by a rewind outside.
 */
export function createSandboxState(
  project: string,
  isAtWork: (sessionId: string) => boolean = () => true,
): SandboxState {
  recoverSandboxStates();
  const folder = join(getStatesFolder(), `${getProjectHash(project)}-${process.pid}`);
  rmSync(folder, { recursive: true, force: true });
  const ownSessions = listSessions(project);
  const closed = [...ownSessions].filter(id => !isAtWork(id));
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // Also for the one who finds what a killed sandbox has left.
  writeFileSync(join(folder, CLOSED_SESSIONS), closed.join('\n'));
  const folders = getSharedFolders().map(shared => {
    const from = join(folder, basename(shared.path));
    // The container tool would make them as another user.
    for (const path of [from, shared.path]) mkdirSync(path, { recursive: true, mode: 0o700 });
    if (!shared.isAppended) {
      for (const name of readdirSync(shared.path)) {
        const owner = getOwner(name);
        if (!shared.isEntry(name) || !ownSessions.has(owner)) continue;
        const isOpen = isAtWork(owner);
        // Backups may be many, and only a rewind of their own session needs them.
        if (!isOpen && basename(shared.path) === FILE_HISTORY_DIR) continue;
        lend(join(shared.path, name), join(from, name), isOpen);
      }
    }
    return { from, to: shared.path };
  });
  return {
    folders,
    emptyFolder: join(folder, 'empty'),
    keysFolder: join(folder, 'keys'),
    closedTranscripts: listNewestTranscripts(project, closed),
    noteRunner(pid) {
      try {
        writeFileSync(join(folder, RUNNER), String(pid));
      } catch (error) {
        // The container runs by now, and its end is watched.
        logger.warn('Which process runs the sandbox could not be noted:', error);
      }
    },
    putBack: () => putBack(folder, ownSessions),
  };
}

/** Puts back what containers have left whose `tarn` was killed. */
export function recoverSandboxStates(): void {
  for (const name of listNames(getStatesFolder())) {
    if (!isOfLiveProcess(name)) putBack(join(getStatesFolder(), name), new Set());
  }
}

/** Whether any sandbox runs. */
export function isSandboxRunning(): boolean {
  return listNames(getStatesFolder()).some(isOfLiveProcess);
}

function isOfLiveProcess(name: string): boolean {
  const runner = readTextIfPresent(join(getStatesFolder(), name, RUNNER));
  return [/-(\d+)$/.exec(name)?.[1], runner].some(pid => isPidAlive(Number(pid)));
}

const RUNNER = 'runner';
const CLOSED_SESSIONS = 'closed-sessions';

function getStatesFolder(): string {
  return join(Storage.getGlobalTarnDir(), 'sandboxes');
}

function listSessions(project: string): Set<string> {
  const names = listNames(join(new Storage(project).getProjectDir(), 'chats'));
  return new Set(names.filter(name => name.endsWith('.jsonl')).map(getOwner));
}

/** Each takes a mount of its own, and very old ones are hardly resumed. */
function listNewestTranscripts(project: string, sessions: readonly string[]): string[] {
  const wanted = new Set(sessions);
  const chats = join(new Storage(project).getProjectDir(), 'chats');
  return listNames(chats)
    .filter(name => name.endsWith('.jsonl') && wanted.has(getOwner(name)))
    .map(name => join(chats, name))
    .map(path => ({ path, status: lstatSync(path) }))
    .filter(({ status }) => status.isFile())
    .toSorted((one, other) => other.status.mtimeMs - one.status.mtimeMs)
    .slice(0, MAX_CLOSED_TRANSCRIPTS)
    .map(({ path }) => path);
}

const MAX_CLOSED_TRANSCRIPTS = 500;

/** Lists of agents are named by their session, too. */
function getOwner(name: string): string {
  return name.slice(0, UUID_LENGTH).toLowerCase();
}

const UUID_LENGTH = 36;

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  }
}

/** A second name costs no room. Through it, the file itself can be written. */
function lend(source: string, target: string, isOpen: boolean): void {
  const status = lstatSync(source);
  if (status.isDirectory()) {
    mkdirSync(target, { mode: 0o700 });
    for (const name of readdirSync(source)) lend(join(source, name), join(target, name), isOpen);
  } else if (status.isFile()) {
    if (isOpen && tryToLink(source, target)) return;
    copyFileSync(source, target);
    utimesSync(target, status.atime, status.mtime);
  }
}

function tryToLink(source: string, target: string): boolean {
  try {
    linkSync(source, target);
    return true;
  } catch {
    // Some file systems have no links.
    return false;
  }
}

/** `mayReplace` names the sessions whose files were lent. Those of others are never touched. */
function putBack(folder: string, mayReplace: ReadonlySet<string>): void {
  let isComplete = true;
  const closed = new Set(readTextIfPresent(join(folder, CLOSED_SESSIONS))?.split('\n'));
  for (const shared of getSharedFolders()) {
    const from = join(folder, basename(shared.path));
    for (const name of listNames(from).filter(shared.isEntry)) {
      const source = join(from, name);
      const target = join(shared.path, name);
      try {
        if (shared.isAppended) append(source, target);
        else if (!closed.has(getOwner(name))) move(source, target, mayReplace.has(getOwner(name)));
        rmSync(source, { recursive: true, force: true });
      } catch (error) {
        isComplete = false;
        logger.warn(`${source} could not be put back:`, error);
      }
    }
  }
  // Else the next sandbox tries again.
  if (isComplete) rmSync(folder, { recursive: true, force: true });
}

/** What is neither a file nor a folder stays behind: a link could lead later writers anywhere. */
function move(source: string, target: string, mayReplace: boolean): void {
  const status = lstatSync(source);
  const existing = lstatSync(target, { throwIfNoEntry: false });
  if (status.isDirectory()) {
    if (existing && !(mayReplace && existing.isDirectory())) return;
    mkdirSync(target, { recursive: true, mode: 0o700 });
    for (const name of readdirSync(source)) {
      move(join(source, name), join(target, name), mayReplace);
    }
  } else if (status.isFile()) {
    if (existing && !(mayReplace && status.mtimeMs > existing.mtimeMs)) return;
    mkdirSync(dirname(target), { recursive: true, mode: 0o700 });
    try {
      renameSync(source, target);
    } catch (error) {
      if (!hasErrorCode(error, 'EXDEV')) throw error;
      copyFileSync(source, target);
    }
  }
}

function append(source: string, target: string): void {
  if (!lstatSync(source).isFile() || statSync(source).size === 0) return;
  appendFileSync(target, readRegularFile(source, MAX_APPENDED_BYTES), { mode: 0o600 });
  // Users find the log of the last session by this name.
  const latest = join(Storage.getGlobalDebugDir(), 'latest');
  if (dirname(target) !== dirname(latest)) return;
  try {
    rmSync(latest, { force: true });
    symlinkSync(basename(target), latest);
  } catch {
    // Some file systems have no links.
  }
}

const MAX_APPENDED_BYTES = 256 * 1024 * 1024;

/**
 * Deletes pipes, and links that lead to other folders. This program makes none. Sessions outside would
 * write through a link, and wait at a pipe for ever.
 */
export function removeTraps(folder: string): void {
  if (!existsSync(folder)) return;
  for (const entry of listFolderTreeSync(folder)) {
    if (!entry.isSymbolicLink() && !entry.isFIFO()) continue;
    const path = join(entry.parentPath, entry.name);
    // The log of the last session has a second name.
    if (entry.isSymbolicLink() && !/[\\/]|^\.\.?$/.test(readlinkSync(path))) continue;
    logger.warn(`${path} was made in a sandbox and is no file. It is deleted.`);
    rmSync(path, { force: true });
  }
}

const logger = createDebugLogger('SANDBOX');
