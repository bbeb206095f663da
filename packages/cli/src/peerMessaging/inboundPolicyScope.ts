/*
 * Finds the settings scope that accounts for the merged crossSessionInbound value, by comparing
 * what single scopes hold with the merged result.
 */
import { isDeepStrictEqual } from 'node:util';
import type { PolicyScope } from '@tarn-code/core/peerMessaging/inboundPolicy';
import { type LoadedSettings, SettingScope } from '../config/settings/settings.ts';

/** Whose word the rule for messages of other sessions is. Nothing when there is none. */
export function inboundPolicyScope(settings: LoadedSettings): PolicyScope | undefined {
  const read = (scope: SettingScope) =>
    settings.forScope(scope).settings.agents?.crossSessionInbound;
  const effective = settings.merged.agents?.crossSessionInbound;
  if (effective === undefined) return undefined;
  // A system value counts by its mere presence, so it wins even where the user scope holds an
  // equal one.
  if (read(SettingScope.System) !== undefined) return 'system';
  const decides = (scope: SettingScope) => isDeepStrictEqual(read(scope), effective);
  if (decides(SettingScope.User)) return 'user';
  if (decides(SettingScope.SystemDefaults)) return 'system';
  const { isTrusted, workspaceSettingsActive } = settings;
  if (isTrusted && workspaceSettingsActive && decides(SettingScope.Workspace)) return 'workspace';
  // No scope that may decide equals the merged value here, so presence is enough: user first, then
  // system defaults.
  if (read(SettingScope.User) !== undefined) return 'user';
  return read(SettingScope.SystemDefaults) === undefined ? undefined : 'system';
}
