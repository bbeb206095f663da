// An archived session lies in a folder of its own, with all its side files. The transcript is moved
// last: where it is, the session is.
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { moveSessionPrSidecar } from '../../git/platforms/sessionPullRequests.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import { SessionIdCaseConflictError } from '../store/sessionErrors.ts';
import { acquireLifecycleLease } from '../store/sessionLeases.ts';
import {
  type ArchiveState,
  getChatsDirForState,
  getSessionFilePath,
  getSidecarPath,
  type ProjectStore,
  SIDECAR_KINDS,
  type Sidecar,
} from '../store/sessionPaths.ts';
import {
  type NamesInUse,
  readNamesInUse,
  retitleIfCollidesWithActive,
} from '../store/sessionRename.ts';
import { withDurableDirectories } from './durableDirectory.ts';
import {
  assertMaintainableSessionUnchanged,
  getMaintainableSessionLocation,
  type MaintainableIdentity,
  readFirstMaintainableRecord,
  resolveMaintainableSessionSnapshot,
} from './maintenanceSnapshot.ts';

export interface ArchiveOptions {
  /** Settles sessions that are in both folders, where it is clear which transcript is the whole one. */
  resolveConflicts?: boolean;
}

/**
 * Each distinct id ends up in exactly one list of the result, either under its outcome or among
 * the errors.
 */
interface MoveResult {
  resolvedConflicts: string[];
  notFound: string[];
  errors: Array<{ sessionId: string; error: unknown }>;
}

export interface ArchiveResult extends MoveResult {
  archived: string[];
  alreadyArchived: string[];
}

export interface UnarchiveResult extends MoveResult {
  unarchived: string[];
  alreadyActive: string[];
}

export async function archiveSessions(
  store: ProjectStore,
  sessionIds: readonly string[],
  options?: ArchiveOptions,
): Promise<ArchiveResult> {
  const { moved, already, ...rest } = await moveAll(store, sessionIds, 'archived', options);
  return { archived: moved, alreadyArchived: already, ...rest };
}

export async function unarchiveSessions(
  store: ProjectStore,
  sessionIds: readonly string[],
  options?: ArchiveOptions,
): Promise<UnarchiveResult> {
  const { moved, already, ...rest } = await moveAll(store, sessionIds, 'active', options);
  return { unarchived: moved, alreadyActive: already, ...rest };
}

/**
 * These are also the names of the lists in the result of moveAll, which files each id under the
 * outcome that it gets back.
 */
type Outcome = 'moved' | 'already' | 'resolvedConflicts' | 'notFound';

async function moveAll(
  store: ProjectStore,
  sessionIds: readonly string[],
  target: ArchiveState,
  { resolveConflicts = false }: ArchiveOptions = {},
): Promise<MoveResult & { moved: string[]; already: string[] }> {
  const result: MoveResult & Record<Outcome, string[]> = {
    moved: [],
    already: [],
    resolvedConflicts: [],
    notFound: [],
    errors: [],
  };
  let names: Promise<NamesInUse> | undefined;
  const move: Move = {
    store,
    target,
    resolveConflicts,
    // The names are read when the first session needs them and then shared by the whole call. The
    // promise itself is kept, so a failed read fails for the later sessions as well. Archiving
    // doesn't ask for them.
    getNames: () => (names ??= readNamesInUse(store)),
  };
  // Without the Set, an id given twice would be moved and then also reported as already there. The
  // sessions go one after another, and a failure is noted without stopping the rest.
  for (const sessionId of new Set(sessionIds)) {
    try {
      result[await moveSession(move, sessionId)].push(sessionId);
    } catch (error) {
      result.errors.push({ sessionId, error });
    }
  }
  return result;
}

interface Move {
  store: ProjectStore;
  target: ArchiveState;
  resolveConflicts: boolean;
  getNames: () => Promise<NamesInUse>;
}

/**
 * Looks twice: once without the lease, to answer the simple cases cheaply, and once under it. Only
 * the second look decides what is moved.
 */
