import { mkdirSync } from 'node:fs';
import { Storage } from '@tarn-code/core/config/storage/storage';
import {
  getSystemDefaultsPath,
  getSystemSettingsPath,
  getUserSettingsPath,
} from '../../config/settings/settingsPaths.ts';
import { evaluateDaemonWorkspaceTrust } from '../../config/trust/daemonTrust.ts';
import { readTrustPolicy } from '../../config/trust/readTrustPolicy.ts';
import { getTrustedFoldersPath } from '../../config/trust/trustedFolders.ts';
import type { PolicyError, TrustPolicySnapshot } from '../../config/trust/trustPolicySnapshot.ts';
import { type EntryWatcher, watchEntries } from '../../config/watchers/entryWatcher.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';
import { countBackgroundWork, countRunningPrompts } from '../sessions/promptAdmission.ts';
import { replaceRuntime } from './runtimeLifecycle.ts';
import type { WorkspaceRegistryEntry } from './workspaceRegistry.ts';

/** "applying": the workspace runs under the former policy until its prompts have ended. */
export type TrustApplication = 'applied' | 'applying' | 'failed';

/**
 * Lets what the user answers in a terminal count here, too. Trust that he withdraws ends at once; trust that
 * he gives waits until nothing is disturbed by it.
 */
export class TrustPolicyMonitor {
  private readonly daemon: ServeDaemon;
  private watchers: EntryWatcher[] = [];
  private readonly interval: NodeJS.Timeout;
  private timer: NodeJS.Timeout | undefined;
  private checking: Promise<void> | undefined;
  private isStale = false;
  private isClosed = false;
  private failure: PolicyError | undefined;

  constructor(daemon: ServeDaemon) {
    this.daemon = daemon;
    // Of a new user's folder, nothing could be told before it is there.
    mkdirSync(Storage.getGlobalTarnDir(), { recursive: true, mode: 0o700 });
    // Network mounts tell of no change, and a folder may only come into being later.
    this.interval = setInterval(() => this.lookAgain(), INTERVAL_MS).unref();
    this.lookAgain();
  }

  /** How far the present policy counts in this workspace. */
  describe({
    configuredRevision,
    appliedRevision,
    state,
  }: WorkspaceRegistryEntry): TrustApplication {
    if (this.failure || state === 'blocked') return 'failed';
    return configuredRevision === appliedRevision ? 'applied' : 'applying';
  }

  /** Why the files of the user can't be read. */
  get policyError(): PolicyError | undefined {
    return this.failure;
  }

  close(): void {
    this.isClosed = true;
    clearInterval(this.interval);
    clearTimeout(this.timer);
    for (const watcher of this.watchers) watcher.close();
  }

  private lookAgain(): void {
    this.watch();
    this.checkIn(0);
  }

  /** Each one by itself: of a folder that isn't there, nothing can be told. */
  private watch(): void {
    for (const watcher of this.watchers) watcher.close();
    const onChange = ({ isFolder }: { isFolder: boolean }) => {
      if (isFolder) this.watch();
      this.checkIn(SETTLE_MS);
    };
    this.watchers = POLICY_PATHS.flatMap(getPath => {
      try {
        return watchEntries([getPath()], { onChange, onError: () => {} });
      } catch {
        return [];
      }
    });
  }

  private checkIn(delayMs: number): void {
    if (this.isClosed) return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.check(), delayMs).unref();
  }

  /** One look at a time; what changes meanwhile is looked at afterwards. */
  private check(): void {
    if (this.checking) {
      this.isStale = true;
      return;
    }
    this.isStale = false;
    this.checking = this.apply()
      .catch(error => this.daemon.log.error('the trust policy could not be applied', { error }))
      .finally(() => {
        this.checking = undefined;
        if (this.isStale) this.checkIn(0);
      });
  }

  private async apply(): Promise<void> {
    const { registry, lifecycle, log } = this.daemon;
    const policy = await readTrustPolicy();
    const failure = policy.settingsError ?? policy.trustedFoldersError;
    if (failure && failure.message !== this.failure?.message) {
      const { path, message } = failure;
      const reason = message.replace(/\.$/, '');
      log.warn(`${path} can't be read: ${reason}. Workspaces keep the trust that they have.`);
    }
    this.failure = failure;
    if (failure || lifecycle.isSealed) return;
    // Conversations without a project are trusted whatever the user says of folders.
    const outcomes = await Promise.all(
      registry.listEntries().map(entry => this.follow(entry, policy)),
    );
    if (outcomes.includes('later')) this.checkIn(BUSY_MS);
  }

  private async follow(
    entry: WorkspaceRegistryEntry,
    policy: TrustPolicySnapshot,
  ): Promise<'done' | 'later'> {
    const isNews = entry.configuredRevision !== policy.revision;
    entry.configuredRevision = policy.revision;
    if (entry.state === 'blocked') {
      if (isNews) await replaceRuntime(this.daemon, entry);
      return 'done';
    }
    const { current, workspaceCwd } = entry;
    if (entry.state !== 'active' || !current) return 'later';
    const { runtime } = current;
    const { targetTrusted } = evaluateDaemonWorkspaceTrust(policy, workspaceCwd);
    if (targetTrusted === runtime.trusted) {
      entry.appliedRevision = policy.revision;
      return 'done';
    }
    const isBusy = countRunningPrompts(runtime) + countBackgroundWork(runtime) > 0;
    if (targetTrusted && isBusy) return 'later';
    await replaceRuntime(this.daemon, entry);
    return 'done';
  }
}

export const trustPolicyMonitor = hostedService(
  'trust policy',
  (daemon: ServeDaemon) => new TrustPolicyMonitor(daemon),
  monitor => monitor.close(),
);

const POLICY_PATHS = [
  getUserSettingsPath,
  getSystemSettingsPath,
  getSystemDefaultsPath,
  getTrustedFoldersPath,
];
const INTERVAL_MS = 60_000;
/** Files are written in several steps. */
const SETTLE_MS = 50;
const BUSY_MS = 250;
