import type { PermissionManager } from './permissionManager.ts';

/**
 * A loaded skill may use its tools unasked. One that comes with the project needs the user's trust.
 * `${TARN_CODE_SKILL_ROOT}` stands for the folder of the skill, as in its hooks: a rule for one of its
 * scripts covers no other script of that name.
 */
export function applySkillAllowedTools(
  manager: Pick<PermissionManager, 'addSessionRule'>,
  allowedTools: readonly string[],
  { trustGated, skillRoot }: { trustGated: boolean; skillRoot?: string },
): void {
  for (const rule of allowedTools) {
    const own = skillRoot ? rule.replaceAll('${TARN_CODE_SKILL_ROOT}', () => skillRoot) : rule;
    manager.addSessionRule(own, 'allow', { trustGated, fromSkill: true });
  }
}
