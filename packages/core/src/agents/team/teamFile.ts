/** The record of a team, and where its files lie. */
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';
import { readProcStartToken } from '../../utils/process/processIdentity.ts';
import { getProcessPlace } from '../../utils/process/processOwner.ts';
import { MAX_NAME_LENGTH, type TeamMember } from './memberNames.ts';

/**
 * `leadPid`, `leadPlace` and `leadStart` belong together: an id alone may mean another process on
 * another machine or at a later time.
 */
export interface TeamFile {
  name: string;
  description?: string;
  members: TeamMember[];
  leadAgentId: string;
  leadPid: number;
  /** Where the process id means something: the home folder may be shared with containers. */
  leadPlace?: string;
  /** Tells the leader's process from a later one with the same id. */
  leadStart?: string;
}

/** The model chooses the name, and folders are made and removed by it. */
export function assertTeamName(name: string): void {
  if (!TEAM_NAME.test(name)) {
    throw new Error(
      `"${name}" can't be the name of a team: use lower-case letters, digits, "-" and "_", at most ${MAX_NAME_LENGTH}.`,
    );
  }
  assertSafePathSegment(name);
}

/**
 * One character and up to 63 more. The first must be a letter or digit, so `.` and `..` can't
 * pass. The error text takes its limit from `MAX_NAME_LENGTH`, so the two have to change together.
 */
const TEAM_NAME = /^[a-z0-9][a-z0-9_-]{0,63}$/;

/**
 * The name is checked before it is joined, so no path is built from a name that leads out of
 * `teams`.
 */
export function getTeamDir(team: string): string {
  assertTeamName(team);
  return join(Storage.getGlobalTarnDir(), 'teams', team);
}

export function getTasksDir(team: string): string {
  assertTeamName(team);
  return join(Storage.getGlobalTarnDir(), 'tasks', team);
}

export function getTeamFilePath(team: string): string {
  return join(getTeamDir(team), 'team.json');
}

export async function makeTeamDirs(team: string): Promise<void> {
  // The team's own folder comes into being on the way to `inboxes`. Folders that exist already are
  // no error, and they keep the mode they have.
  await mkdir(join(getTeamDir(team), 'inboxes'), { recursive: true, mode: 0o700 });
  await mkdir(getTasksDir(team), { recursive: true, mode: 0o700 });
}

export async function writeTeamFile(file: TeamFile): Promise<void> {
  await atomicWriteJSON(getTeamFilePath(file.name), file, { mode: 0o600 });
}

export type TeamLeader = Pick<TeamFile, 'leadPid' | 'leadStart' | 'leadPlace'>;

export function describeLeader(): TeamLeader {
  const leadStart = readProcStartToken(process.pid);
  return { leadPid: process.pid, leadPlace: getProcessPlace(), ...(leadStart && { leadStart }) };
}

/**
 * Rejects when there is no file. So a caller can tell a missing record from one that can't be
 * understood, for which `readLeader` gives undefined.
 */
export async function readTeamText(team: string): Promise<string> {
  return readFile(getTeamFilePath(team), 'utf8');
}

/** The leader's process; nothing when the text does not tell. */
export function readLeader(text: string): TeamLeader | undefined {
  const { leadPid, leadStart, leadPlace } = parseRecord(text) ?? {};
  // To a signal, 0 and negative numbers mean groups of processes, so they can't stand for a
  // leader.
  if (typeof leadPid !== 'number' || !(leadPid > 0)) return undefined;
  return {
    leadPid,
    ...(typeof leadStart === 'string' && { leadStart }),
    ...(typeof leadPlace === 'string' && { leadPlace }),
  };
}

/** Both are tried, and each failure is told. */
export async function deleteTeamDirs(team: string): Promise<void> {
  // Both names are checked here, before anything is removed.
  const folders = [getTeamDir(team), getTasksDir(team)];
  const results = await Promise.allSettled(
    folders.map(folder => rm(folder, { recursive: true, force: true, maxRetries: 3 })),
  );
  // A success becomes an empty list, which `flatMap` drops, so only the reasons remain.
  const failures = results.flatMap(result => (result.status === 'rejected' ? result.reason : []));
  if (failures.length === 0) return;
  // A single failure is thrown as it is and keeps its error code. Only two of them need a common
  // error around them.
  if (failures.length === 1) throw failures[0];
  throw new AggregateError(
    failures,
    `Failed to delete team directories for "${team}": ${failures.map(getErrorMessage).join('; ')}`,
  );
}

function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    // JSON such as `3` or `null` is valid but no record, and is treated like text that can't be
    // parsed.
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
