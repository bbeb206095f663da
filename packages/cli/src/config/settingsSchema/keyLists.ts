import type { SettingDefinition } from './settingDefinition.ts';
import { getFlattenedSchema, getSettingDefinition } from './settingsSchema.ts';

/** Never honoured from a workspace file. A mark on a section counts for everything inside. */
export const WORKSPACE_RESTRICTED_SETTING_KEYS: readonly string[] = keysMarked(
  ({ workspaceRestricted }) => workspaceRestricted === true,
);

export function getAllSettingKeys(): string[] {
  return Object.keys(getFlattenedSchema());
}

export interface DialogKeyOptions {
  excludeWorkspaceRestricted?: boolean;
}

/** What the settings dialogs list. Keys without a fixed place follow in the order of the table. */
export function getDialogSettingKeys(options: DialogKeyOptions = {}): string[] {
  const place = (key: string) => {
    const index = SETTINGS_DIALOG_ORDER.indexOf(key);
    return index === -1 ? SETTINGS_DIALOG_ORDER.length : index;
  };
  return getAllSettingKeys()
    .filter(key => getSettingDefinition(key)?.showInDialog === true)
    .filter(
      key =>
        !options.excludeWorkspaceRestricted || !WORKSPACE_RESTRICTED_SETTING_KEYS.includes(key),
    )
    .sort((a, b) => place(a) - place(b));
}

const SETTINGS_DIALOG_ORDER: readonly string[] = [
  'general.language',
  'general.outputLanguage',
  'tools.approvalMode',
  'ui.theme',
  'general.vimMode',
  'general.preferredEditor',
  'general.gitCoAuthor',
];

export function keysMarked(isMarked: (definition: SettingDefinition) => boolean): string[] {
  const marked = new Set<string>();
  for (const [key, definition] of Object.entries(getFlattenedSchema())) {
    // Sections come before their members.
    const section = key.slice(0, Math.max(key.lastIndexOf('.'), 0));
    if (isMarked(definition) || marked.has(section)) marked.add(key);
  }
  return [...marked];
}
