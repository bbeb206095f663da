// The words of the permissions dialog. Both interfaces use these functions.
import type { PermissionRuleType } from '@tarn-code/core/config/valueTypes';
import { t } from '../../../i18n/translate.ts';
import type { DialogHint } from '../parts/dialogLayout.ts';

/**
 * The dialog has one tab for each kind of rule named here, plus `workspace`, which holds folders
 * and not rules.
 */
export type PermissionTab = PermissionRuleType | 'workspace';

export function getTabs(): Array<{ id: PermissionTab; label: string; description: string }> {
  // The labels are translated at each call, not once when the module loads. `as const` keeps each
  // `id` a literal, so that it fits `PermissionTab`.
  return [
    {
      ...({ id: 'allow', label: t('Allow') } as const),
      description: t("Tarn Code won't ask before using allowed tools."),
    },
    {
      ...({ id: 'ask', label: t('Ask') } as const),
      description: t('Tarn Code will ask before using these tools.'),
    },
    {
      ...({ id: 'deny', label: t('Deny') } as const),
      description: t('Tarn Code is not allowed to use denied tools.'),
    },
    {
      ...({ id: 'workspace', label: t('Workspace') } as const),
      description: t('Manage trusted directories for this workspace.'),
    },
  ];
}

export function getPermScopeItems() {
  return [
    {
      ...({ key: 'project', value: 'project', title: t('Project settings') } as const),
      description: t('Checked in at .tarn/settings.json'),
    },
    {
      ...({ key: 'user', value: 'user', title: t('User settings') } as const),
      description: t('Saved in at ~/.tarn/settings.json'),
    },
  ];
}

/**
 * Splits a rule at its first opening bracket: `Shell(git (a))` gives the tool `Shell` and the
 * pattern `git (a)`, since the greedy match runs to the last closing bracket. `Shell` alone has no
 * pattern and reads as any use of the tool, as does a pattern of blanks. A rule of another form,
 * such as `Shell()`, comes back unchanged.
 */
export function describeRule(raw: string): string {
  const match = /^([^(]+)(?:\((.+)\))?$/s.exec(raw);
  if (!match) return raw;
  const tool = match[1]?.trim() ?? '';
  const pattern = match[2]?.trim();
  return pattern
    ? t("{{tool}} commands matching '{{pattern}}'", { tool, pattern })
    : t('Any use of the {{tool}} tool', { tool });
}

/** For the lists of rules and folders. */
export function getFooterHints(): DialogHint[] {
  // The translated line already names both keys and actions, so it goes in whole as `key`.
  const key = t('Press ↑↓ to navigate · Enter to select · Type to search · Esc to cancel');
  return [{ key, does: '' }];
}