async function moveSession(move: Move, sessionId: string): Promise<Outcome> {
  const { store, target, resolveConflicts } = move;
  const before = await getMaintainableSessionLocation(store, sessionId);
  if (!before) return 'notFound';
  // A transcript in the right folder is not enough: side files left in the other one still have to
  // be fetched, which needs the lease.
  if (before === target && !hasStraySidecars(store, sessionId, target)) return 'already';
  const lease = await acquireLifecycleLease(store, sessionId);
  try {
    // The session may have been moved or deleted while the lease was being acquired. A session
    // that has turned out foreign by now throws here and lands among the errors.
    let { location, identities } = await resolveMaintainableSessionSnapshot(store, sessionId);
    const isConflict = location === 'conflict';
    if (isConflict) {
      if (!resolveConflicts) {
        throw new SessionIdCaseConflictError(sessionId, { candidateSessionId: sessionId });
      }
      // From here on the location is the folder of the kept transcript. When archiving, a kept one
      // in the active folder still has to be moved, while one in the archive only needs its side
      // files gathered.
      location = await settleConflict(sessionId, identities);
    }
    if (!location) return 'notFound';
    if (location !== target) await moveFiles(move, sessionId);
    else await gatherStraySidecars(store, sessionId, target);
    if (isConflict) return 'resolvedConflicts';
    // moveFiles doesn't change the location, so it still says where the session was before.
    return location === target ? 'already' : 'moved';
  } finally {
    await lease.release();
  }
}

/** All files or none. */
async function moveFiles({ store, target, getNames }: Move, sessionId: string): Promise<void> {
  const { storage } = store;
  const source: ArchiveState = target === 'active' ? 'archived' : 'active';
  const from = getSessionFilePath(storage, sessionId, source);
  const to = getSessionFilePath(storage, sessionId, target);
  // Comes before the snapshot: if it writes to the transcript, a snapshot from before that would
  // no longer match and the move would be refused.
  if (target === 'active') await retitleIfCollidesWithActive(store, from, await getNames());
  const snapshot = await resolveMaintainableSessionSnapshot(store, sessionId);

  mkdirSync(dirname(to), { recursive: true });
  const folders = [source, target].map(state => getChatsDirForState(storage, state));
  // Each step is added only after its move has succeeded, so a rollback touches nothing that was
  // not moved.
  const undo: Array<() => unknown> = [];
  try {
    await withDurableDirectories(folders, async () => {
      for (const sidecar of SIDECAR_KINDS) {
        const old = getSidecarPath(storage, sidecar, sessionId, source);
        const moved = getSidecarPath(storage, sidecar, sessionId, target);
        if (await moveSidecar(sidecar, old, moved)) {
          undo.push(() => moveSidecar(sidecar, moved, old));
        }
      }
      // Nothing is awaited between this check and the rename. It looks at both folders, so it also
      // fails when a transcript has turned up at the target, which the rename could otherwise
      // replace.
      assertMaintainableSessionUnchanged(store, sessionId, snapshot);
      renameSync(from, to);
      // Needed although it is the last step: withDurableDirectories can still fail after it, and
      // then the transcript has to go back first.
      undo.push(() => renameSync(to, from));
    });
  } catch (error) {
    for (const step of undo.reverse()) {
      try {
        await step();
      } catch (failure) {
        // A step that fails is only reported, so that the others still run and the caller gets the
        // error that stopped the move.
        store.warn(
          `A file of the session ${sessionId} could not be moved back: ${getErrorMessage(failure)}`,
        );
      }
    }
    throw error;
  }
}

/** False when there is no such file. */
async function moveSidecar(kind: Sidecar, source: string, target: string): Promise<boolean> {
  if (kind !== 'pr') return moveOptionalFile(source, target);
  if (!existsSync(source)) return false;
  // A daemon may write it at any time, so there can be one in both folders.
  await moveSessionPrSidecar(source, target);
  return true;
}

/** Nothing is ever overwritten. */
function moveOptionalFile(source: string, target: string): boolean {
  if (!existsSync(source)) return false;
  // A rename can silently replace an existing file, hence the look beforehand. During a move, the
  // error makes moveFiles put back what it has moved so far.
  if (existsSync(target)) {
    throw new Error('Archive sidecar conflict: destination already exists');
  }
  mkdirSync(dirname(target), { recursive: true });
  renameSync(source, target);
  return true;
}

/** A move that was cut short has left side files in one folder and the transcript in the other. */
function hasStraySidecars(store: ProjectStore, sessionId: string, home: ArchiveState): boolean {
  return listStraySidecars(store, sessionId, home).length > 0;
}

