/*
 * Turns the skills that a manager finds into plain records, with switched-off skills kept and
 * given a reason, and files that could not be parsed listed beside them as errors.
 */
import { isSkillEnabled, type SkillSwitches } from './isSkillEnabled.ts';
import type { SkillManager } from './skillManager.ts';

/** What clients are shown of the skills of a workspace, whether an agent runs there or not. */
export async function describeSkills(
  manager: Pick<SkillManager, 'listSkills' | 'getParseErrors'>,
  switches: SkillSwitches,
  nameErrorKind: (error: unknown) => string | undefined,
) {
  // This has to come before `getParseErrors`, which reads only what the manager has cached:
  // listing fills or renews that cache.
  const skills = await manager.listSkills();
  return {
    initialized: true,
    skills: skills.map(skill => {
      const { name, description, level, filePath, modelInvocable } = skill;
      const enabled = isSkillEnabled(switches, skill);
      return {
        name,
        description,
        level,
        filePath,
        enabled,
        modelInvocable,
        ...(!enabled && { reason: 'It is switched off in the settings.' }),
      };
    }),
    errors: Array.from(manager.getParseErrors(), ([filePath, error]) => ({
      kind: 'skill',
      status: 'error',
      error: error.message,
      hint: filePath,
      errorKind: nameErrorKind(error),
    })),
  };
}
