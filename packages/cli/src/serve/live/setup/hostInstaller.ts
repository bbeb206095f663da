/** Gets the companion program, and starts it. */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { execCommand } from '@tarn-code/core/utils/process/processRunner';
import { getPackageJson } from '../../../utils/version.ts';
import { APP_TOOLS, type AppChecks, inspectApp, installApp } from './appBundle.ts';
import { downloadLiveHostRelease, type ReleaseSource } from './hostRelease.ts';
import { LiveSetupError } from './setupRequests.ts';

export type HostInstallation =
  | { state: 'missing' | 'unpacking' }
  | { state: 'downloading'; received: number; size: number }
  | { state: 'installed'; version: string }
  | { state: 'failed'; message: string };

export interface HostInstallerOptions extends Partial<AppChecks> {
  platform?: NodeJS.Platform;
  sources?: readonly ReleaseSource[];
}

export class HostInstaller {
  private readonly options: HostInstallerOptions;
  private readonly checks: AppChecks;
  /**
   * Undefined means that nobody has looked yet, or that a failed launch has made the last answer
   * doubtful. The next `getStatus` then inspects the bundle on disk.
   */
  private installation: HostInstallation | undefined;
  /**
   * Set while an install runs and cleared when it settles, so there is one at a time and a later
   * `begin` can try again.
   */
  private installing: Promise<void> | undefined;

  constructor(options: HostInstallerOptions = {}) {
    this.options = options;
    // Defaults also apply to an option given as undefined, so such an identity becomes the
    // released one.
    const { identity = getReleasedIdentity(), tools = APP_TOOLS } = options;
    this.checks = { identity, tools };
  }

  async getStatus(): Promise<HostInstallation> {
    // Any failed inspection counts as missing, also that of a bundle that is there but altered or
    // signed by another. The result is kept, so repeated status requests don't run the tools
    // again.
    this.installation ??= await inspectApp(getAppPath(), this.checks).then(
      ({ version }): HostInstallation => ({ state: 'installed', version }),
      () => ({ state: 'missing' }),
    );
    return this.installation;
  }

  /** The download goes on after the answer. A second request finds it at work. */
  begin(): void {
    if ((this.options.platform ?? process.platform) !== 'darwin') {
      const message = 'Tarn Live Host is made for macOS.';
      throw new LiveSetupError(message, 'live_host_unsupported', 501);
    }
    this.installing ??= this.install().finally(() => {
      this.installing = undefined;
    });
  }

  async launch(): Promise<void> {
    const appPath = getAppPath();
    try {
      // Inspected before each start, whatever the remembered state says, because the bundle can
      // have changed on disk since it was installed.
      await inspectApp(appPath, this.checks);
      await execCommand((this.checks.tools ?? APP_TOOLS).open, [appPath]);
    } catch (error) {
      // It may be gone, or changed. Then the user is offered a new one.
      if (!this.installing) this.installation = undefined;
      const isMissing = hasErrorCode(error, 'ENOENT');
      const message = isMissing ? 'Tarn Live Host is not installed.' : getErrorMessage(error);
      throw new LiveSetupError(message, 'live_host_not_launched', 409);
    }
  }

  private async install(): Promise<void> {
    const appPath = getAppPath();
    const archive = `${appPath}.zip`;
    // Set before the first `await`, so a status asked for right after `begin` already shows a
    // download, with 0 of 0 bytes.
    this.installation = { state: 'downloading', received: 0, size: 0 };
    try {
      // Mode 0o700 keeps other users of the machine out of the folder from which the program is
      // started.
      await mkdir(getHostFolder(), { recursive: true, mode: 0o700 });
      const architecture = process.arch === 'arm64' ? 'arm64' : 'x64';
      const { manifest } = await downloadLiveHostRelease(
        architecture,
        archive,
        (received, size) => {
          this.installation = { state: 'downloading', received, size };
        },
        this.options.sources,
      );
      this.installation = { state: 'unpacking' };
      // The version of the manifest goes along, so that an archive holding another version is
      // refused and the installed program stays.
      await installApp(archive, appPath, manifest.version, this.checks);
      this.installation = { state: 'installed', version: manifest.version };
    } catch (error) {
      // Nobody awaits the install, so its error is kept as a state for `getStatus` to report. It
      // stays until the next `begin` or a failed launch.
      this.installation = { state: 'failed', message: getErrorMessage(error) };
    } finally {
      await rm(archive, { force: true });
    }
  }
}

/** Releases are built with it. A program without it trusts no companion. */
function getReleasedIdentity(): string | undefined {
  return getPackageJson()?.config?.liveHostIdentity;
}

const getHostFolder = () => join(Storage.getGlobalTarnDir(), 'live-host');
const getAppPath = () => join(getHostFolder(), 'Tarn Live Host.app');
