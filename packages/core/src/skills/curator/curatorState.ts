/*
 * Keeps what is known of the agent's own skills between runs, in one JSON file for each project.
 * To change it, a caller enters withCuratorLock, reads the state, takes an entry from getUsage,
 * puts the changed entry back and writes the whole state. Reading and writing take no lock
 * themselves, so whatever was read before the lock has to be read again inside it. A file that
 * fails the checks is refused as a whole, not repaired.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { TARN_DIR } from '../../config/storage/homeFolder.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { withFileLock } from '../../utils/files/fileLock.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { getArchivedSkillsRoot, getProjectSkillsRoot } from '../skillPaths.ts';
import {
  isManagedDirectoryName,
  lstatIfPresent,
  type ManagedSkill,
  readRegularFileNoFollow,
  UnsafePathError,
} from './managedSkills.ts';

export interface CuratorState {
  /** Absent when the curator has never run. */
  lastRunAt?: string;
  /** By the names of their folders. */
  skills: Record<string, SkillUsage>;
}

/** Times are ISO 8601. */
export interface SkillUsage {
  /**
   * Taken afresh from the manifest whenever getUsage runs; the key of the entry is the folder
   * name, which need not be the same.
   */
  skillName: string;
  firstSeenAt: string;
  /** The last use, or when it was first seen. */
  lastActivityAt: string;
  lastUsedAt?: string;
  useCount: number;
  /**
   * The state at the last write. Time goes on after it, so the status works out active and stale
   * anew.
   */
  state: SkillState;
  pinned: boolean;
  /**
   * Set when a run moves the folder away; a use, or a later run that finds the folder back in
   * place, removes it.
   */
  archivedAt?: string;
}

export type SkillState = 'active' | 'stale' | 'archived';

export function getCuratorPaths(projectRoot: string) {
  const projectFolder = join(projectRoot, TARN_DIR);
  return {
    projectFolder,
    skillsRoot: getProjectSkillsRoot(projectRoot),
    archiveRoot: getArchivedSkillsRoot(projectRoot),
    statePath: join(projectFolder, 'skill-curator.json'),
    /** Beside it lies the lock while a process holds it. */
    lockPath: join(projectFolder, 'skill-curator'),
  };
}

/** Fails for a file that can't be understood: it may hold what the user has pinned. */
export async function readState(statePath: string): Promise<CuratorState> {
  const status = await lstatIfPresent(statePath);
  if (!status) return { skills: {} };
  if (!status.isFile()) throw new UnsafePathError(statePath);
  // Checked before the file is opened, so that a file of excessive size gets the message that
  // tells the user what to do.
  if (status.size > MAX_STATE_BYTES) throw new InvalidStateError(statePath);
  let text: string;
  try {
    ({ text } = await readRegularFileNoFollow(statePath, MAX_STATE_BYTES));
  } catch (error) {
    // The file may vanish between the look at it and the opening; that counts as never having been
    // there.
    if (hasErrorCode(error, 'ENOENT')) return { skills: {} };
    throw new UnsafePathError(statePath, undefined, { cause: error });
  }
  const state = parseState(parseJson(text));
  if (!state) throw new InvalidStateError(statePath);
  return state;
}

export function writeState(statePath: string, state: CuratorState): Promise<void> {
  // Mode 0o600 lets only the owner read and write the file.
  return atomicWriteJSON(statePath, state, { mode: 0o600, forceMode: true, noFollow: true });
}

export class InvalidStateError extends Error {
  override name = 'InvalidStateError';

  constructor(statePath: string) {
    super(
      `Invalid auto-skill curator state at ${statePath}. You may delete the file: then the curator begins anew, and no skill is pinned.`,
    );
  }
}

/** Runs an operation while no other process changes the curator's files of this project. */
export async function withCuratorLock<Result>(
  projectRoot: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const { projectFolder, lockPath } = getCuratorPaths(projectRoot);
  // Not recursive, so a missing project root is an error and is not created. EEXIST also comes for
  // a file or a link of that name, hence the check that follows.
  await mkdir(projectFolder).catch(error => {
    if (!hasErrorCode(error, 'EEXIST')) throw error;
  });
  if (!(await lstatIfPresent(projectFolder))?.isDirectory()) {
    throw new UnsafePathError(projectFolder);
  }
  // A process that waits for a lock reads it, and a pipe would keep it for ever.
  const lock = await lstatIfPresent(`${lockPath}.lock`);
  if (lock && !lock.isFile()) throw new UnsafePathError(`${lockPath}.lock`);
  return withFileLock(lockPath, operation);
}

/** What is known of a skill, under its present name. */
export function getUsage(
  { skills }: CuratorState,
  { directoryName, skillName, modifiedAt }: ManagedSkill,
  firstSeenAt = modifiedAt,
): SkillUsage {
  const known = Object.hasOwn(skills, directoryName) ? skills[directoryName] : undefined;
  // A copy: callers may change it freely, and nothing reaches the state until they put it back
  // under the folder name.
  if (known) return { ...known, skillName };
  // Activity starts at firstSeenAt. A caller that passes the present time gives an old skill its
  // full time: a file unchanged for 90 days is 0 days idle when a run first meets it.
  return {
    skillName,
    firstSeenAt,
    lastActivityAt: firstSeenAt,
    useCount: 0,
    state: 'active',
    pinned: false,
  };
}

const MAX_STATE_BYTES = 1024 * 1024;

function parseState(value: unknown): CuratorState | undefined {
  if (!isRecord(value) || !isRecord(value['skills'])) return undefined;
  const { lastRunAt } = value;
  if (lastRunAt !== undefined && !isTime(lastRunAt)) return undefined;
  const entries = Object.entries(value['skills']);
  // One bad entry makes the whole state invalid. Dropping it alone would lose a pin without a word
  // at the next write.
  const isValid = entries.every(([name, usage]) => isManagedDirectoryName(name) && isUsage(usage));
  if (!isValid) return undefined;
  return {
    ...(lastRunAt !== undefined && { lastRunAt }),
    skills: Object.fromEntries(entries) as Record<string, SkillUsage>,
  };
}

function isUsage(value: unknown): value is SkillUsage {
  if (!isRecord(value)) return false;
  const { skillName, firstSeenAt, lastActivityAt, lastUsedAt, archivedAt } = value;
  return (
    typeof skillName === 'string' &&
    [firstSeenAt, lastActivityAt].every(isTime) &&
    [lastUsedAt, archivedAt].every(time => time === undefined || isTime(time)) &&
    Number.isSafeInteger(value['useCount']) &&
    ['active', 'stale', 'archived'].includes(String(value['state'])) &&
    typeof value['pinned'] === 'boolean'
  );
}

/**
 * A time that can't be parsed would make the idle time NaN, and no comparison with NaN is true:
 * the skill would never age.
 */
function isTime(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}
