/*
 * Reads and changes the channel entries and startup names of one workspace, with a revision
 * against lost updates. A client reads the values with their revision and sends that back with its
 * change; the write compares it with the settings as they are at that moment and refuses if they
 * differ. Both kinds of change take the same path, and both parts count for the revision, so
 * changing the startup names also outdates a pending edit of an entry.
 */
import { createHash } from 'node:crypto';
import { readWorkspaceChannels } from '../../channels/configuredChannels.ts';
import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';
import {
  openWorkspaceSettings,
  persistEntry,
  type SettingsWorkspace,
} from '../services/settings/persistSettings.ts';
import { ChannelWorkerControlError } from './channelErrors.ts';
import { readNames, readStartupNames } from './servedChannels.ts';

export interface WorkspaceChannelValues {
  /** Of what the file says about channels. */
  revision: string;
  /**
   * The entries are as they stand in the settings, so a value may be anything, even no object.
   */
  channels: ReadonlyMap<string, unknown>;
  startupNames: readonly string[];
}

/** The channels in the settings file of a workspace. Two clients don't overwrite each other's changes. */
export class WorkspaceChannelSettingsStore {
  private readonly workspace: SettingsWorkspace;

  constructor(workspace: SettingsWorkspace) {
    this.workspace = workspace;
  }

  read(): WorkspaceChannelValues {
    return readValues(openWorkspaceSettings(this.workspace));
  }

  /** `change` gets the entry as it is then. Nothing removes it. */
  writeEntry(
    name: string,
    expectedRevision: string,
    change: (present: unknown) => unknown,
    assertOpen: () => void,
  ): Promise<void> {
    return this.write(['channels', name], expectedRevision, change, assertOpen);
  }

  writeStartupNames(
    expectedRevision: string | undefined,
    change: (names: readonly string[]) => readonly string[],
    assertOpen: () => void,
  ): Promise<void> {
    const apply = (present: unknown) => {
      const names = change(readNames(present));
      // An empty list is handed on as undefined, so it isn't stored as a list without names.
      return names.length > 0 ? names : undefined;
    };
    return this.write(['serve', 'channels'], expectedRevision, apply, assertOpen);
  }

  private async write(
    path: readonly string[],
    expectedRevision: string | undefined,
    change: (present: unknown) => unknown,
    assertOpen: () => void,
  ): Promise<void> {
    const { workspaceSettingsActive } = openWorkspaceSettings(this.workspace);
    // The change goes to the user's settings when those of the workspace aren't active.
    const scope = workspaceSettingsActive ? SettingScope.Workspace : SettingScope.User;
    // The file is locked by then, and was read anew.
    const check = (settings: LoadedSettings) => {
      // Asked here and not before the call, since the store's user may have closed while the write
      // waited for its turn.
      assertOpen();
      const { revision } = readValues(settings);
      // Without an expected revision the change applies to whatever is there now. Only
      // `writeStartupNames` allows that.
      if (expectedRevision === undefined || revision === expectedRevision) return;
      throw new ChannelWorkerControlError(
        'channel_settings_conflict',
        'The channels of this workspace were changed meanwhile. Load them again.',
      );
    };
    await persistEntry(this.workspace, { scope, path, change }, check);
  }
}

function readValues(settings: LoadedSettings): WorkspaceChannelValues {
  const channels = readWorkspaceChannels(settings);
  const startupNames = readStartupNames(settings);
  // The map is spread into pairs because JSON.stringify turns a Map into `{}`, which would give
  // all entries the same revision. Order counts too: the same channels in another order have
  // another revision.
  const text = JSON.stringify([[...channels], startupNames]);
  return { revision: createHash('sha256').update(text).digest('hex'), channels, startupNames };
}
