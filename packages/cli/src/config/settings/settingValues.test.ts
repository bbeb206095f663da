/*
 * Checks what the settings dialogs list, show and save. The display and lookup tests pass plain
 * records, while the saving test loads real user and workspace files from a test home. Its two
 * saves build on each other: the first goes to the workspace, the second changes the user file.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import {
  getDialogSettingKeys,
  WORKSPACE_RESTRICTED_SETTING_KEYS,
} from '../settingsSchema/keyLists.ts';
import { loadSettings } from './settingsLoader.ts';
import { getDisplayValue, getEffectiveValue, saveModifiedSettings } from './settingValues.ts';

const files = useTestHome();

test('the dialogs can leave out what a workspace may not set', () => {
  const all = getDialogSettingKeys();
  const rest = getDialogSettingKeys({ excludeWorkspaceRestricted: true });
  expect(all).toContain('security.folderTrust.enabled');
  expect(rest).toEqual(all.filter(key => !WORKSPACE_RESTRICTED_SETTING_KEYS.includes(key)));
  expect(rest.length).toBeLessThan(all.length);
});

// The columns are the key, the scope's settings, the modified keys, the pending settings and the
// text shown. `odd` matches no option and is shown as it is; `false` gets a star although it is
// the default, because the scope sets it.
test.each<[string, object, string[], object | undefined, string]>([
  ['general.preferredEditor', {}, [], undefined, '(not set)'],
  ['general.outputLanguage', {}, [], undefined, 'Auto (follow user input)'],
  ['tools.approvalMode', { tools: { approvalMode: 'yolo' } }, [], undefined, 'YOLO mode*'],
  ['tools.approvalMode', { tools: { approvalMode: 'odd' } }, [], undefined, 'odd*'],
  [
    'tools.approvalMode',
    {},
    ['tools.approvalMode'],
    { tools: { approvalMode: 'plan' } },
    'plan mode*',
  ],
  ['general.vimMode', { general: { vimMode: false } }, [], undefined, 'false*'],
])('%s of %j shows', (key, scope, modified, pending, expected) => {
  expect(getDisplayValue(key, { ...scope }, new Set(modified), pending && { ...pending })).toBe(
    expected,
  );
});

test('the value in effect comes from the scope, the merged settings, the default', () => {
  const merged = { context: { respectGitIgnore: false } };
  // The merged `false` must win over the default, so the lookup may skip only undefined and not
  // every falsy value.
  expect(getEffectiveValue('context.respectGitIgnore', {}, merged)).toBe(false);
  expect(getEffectiveValue('context.respectTarnIgnore', {}, merged)).toBe(true);
  // The key has a value in the scope, but no definition, and the definition decides.
  expect(getEffectiveValue('context.unknown', { context: { unknown: 1 } }, merged)).toBeUndefined();
});

test('choosing the default is written only where it makes a difference', () => {
  files.write(files.userFile, { general: { vimMode: true }, ui: { hideTips: true } });
  const settings = loadSettings(files.project, { workspaceTrusted: true });
  const pending = { general: { vimMode: false }, context: { respectGitIgnore: true } };
  const keys = new Set(['general.vimMode', 'context.respectGitIgnore', 'ui.hideTips']);
  // The user file sets `vimMode` to true, so the default false has to be written to override it.
  // `respectGitIgnore` already is true without the workspace, and `hideTips` has neither a pending
  // value nor one in this scope, so both are skipped.
  saveModifiedSettings(keys, pending, settings, 'Workspace');
  expect(settings.merged.general?.vimMode).toBe(false);
  expect(JSON.parse(files.read(files.workspaceFile))).toEqual({ general: { vimMode: false } });

  // With no pending value the key is removed from the scope that sets it; its emptied section `ui`
  // remains.
  saveModifiedSettings(new Set(['ui.hideTips']), {}, settings, 'User');
  expect(JSON.parse(files.read(files.userFile))).toEqual({ general: { vimMode: true }, ui: {} });
});
