/** What has to be there before the first call, and how the user gets it. */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { execCommand } from '@tarn-code/core/utils/process/processRunner';
import { loadSettings } from '../../../config/settings/settingsLoader.ts';
import { getPackageJson } from '../../../utils/version.ts';
import type { LiveHostCoordinator } from '../host/liveHostCoordinator.ts';
import type { LiveStatus } from '../host/liveStatus.ts';
import type { LiveSwitch } from '../liveSwitch.ts';
import {
  type LiveCredential,
  readStoredLiveApiKey,
  resolveLiveProviderCredential,
} from '../realtime/credential.ts';
import { openTarnRealtimeSession } from '../realtime/realtimeSession.ts';
import { APP_TOOLS, inspectApp, installApp } from './appBundle.ts';
import { downloadLiveHostRelease } from './hostRelease.ts';
import { LiveSetupError, type LiveSetupUpdate } from './setupRequests.ts';

export interface LiveSetupStatus {
  available: true;
  enabled: boolean;
  hasApiKey: boolean;
  /** Of the companion program. */
  installation: HostInstallation;
  live: LiveStatus;
}

export type HostInstallation =
  | { state: 'missing' | 'unpacking' }
  | { state: 'downloading'; received: number; size: number }
  | { state: 'installed'; version: string }
  | { state: 'failed'; message: string };

export class LiveSetupController {
  private readonly host: LiveHostCoordinator;
  private readonly liveSwitch: LiveSwitch;
  private installation: HostInstallation | undefined;
  private installing: Promise<void> | undefined;

  constructor({ host, liveSwitch }: { host: LiveHostCoordinator; liveSwitch: LiveSwitch }) {
    this.host = host;
    this.liveSwitch = liveSwitch;
  }

  async getStatus(): Promise<LiveSetupStatus> {
    this.installation ??= await lookAtInstallation();
    return {
      available: true,
      enabled: this.liveSwitch.isEnabled,
      hasApiKey: readStoredLiveApiKey(loadUserSettings().merged) !== '',
      installation: this.installation,
      live: this.host.getStatus(),
    };
  }

  /** A new key is tried before it replaces one that works. */
  async update({ enabled, shortcut, apiKey }: LiveSetupUpdate): Promise<LiveSetupStatus> {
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
      save('shortcut', shortcut.trim() || undefined);
    }
    if (enabled !== undefined) {
      await this.liveSwitch.setLiveVoiceEnabled(enabled);
      save('enabled', enabled);
    }
    return this.getStatus();
  }

  /** The download goes on after the answer. A second request finds it at work. */
  async retryInstall(): Promise<LiveSetupStatus> {
    if (process.platform !== 'darwin') {
      const message = 'Tarn Live Host is made for macOS.';
      throw new LiveSetupError(message, 'live_host_unsupported', 501);
    }
    this.installing ??= this.install().finally(() => {
      this.installing = undefined;
    });
    return this.getStatus();
  }

  async launchHost(): Promise<LiveSetupStatus> {
    const appPath = getAppPath();
    try {
      await inspectApp(appPath, { identity: getExpectedIdentity() });
      await execCommand(APP_TOOLS.open, [appPath]);
    } catch (error) {
      throw new LiveSetupError(getErrorMessage(error), 'live_host_not_launched', 409);
    }
    return this.getStatus();
  }

  private async tryKey(apiKey: string): Promise<void> {
    try {
      const options = { allowDisabled: true, apiKey };
      await validateCredential(resolveLiveProviderCredential(loadUserSettings().merged, options));
    } catch (error) {
      throw new LiveSetupError(getErrorMessage(error), 'live_api_key_refused');
    }
  }

  private async install(): Promise<void> {
    const appPath = getAppPath();
    const archive = `${appPath}.zip`;
    this.installation = { state: 'downloading', received: 0, size: 0 };
    try {
      await mkdir(getHostFolder(), { recursive: true, mode: 0o700 });
      const architecture = process.arch === 'arm64' ? 'arm64' : 'x64';
      const { manifest } = await downloadLiveHostRelease(
        architecture,
        archive,
        (received, size) => {
          this.installation = { state: 'downloading', received, size };
        },
      );
      this.installation = { state: 'unpacking' };
      await installApp(archive, appPath, manifest.version, { identity: getExpectedIdentity() });
      this.installation = { state: 'installed', version: manifest.version };
    } catch (error) {
      this.installation = { state: 'failed', message: getErrorMessage(error) };
    } finally {
      await rm(archive, { force: true });
    }
  }
}

/** Completes when the service takes the key. */
async function validateCredential(credential: LiveCredential): Promise<void> {
  const session = await openTarnRealtimeSession({ ...credential, instructions: '' }, {});
  session.close();
}

async function lookAtInstallation(): Promise<HostInstallation> {
  try {
    const { version } = await inspectApp(getAppPath(), { identity: getExpectedIdentity() });
    return { state: 'installed', version };
  } catch {
    return { state: 'missing' };
  }
}

/** Releases are built with it. A program without it trusts no companion. */
function getExpectedIdentity(): string | undefined {
  return getPackageJson()?.config?.liveHostIdentity;
}

function save(name: 'apiKey' | 'shortcut' | 'enabled', value: unknown): void {
  const options = { throwOnWriteFailure: true };
  loadUserSettings().setValue('User', `experimental.liveVoice.${name}`, value, undefined, options);
}

function loadUserSettings() {
  return loadSettings(undefined, { skipLoadEnvironment: true, skipWorkspaceSettings: true });
}

const getHostFolder = () => join(Storage.getGlobalTarnDir(), 'live-host');
const getAppPath = () => join(getHostFolder(), 'Tarn Live Host.app');
