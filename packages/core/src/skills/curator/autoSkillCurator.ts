/** Looks after the skills that the agent writes itself: which are used, pinned, or long forgotten. */
import { basename, dirname, resolve } from 'node:path';
import type { SkillConfig } from '../skillConfig.ts';
import {
  type CuratorState,
  getCuratorPaths,
  getUsage,
  readState,
  type SkillState,
  type SkillUsage,
  withCuratorLock,
  writeState,
} from './curatorState.ts';
import {
  isManagedDirectoryName,
  type ManagedSkill,
  readManagedSkill,
  scanManagedSkills,
} from './managedSkills.ts';

/**
 * A folder stands in one of the three lists at most, and each list keeps the order by folder name
 * that the scan gives.
 */
export interface CuratorStatus {
  lastRunAt?: string;
  active: CuratedSkill[];
  stale: CuratedSkill[];
  archived: CuratedSkill[];
}

export interface CuratedSkill extends SkillUsage {
  directoryName: string;
}

/** False for a skill that is not the agent's own. */
export async function recordAutoSkillUsage(
  projectRoot: string,
  skill: Pick<SkillConfig, 'name' | 'level' | 'filePath'>,
  now = new Date(),
): Promise<boolean> {
  // The checks on level and path come first, so using any other skill neither waits for the lock
  // nor touches the state.
  if (skill.level !== 'project') return false;
  const { skillsRoot, statePath } = getCuratorPaths(projectRoot);
  const manifestPath = resolve(skill.filePath);
  const folder = dirname(manifestPath);
  // The skill must lie directly below the root: auto-skill-a/SKILL.md there passes, and
  // more/auto-skill-a/SKILL.md does not.
  if (dirname(folder) !== resolve(skillsRoot)) return false;
  const read = async () => {
    const managed = await readManagedSkill(skillsRoot, basename(folder));
    return managed && resolve(managed.manifestPath) === manifestPath ? managed : undefined;
  };
  if (!(await read())) return false;
  return withCuratorLock(projectRoot, async () => {
    // It may have been replaced while another process held the lock.
    const managed = await read();
    if (!managed) return false;
    const state = await readState(statePath);
    const time = now.toISOString();
    // A use makes the skill active again, even one that was archived and moved back, so the old
    // time of archiving must not survive in the entry.
    const { archivedAt: _, ...usage } = getUsage(state, managed, time);
    state.skills[managed.directoryName] = {
      ...usage,
      lastActivityAt: time,
      lastUsedAt: time,
      state: 'active',
      useCount: usage.useCount + 1,
    };
    await writeState(statePath, state);
    return true;
  });
}

export async function setAutoSkillPinned(
  projectRoot: string,
  directoryName: string,
  pinned: boolean,
  now = new Date(),
): Promise<void> {
  // The name is checked before it becomes part of a path, so ../x fails here. It is quoted as JSON
  // because it may hold odd characters.
  if (!isManagedDirectoryName(directoryName)) {
    throw new Error(`Managed auto-skill not found: ${JSON.stringify(directoryName)}.`);
  }
  const { skillsRoot, statePath } = getCuratorPaths(projectRoot);
  await withCuratorLock(projectRoot, async () => {
    const managed = await readManagedSkill(skillsRoot, directoryName);
    if (!managed) throw new Error(`Managed auto-skill not found: ${directoryName}.`);
    const state = await readState(statePath);
    // A skill without an entry gets a new one that starts now, so it can be pinned before its
    // first use or the first run.
    const usage = getUsage(state, managed, now.toISOString());
    state.skills[directoryName] = { ...usage, pinned };
    await writeState(statePath, state);
  });
}

/** Only reads. */
export async function getAutoSkillCuratorStatus(
  projectRoot: string,
  now = new Date(),
): Promise<CuratorStatus> {
  const { skillsRoot, archiveRoot, statePath } = getCuratorPaths(projectRoot);
  const [state, live, archived] = await Promise.all([
    readState(statePath),
    scanManagedSkills(skillsRoot),
    scanManagedSkills(archiveRoot),
  ]);
  // The state has one entry for a folder name. When the folder exists in both places, the live one
  // is shown and the archived one left out.
  const liveNames = new Set(live.map(({ directoryName }) => directoryName));
  const entries = [
    ...live.map(skill => {
      // The state is worked out for this moment, as the saved one is only as fresh as the last
      // write: an entry saved as active and idle for 31 days is shown as stale.
      const usage = getUsage(state, skill, now.toISOString());
      return { ...toEntry(skill, usage), state: getLiveState(usage, now) };
    }),
    ...archived
      .filter(({ directoryName }) => !liveNames.has(directoryName))
      .map(skill => ({ ...toEntry(skill, getUsage(state, skill)), state: 'archived' as const })),
  ];
  const select = (wanted: SkillState) => entries.filter(entry => entry.state === wanted);
  return {
    ...getLastRun(state),
    active: select('active'),
    stale: select('stale'),
    archived: select('archived'),
  };
}

/** Pinned skills don't age. */
export function getLiveState(usage: SkillUsage, now: Date): 'active' | 'stale' {
  // A pinned skill keeps the state it had when saved, and one saved as archived counts as active
  // again.
  if (usage.pinned) return usage.state === 'stale' ? 'stale' : 'active';
  // The limit itself counts: idle for exactly 30 days is stale, a millisecond less is active.
  return getIdleMs(usage, now) >= STALE_AFTER_MS ? 'stale' : 'active';
}

/**
 * Negative when the last activity lies after now, for instance when the clock was set back; such a
 * skill counts as active.
 */
export function getIdleMs({ lastActivityAt }: SkillUsage, now: Date): number {
  return now.getTime() - Date.parse(lastActivityAt);
}

export const DAY_MS = 24 * 60 * 60 * 1000;
const STALE_AFTER_MS = 30 * DAY_MS;

function toEntry({ directoryName }: ManagedSkill, usage: SkillUsage): CuratedSkill {
  return { directoryName, ...usage };
}

/**
 * Leaves the key out when there was no run, rather than setting it to undefined.
 */
function getLastRun({ lastRunAt }: CuratorState): Pick<CuratorStatus, 'lastRunAt'> {
  return lastRunAt === undefined ? {} : { lastRunAt };
}
