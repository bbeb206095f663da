/*
 * Joins three sources into one answer for each skill: the settings of the workspace, the
 * activation of the extension in the store, and the state of the single skill there. Workspace
 * settings take part only when the workspace is trusted. A skill is in effect exactly when no
 * reason against it is found.
 */
import type { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import { getActivation } from '@tarn-code/core/extensions/store/storeState';
import { loadSettings } from '../../../config/settings/settingsLoader.ts';
import {
  buildHigherDisabled,
  normalizeNames,
} from '../../../slashCommands/shared/higherDisabled.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';

/** Which skills of an extension the agent has in a workspace, and why it lacks the others. */
export function describeExtensionSkills(
  manager: ExtensionManager,
  extension: ExtensionRecord,
  { workspaceCwd, trusted }: WorkspaceRuntime,
) {
  const settings = loadSettings(workspaceCwd, {
    skipLoadEnvironment: true,
    skipWorkspaceSettings: !trusted,
    workspaceTrusted: trusted,
  });
  const disabled = new Set(normalizeNames(settings.merged.skills?.disabled ?? []));
  const { scopeOf } = buildHigherDisabled(settings);
  const { effective } = getActivation(manager.getStoreSnapshot(), extension, workspaceCwd);
  const isOn = extension.isActive && effective === 'enabled';
  return (extension.skills ?? []).map(({ name }) => {
    const { defaultEnabled, workspaceEnabled } = manager.getExtensionSkillState(extension.id, name);
    // Normalised like the disabled list, or the two spellings would not meet.
    const [key = ''] = normalizeNames([name]);
    // The first reason that applies wins. A workspace value beats the default: false over a
    // default of true yields 'default', undefined leaves the default in force.
    const disabledReason = !isOn
      ? 'inactive_extension'
      : disabled.has(key)
        ? 'settings'
        : (workspaceEnabled ?? defaultEnabled)
          ? undefined
          : 'default';
    const lockedScope = isOn ? scopeOf(name) : undefined;
    return {
      name,
      defaultEnabled,
      workspaceEnabled,
      effectiveEnabled: disabledReason === undefined,
      ...(disabledReason && { disabledReason }),
      ...(lockedScope && { lockedScope }),
    };
  });
}
