/** Makes teams, and takes over the names of those whose leader is gone. */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { findOwner } from '../../utils/process/processOwner.ts';
import {
  deleteTeamDirs,
  describeLeader,
  getTeamDir,
  makeTeamDirs,
  readLeader,
  readTeamText,
  type TeamFile,
  type TeamLeader,
  writeTeamFile,
} from './teamFile.ts';
import { withTeamFileLock } from './teamFileLocks.ts';

/** The first session that asks gets the name, and keeps it until `endTeam`. */
export async function createTeam(
  name: string,
  { description, leadAgentId }: Pick<TeamFile, 'description' | 'leadAgentId'>,
): Promise<TeamFile> {
  const folder = getTeamDir(name);
  await mkdir(dirname(folder), { recursive: true, mode: 0o700 });
  return withTeamFileLock(folder, async () => {
    if (existsSync(folder) && !(await tryReclaimStaleTeam(name))) {
      throw new Error(
        `There is a team "${name}" already, and its leader is still at work. Choose another name.`,
      );
    }
    const file: TeamFile = {
      name,
      ...(description && { description }),
      members: [],
      leadAgentId,
      ...describeLeader(),
    };
    await makeTeamDirs(name);
    await writeTeamFile(file);
    led.add(folder);
    return file;
  });
}

/** Removes all files of a team that this process leads, and gives its name free. */
export async function endTeam(name: string): Promise<void> {
  const folder = getTeamDir(name);
  await withTeamFileLock(folder, async () => {
    await deleteTeamDirs(name);
    led.delete(folder);
  });
}

/**
 * Removes a team whose leader has gone, and tells whether the name is free now. The caller holds the
 * lock: a team that is being made has no file yet.
 */
async function tryReclaimStaleTeam(name: string): Promise<boolean> {
  let text: string;
  try {
    text = await readTeamText(name);
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) return false;
    await deleteTeamDirs(name);
    return true;
  }
  const leader = readLeader(text);
  if (!leader || isAtWork(name, leader)) return false;
  if ((await readTeamText(name).catch(() => undefined)) !== text) return false;
  await deleteTeamDirs(name);
  return true;
}

/** One process can host many sessions, and each of them may lead a team. */
function isAtWork(name: string, { leadPid, leadStart, leadPlace }: TeamLeader): boolean {
  const owner = findOwner({ pid: leadPid, place: leadPlace, start: leadStart });
  if (owner === 'running' && leadPid === process.pid) return led.has(getTeamDir(name));
  return owner !== 'gone';
}

/** The folders of the teams that this process leads. */
const led = new Set<string>();
