/** What has to be there before the first call, and how the user gets it. */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { loadSettings } from '../../../config/settings/settingsLoader.ts';
import type { LiveHostCoordinator } from '../host/liveHostCoordinator.ts';
import type { LiveStatus } from '../host/liveStatus.ts';
import type { LiveSwitch } from '../liveSwitch.ts';
import {
  type LiveCredential,
  readStoredLiveApiKey,
  resolveLiveProviderCredential,
} from '../realtime/credential.ts';
import { openTarnRealtimeSession } from '../realtime/realtimeSession.ts';
import { type HostInstallation, HostInstaller } from './hostInstaller.ts';
import { LiveSetupError, type LiveSetupUpdate } from './setupRequests.ts';

export interface LiveSetupStatus {
  available: true;
  enabled: boolean;
  hasApiKey: boolean;
  /** Of the companion program. */
  installation: HostInstallation;
  live: LiveStatus;
}

export class LiveSetupController {
  private readonly host: LiveHostCoordinator;
  private readonly liveSwitch: LiveSwitch;
  /**
   * One installer for the life of the controller, since it remembers a running download between
   * requests. A new one for each request would lose the progress and could start a second
   * download.
   */
  private readonly installer = new HostInstaller();

  constructor({ host, liveSwitch }: { host: LiveHostCoordinator; liveSwitch: LiveSwitch }) {
    this.host = host;
    this.liveSwitch = liveSwitch;
  }

  /**
   * The settings are read anew for each answer. Of the key the answer tells only whether there is
   * one, not the key itself.
   */
  async getStatus(): Promise<LiveSetupStatus> {
    return {
      available: true,
      enabled: this.liveSwitch.isEnabled,
      hasApiKey: readStoredLiveApiKey(loadUserSettings().merged) !== '',
      installation: await this.installer.getStatus(),
      live: this.host.getStatus(),
    };
  }

  /** A new key is tried before it replaces one that works. */
  async update({ enabled, shortcut, apiKey }: LiveSetupUpdate): Promise<LiveSetupStatus> {
    // The parts are applied in turn, and each is saved once it has worked. If a new key is
    // accepted but the shortcut is then refused, the request fails with 409 and the key stays
    // saved.
    if (apiKey?.operation === 'replace') {
      const value = apiKey.value.trim();
      await this.tryKey(value);
      save('apiKey', value);
      this.host.setProviderReachability();
    } else if (apiKey) save('apiKey', undefined);
    if (shortcut !== undefined) {
      await this.host.setShortcut(shortcut).catch(error => {
        throw new LiveSetupError(getErrorMessage(error), 'live_shortcut_not_changed', 409);
      });
      // An empty or blank shortcut is stored as undefined, which stands for the usual one. Saving
      // comes after the host has accepted it, so a refused shortcut isn't kept.
      save('shortcut', shortcut.trim() || undefined);
    }
    if (enabled !== undefined) {
      await this.liveSwitch.setLiveVoiceEnabled(enabled);
      save('enabled', enabled);
    }
    return this.getStatus();
  }

  async retryInstall(): Promise<LiveSetupStatus> {
    // On another platform than macOS this throws. Otherwise it returns while the download is still
    // going on, and the status that follows shows how far it is.
    this.installer.begin();
    return this.getStatus();
  }

  async launchHost(): Promise<LiveSetupStatus> {
    await this.installer.launch();
    return this.getStatus();
  }

  /**
   * The key is passed in directly because it isn't in the settings yet. Any failure on the way,
   * also one of the network, is reported as a refused key with status 400.
   */
  private async tryKey(apiKey: string): Promise<void> {
    try {
      const options = { allowDisabled: true, apiKey };
      await validateCredential(resolveLiveProviderCredential(loadUserSettings().merged, options));
    } catch (error) {
      throw new LiveSetupError(getErrorMessage(error), 'live_api_key_refused');
    }
  }
}

/** Completes when the service takes the key. */
async function validateCredential(credential: LiveCredential): Promise<void> {
  // Getting a session opened is the whole test, so it is closed at once and not used for a call.
  const session = await openTarnRealtimeSession({ ...credential, instructions: '' }, {});
  session.close();
}

function save(name: 'apiKey' | 'shortcut' | 'enabled', value: unknown): void {
  const options = { throwOnWriteFailure: true };
  loadUserSettings().setValue('User', `experimental.liveVoice.${name}`, value, undefined, options);
}

/**
 * Leaves out the settings of the workspace, which fits `save`: that writes to those of the user.
 */
function loadUserSettings() {
  return loadSettings(undefined, { skipLoadEnvironment: true, skipWorkspaceSettings: true });
}
