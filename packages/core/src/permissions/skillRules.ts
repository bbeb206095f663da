import type { PermissionManager } from './permissionManager.ts';

/**
 * A loaded skill may use its tools unasked. One that comes with the project needs the user's trust.
 * Its rules name places by the variables that its commands have, too: a rule for one of its scripts
 * covers no other script of that name.
 */
export function applySkillAllowedTools(
  manager: Pick<PermissionManager, 'addSessionRule'>,
  allowedTools: readonly string[],
  { trustGated, ...places }: { trustGated: boolean; skillRoot?: string; projectDir?: string },
): void {
  const { skillRoot, projectDir } = places;
  const values = { TARN_CODE_SKILL_ROOT: skillRoot, TARN_CODE_PROJECT_DIR: projectDir };
  for (const rule of allowedTools) {
    const own = Object.entries(values).reduce(
      (text, [name, value]) => (value ? text.replaceAll(`\${${name}}`, () => value) : text),
      rule,
    );
    manager.addSessionRule(own, 'allow', { trustGated, fromSkill: true });
  }
}
