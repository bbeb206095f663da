// The rules of a session and of its settings, changed together. Both interfaces use these functions.
import type { Config } from '@tarn-code/core/config/config';
import type { PermissionRuleType } from '@tarn-code/core/config/valueTypes';
import { isDangerousBashRule } from '@tarn-code/core/permissions/dangerousRules';
import { coversTool } from '@tarn-code/core/permissions/ruleMatchers';
import { parseRule } from '@tarn-code/core/permissions/ruleParser';
import { createPermissionRuleWriter } from '../../config/permissionRuleWriter.ts';
import { removeListEntries } from '../../config/settings/removeListEntries.ts';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { t } from '../../i18n/translate.ts';

export interface RuleRow {
  raw: string;
  type: PermissionRuleType;
  /** Who has decided it: only the user's own rules can be deleted. */
  source: 'session' | 'settings' | 'administrator';
  /** Set aside while mode `auto` is on. */
  isSetAside: boolean;
}

export function listPermissionRules(
  config: Pick<Config, 'getPermissionManager'>,
  settings: LoadedSettings,
): RuleRow[] {
  const manager = config.getPermissionManager();
  if (!manager) return [];
  const isFixed = (raw: string, type: PermissionRuleType) =>
    [settings.system, settings.systemDefaults].some(scope =>
      scope.settings.permissions?.[type]?.includes(raw),
    );
  const listed = manager.listRules().map(({ rule: { raw }, type, scope }) => ({
    raw,
    type,
    scope,
    isSetAside: false,
  }));
  const setAside = manager.getSetAsideRules().map(raw => ({
    ...({ raw, type: 'allow', scope: 'user', isSetAside: true } as const),
  }));
  return [...listed, ...setAside].map(({ raw, type, scope, isSetAside }) => ({
    raw,
    type,
    isSetAside,
    source: scope === 'session' ? 'session' : isFixed(raw, type) ? 'administrator' : 'settings',
  }));
}

export interface RuleVerdict {
  /** The rule is of no use. */
  error?: string;
  /** What the user has to know before it is saved. */
  warning?: string;
}

export function judgeNewRule(
  text: string,
  type: PermissionRuleType,
  toolNames: readonly string[],
): RuleVerdict {
  const rule = parseRule(text.trim());
  if (!rule.toolName) return { error: t('Please enter a value.') };
  if (rule.invalid) {
    return { error: t('This rule can never match: its parentheses do not fit together.') };
  }
  if (type === 'allow' && isDangerousBashRule(rule)) {
    return { warning: t('This rule lets the agent run any program unasked.') };
  }
  const isKnown =
    rule.toolName.startsWith('mcp__') || toolNames.some(toolName => coversTool(rule, { toolName }));
  return isKnown
    ? {}
    : {
        warning: t('There is no tool "{{tool}}", so this rule never matches.', {
          tool: rule.toolName,
        }),
      };
}

/** Fails with neither changed when the file can't be written. */
export async function addPermissionRule(
  config: Pick<Config, 'getPermissionManager' | 'getTargetDir'>,
  settings: LoadedSettings,
  rule: string,
  type: PermissionRuleType,
  scope: 'project' | 'user',
): Promise<void> {
  await createPermissionRuleWriter(settings, () => config.getTargetDir())(scope, type, rule);
  config.getPermissionManager()?.addPersistentRule(rule, type);
}

/** In the settings and in the session. */
export function deletePermissionRule(
  config: Pick<Config, 'getPermissionManager'>,
  settings: LoadedSettings,
  rule: string,
  type: PermissionRuleType,
): void {
  removeListEntries(settings, ['permissions', type], each => each === rule);
  config.getPermissionManager()?.removePersistentRule(rule, type);
}
