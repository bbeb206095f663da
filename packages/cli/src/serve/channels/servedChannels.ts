/** Which channels the daemon runs for a workspace. */
import { resolveChannelCwd } from '@tarn-code/channel-base/config/channelConfig';
import { readText } from '@tarn-code/core/utils/json/members';
import { readUserChannels, readWorkspaceChannels } from '../../channels/configuredChannels.ts';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { openWorkspaceSettings } from '../services/settings/persistSettings.ts';
import { findByPath } from '../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { isAllChannelSelectionName } from './channelSelection.ts';

export interface ServedChannel {
  entry: unknown;
  /** Whose settings it stands in. */
  scope: 'workspace' | 'user';
  startsWithServe: boolean;
}

interface Workspaces {
  list: () => readonly WorkspaceRuntime[];
}

/**
 * A channel of the user's own settings belongs to no project, and two bots with one token would each get half of
 * the messages. So it runs in one workspace: the one that its `cwd` names, or that for which the daemon was started.
 * A channel of the same name in the settings of the project takes its place.
 */
export function readServedChannels(
  registry: Workspaces,
  runtime: WorkspaceRuntime,
  settings: LoadedSettings = openWorkspaceSettings(runtime),
): Map<string, ServedChannel> {
  const served = new Map<string, ServedChannel>();
  const add = (
    scope: ServedChannel['scope'],
    channels: ReadonlyMap<string, unknown>,
    startupNames: readonly string[],
  ) => {
    for (const [name, entry] of channels) {
      const startsWithServe = startupNames.some(
        each => each === name || isAllChannelSelectionName(each),
      );
      served.set(name, { entry, scope, startsWithServe });
    }
  };
  const users = [...readUserChannels(settings)].filter(
    ([, entry]) => findHome(registry, entry) === runtime.workspaceCwd,
  );
  add('user', new Map(users), readNames(settings.user.originalSettings.serve?.channels));
  add('workspace', readWorkspaceChannels(settings), readStartupNames(settings));
  return served;
}

/** What the settings of the project want to have started with the daemon. */
export function readStartupNames(settings: LoadedSettings): string[] {
  const { workspaceSettingsActive, workspace, user } = settings;
  // In the home folder, both are one file.
  const { originalSettings } = workspaceSettingsActive ? workspace : user;
  return readNames(originalSettings.serve?.channels);
}

export function readNames(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(name => typeof name === 'string') : [];
}

function findHome(registry: Workspaces, entry: unknown): string | undefined {
  const workspaces = registry.list();
  const primary = workspaces.find(each => each.primary);
  const cwd = readText(entry, 'cwd');
  if (cwd === undefined || !primary) return primary?.workspaceCwd;
  // The worker says why it can't run one that names a folder which the daemon doesn't serve.
  const named = findByPath(workspaces, resolveChannelCwd(cwd, primary.workspaceCwd));
  return (named ?? primary).workspaceCwd;
}
