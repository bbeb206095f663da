import { mkdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { assertRealProjectSkillPath } from '../skillPaths.ts';
import { DAY_MS, getIdleMs, getLiveState } from './autoSkillCurator.ts';
import {
  type CuratorState,
  getCuratorPaths,
  getUsage,
  readState,
  withCuratorLock,
  writeState,
} from './curatorState.ts';
import { lstatIfPresent, scanManagedSkills, UnsafePathError } from './managedSkills.ts';

/**
 * Once a day: puts the agent's own skills away that were not used for long. They can be moved back.
 * Gives the names of their folders, or nothing when it is too early.
 */
export async function maybeRunAutoSkillCurator(
  projectRoot: string,
  now = new Date(),
): Promise<string[] | undefined> {
  const { skillsRoot, statePath } = getCuratorPaths(projectRoot);
  if (!(await lstatIfPresent(skillsRoot)) || !isDue(await readState(statePath), now)) {
    return undefined;
  }
  return withCuratorLock(projectRoot, async () => {
    const state = await readState(statePath);
    if (!isDue(state, now)) return undefined;
    const archived: string[] = [];
    for (const skill of await scanManagedSkills(skillsRoot)) {
      const { directoryName, directoryPath } = skill;
      const usage = getUsage(state, skill, now.toISOString());
      // The user has moved it back, and wants to keep it for now.
      if (usage.state === 'archived') usage.lastActivityAt = now.toISOString();
      Reflect.deleteProperty(usage, 'archivedAt');
      usage.state = getLiveState(usage, now);
      state.skills[directoryName] = usage;
      if (usage.pinned || getIdleMs(usage, now) < ARCHIVED_AFTER_MS) continue;
      try {
        await assertRealProjectSkillPath(directoryPath, projectRoot);
        if (!(await moveToArchive(projectRoot, directoryName))) continue;
        Object.assign(usage, { state: 'archived', archivedAt: now.toISOString() });
        archived.push(directoryName);
      } catch (error) {
        log.warn(`The skill in ${directoryPath} stays where it is:`, error);
      }
    }
    state.lastRunAt = now.toISOString();
    await writeState(statePath, state);
    return archived;
  });
}

const ARCHIVED_AFTER_MS = 60 * DAY_MS;

function isDue({ lastRunAt }: CuratorState, now: Date): boolean {
  return lastRunAt === undefined || now.getTime() - Date.parse(lastRunAt) >= DAY_MS;
}

/** False when the archive has a skill of that name already. */
async function moveToArchive(projectRoot: string, directoryName: string): Promise<boolean> {
  const { skillsRoot, archiveRoot } = getCuratorPaths(projectRoot);
  await mkdir(archiveRoot, { recursive: true });
  if (!(await lstatIfPresent(archiveRoot))?.isDirectory()) throw new UnsafePathError(archiveRoot);
  const target = join(archiveRoot, directoryName);
  if (await lstatIfPresent(target)) return false;
  await rename(join(skillsRoot, directoryName), target);
  return true;
}

const log = createDebugLogger('SKILLS');