async function gatherStraySidecars(
  store: ProjectStore,
  sessionId: string,
  home: ArchiveState,
): Promise<void> {
  // There is no rollback here, since each file that was moved is now where it belongs. After a
  // failure the next call finds those that remain.
  for (const { kind, from, to } of listStraySidecars(store, sessionId, home)) {
    await moveSidecar(kind, from, to);
  }
}

function listStraySidecars(
  { storage }: ProjectStore,
  sessionId: string,
  home: ArchiveState,
): Array<{ kind: Sidecar; from: string; to: string }> {
  const away: ArchiveState = home === 'active' ? 'archived' : 'active';
  // Lists only what moveSidecar can bring home. Where both folders hold a file, the one at home
  // stays and the other is left alone, except for 'pr', whose own move copes with two.
  return SIDECAR_KINDS.map(kind => ({
    kind,
    from: getSidecarPath(storage, kind, sessionId, away),
    to: getSidecarPath(storage, kind, sessionId, home),
  })).filter(({ kind, from, to }) => existsSync(from) && (kind === 'pr' || !existsSync(to)));
}

/** Keeps the transcript that holds all of the other one, and puts that one aside under another name. */
async function settleConflict(
  sessionId: string,
  identities: readonly MaintainableIdentity[],
): Promise<ArchiveState> {
  // Sorts a copy, as the list is read-only. With equal sizes the order of the snapshot stays, and
  // the second one counts as the longer.
  const [shorter, longer] = [...identities].sort((a, b) => a.size - b.size);
  if (!shorter || !longer) throw new Error(`The session ${sessionId} is in one folder only.`);
  let kept = longer;
  let aside = shorter;
  // An empty transcript is the beginning of any other, so the longer one is kept without looking
  // for records.
  if (!(await isBeginningOf(shorter, longer))) {
    // Neither continues the other, so only damage can decide. If both hold records, the conflict
    // stays and nothing is renamed. If just the shorter one does, it is kept; if neither does, the
    // longer one stays.
    const [isShorterWhole, isLongerWhole] = await Promise.all([shorter, longer].map(hasRecords));
    if (isShorterWhole && isLongerWhole) {
      throw new SessionIdCaseConflictError(sessionId, { candidateSessionId: sessionId });
    }
    if (isShorterWhole) [kept, aside] = [shorter, longer];
  }
  // Has to happen before moveFiles, which needs the place at the target to be free. The file is
  // kept under a name that the session's lookup doesn't use.
  await rename(aside.filePath, `${aside.filePath}.superseded-${Date.now()}`);
  return kept.state;
}

/**
 * Throws when the first record is too long to be read, which leaves the conflict unsettled.
 */
async function hasRecords({ filePath }: MaintainableIdentity): Promise<boolean> {
  const file = await openRegularFile(filePath);
  try {
    return (await readFirstMaintainableRecord(file, filePath)) !== undefined;
  } finally {
    await file.close();
  }
}

async function isBeginningOf(
  shorter: MaintainableIdentity,
  longer: MaintainableIdentity,
): Promise<boolean> {
  const files = await Promise.all(
    [shorter, longer].map(({ filePath }) => openRegularFile(filePath)),
  );
  try {
    const buffers = files.map(() => Buffer.allocUnsafe(COMPARED_BYTES));
    // A shorter file of 600,000 bytes is compared at 0, 262,144 and 524,288, the last time with
    // 75,712 bytes. What the longer one has beyond that is not read.
    for (let position = 0; position < shorter.size; position += COMPARED_BYTES) {
      const length = Math.min(COMPARED_BYTES, shorter.size - position);
      const [one, other] = await Promise.all(
        files.map(async (file, index) => {
          // Both files are read at the same time, so each needs a buffer of its own.
          const { bytesRead } = await file.read(buffers[index]!, 0, length, position);
          return buffers[index]!.subarray(0, bytesRead);
        }),
      );
      // The length is checked too, because two reads that both came back short could be equal
      // without covering the whole part.
      if (!one || !other || one.length !== length || !one.equals(other)) return false;
    }
    return true;
  } finally {
    await Promise.all(files.map(file => file.close()));
  }
}

const COMPARED_BYTES = 256 * 1024;
