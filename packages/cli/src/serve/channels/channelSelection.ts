/** Which channels of which workspaces a daemon runs. */
import { ChannelWorkerControlError } from './channelErrors.ts';

/** "settings": each workspace says it itself, by `serve.channels`. */
export type ChannelSelection = { mode: 'all' | 'settings' } | { mode: 'names'; names: string[] };

/** The channels that one worker runs. */
export interface TargetGroup {
  workspaceCwd: string;
  channels: string[];
}

/** What a workspace has to offer. */
export interface WorkspaceChannels extends TargetGroup {
  startupNames: readonly string[];
}

/** Of the values of `--channel`. Nothing when there is none. */
export function normalizeServeChannelSelection(
  values: readonly string[],
): ChannelSelection | undefined {
  const names = [...new Set(values.map(value => value.trim()))];
  if (names.length === 0) return undefined;
  if (names.includes('')) throw new Error('--channel requires a non-empty channel name.');
  if (!names.some(isAllChannelSelectionName)) return { mode: 'names', names };
  if (names.length === 1) return { mode: 'all' };
  throw new Error('--channel all cannot be combined with channel names.');
}

export function isAllChannelSelectionName(name: string): boolean {
  return name.trim() === 'all';
}

/** `isReload`: a name that has left the settings since is no fault. */
export function resolveGroups(
  selection: ChannelSelection,
  workspaces: readonly WorkspaceChannels[],
  { isReload = false } = {},
): TargetGroup[] {
  if (selection.mode === 'names') {
    for (const name of selection.names) {
      const owners = workspaces.filter(({ channels }) => channels.includes(name));
      const isKnown = owners.length === 1 || (isReload && owners.length === 0);
      if (!isKnown) throw describeAmbiguity(name, owners.length > 0 ? owners : workspaces);
    }
  }
  return workspaces.flatMap(({ workspaceCwd, channels, startupNames }) => {
    const wanted = selection.mode === 'names' ? selection.names : startupNames;
    const isAll = selection.mode === 'all' || wanted.some(isAllChannelSelectionName);
    const chosen = isAll ? channels : channels.filter(name => wanted.includes(name));
    return chosen.length > 0 ? [{ workspaceCwd, channels: [...chosen] }] : [];
  });
}

function describeAmbiguity(name: string, found: readonly WorkspaceChannels[]): Error {
  const folders = found.map(({ workspaceCwd }) => workspaceCwd).join(', ');
  const isUnknown = !found.some(({ channels }) => channels.includes(name));
  return new ChannelWorkerControlError(
    isUnknown ? 'channel_not_found' : 'channel_runtime_owner_mismatch',
    isUnknown
      ? `No workspace has a channel "${name}" in its settings: ${folders}.`
      : `Several workspaces have a channel "${name}": ${folders}. Choose "all", or rename one.`,
  );
}
