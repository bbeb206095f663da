/** Each skill there is, and why the model may not know of it. */
import { isUsable, type SkillUser } from './availableSkills.ts';
import { isSkillEnabled } from './isSkillEnabled.ts';
import { SKILL_LEVELS, type SkillConfig, type SkillLevel } from './skillConfig.ts';
import type { SkillManager } from './skillManager.ts';

export interface SkillFacts extends Pick<SkillConfig, 'name' | 'description' | 'level'> {
  extensionName?: string;
  filePath: string;
  hindrance?: SkillHindrance;
}

/**
 * At most one is given for a skill, the first that applies, even if several do.
 */
export type SkillHindrance =
  | { kind: 'switched_off' }
  /** Another skill of the same name counts. */
  | { kind: 'hidden'; by: SkillLevel }
  | { kind: 'missing_tools'; tools: readonly string[] }
  /** None of these files has been used yet. */
  | { kind: 'unused_paths'; paths: readonly string[] }
  | { kind: 'for_user_only' };

/** By levels, those first that count before the others. */
export async function listSkillFacts(
  manager: SkillManager,
  config: SkillUser,
): Promise<SkillFacts[]> {
  // One skill for each name, the one that counts. The lists by level below also hold those it
  // hides.
  const valid = new Map((await manager.listSkills()).map(skill => [skill.name, skill]));
  const found = await Promise.all(SKILL_LEVELS.map(level => manager.listSkills({ level })));
  return found.flat().map(skill => {
    const { name, description, level, filePath, extensionName } = skill;
    const winner = valid.get(name);
    // The path tells two skills of one name apart. If `same` exists for both project and user and
    // the project's counts, the user's is `hidden` by `project`. This goes before all other
    // hindrances, which would say nothing useful about a skill that does not count.
    const hindrance: SkillHindrance | undefined =
      winner && winner.filePath !== filePath
        ? { kind: 'hidden', by: winner.level }
        : findHindrance(skill, manager, config);
    return {
      name,
      description,
      level,
      filePath,
      ...(extensionName && { extensionName }),
      ...(hindrance && { hindrance }),
    };
  });
}

function findHindrance(
  skill: SkillConfig,
  manager: SkillManager,
  config: SkillUser,
): SkillHindrance | undefined {
  const { paths = [], requires = [] } = skill;
  if (!isSkillEnabled(config, skill)) return { kind: 'switched_off' };
  // Carries the whole `requires` list, not a selection of what is absent.
  if (!isUsable(skill, config)) return { kind: 'missing_tools', tools: requires };
  if (!skill.modelInvocable) return { kind: 'for_user_only' };
  // Comes last, so waiting for a file is named only when nothing else stands in the way.
  return manager.isActivated(skill) ? undefined : { kind: 'unused_paths', paths };
}
