import type { PermissionManager } from './permissionManager.ts';

/** A loaded skill may use its tools unasked. One that comes with the project needs the user's trust. */
export function applySkillAllowedTools(
  manager: Pick<PermissionManager, 'addSessionRule'>,
  allowedTools: readonly string[],
  { trustGated }: { trustGated: boolean },
): void {
  for (const rule of allowedTools) manager.addSessionRule(rule, 'allow', { trustGated });
}
