/*
 * Checks the note about other files with a hand-made forScope, first with one file setting the
 * theme, then with all of them.
 */
import { expect, test } from 'vitest';
import { SettingScope } from '../../../config/settings/settings.ts';
import { createMinimalSettings } from '../../../config/settings/testSettings.ts';
import { getScopeMessageForSetting } from './settingScopeNote.ts';

test('names the other files that set a key', () => {
  const empty = createMinimalSettings();
  const set = { ...empty.user, settings: { ui: { theme: 'ANSI' } } };
  // Every scope but User gets the empty settings, so only User holds the key.
  const settings = {
    forScope: (scope: SettingScope) => (scope === SettingScope.User ? set : empty.user),
  };
  const note = (scope: SettingScope) => getScopeMessageForSetting('ui.theme', scope, settings);
  expect(note(SettingScope.Workspace)).toBe('(Modified in User)');
  expect(note(SettingScope.User)).toBe('');
  // The selected scope is left out of the names and turns the wording into "Also modified".
  const everywhere = { forScope: () => set };
  expect(getScopeMessageForSetting('ui.theme', SettingScope.User, everywhere)).toBe(
    '(Also modified in Workspace, System, SystemDefaults)',
  );
});
