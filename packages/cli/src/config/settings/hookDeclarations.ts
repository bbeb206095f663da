import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import { resolveEnvVarsInObject } from './envReferences.ts';
import type { LoadedSettings, SettingsFile } from './settings.ts';
import { mergeSettings } from './settingsMerge.ts';

export interface HookDeclarations {
  userHooks: Record<string, unknown> | undefined;
  projectHooks: Record<string, unknown> | undefined;
}

/** The user's own include those of the administrator: all scopes but the workspace. */
export function readHookDeclarations(settings: LoadedSettings): HookDeclarations {
  const { system, systemDefaults, user, workspace, workspaceSettingsActive } = settings;
  const [ofSystem, ofDefaults, ofUser] = [system, systemDefaults, user].map(readScope);
  const merged = mergeSettings(ofSystem ?? {}, ofDefaults ?? {}, ofUser ?? {}, {}, false);
  return {
    userHooks: merged.hooks,
    projectHooks: workspaceSettingsActive ? readScope(workspace).hooks : undefined,
  };
}

function readScope({ originalSettings }: SettingsFile): Settings {
  const { hooks } = originalSettings;
  // Anything else was told as a mistake in the settings.
  return isRecord(hooks) ? { hooks: resolveReferences(hooks) } : {};
}

/**
 * Fills in variables as in all settings, but for two places. The shell reads a command's variables
 * itself: put in here, a value could add commands. And headers may name only what a hook is allowed.
 */
function resolveReferences<Value>(value: Value): Value;
function resolveReferences(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(each => resolveReferences(each));
  if (!isRecord(value)) return resolveEnvVarsInObject(value);
  const entries = Object.entries(value).map(([key, inner]) => [
    key,
    LEFT_AS_WRITTEN.has(key) ? inner : resolveReferences(inner),
  ]);
  return Object.fromEntries(entries);
}

const LEFT_AS_WRITTEN: ReadonlySet<string> = new Set(['command', 'headers']);
