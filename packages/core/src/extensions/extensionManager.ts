import { randomUUID } from 'node:crypto';
import { basename, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { TelemetryConfig } from '../telemetry/telemetryConfig.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { canonicalizeWorkspacePath } from '../utils/paths/paths.ts';
import type { ExtendedSession } from './contributions.ts';
import type { ExtensionChange } from './extensionLog.ts';
import type { ExtensionIdentity, ExtensionRecord, ExtensionWarning } from './extensionRecord.ts';
import type { InstallRequest, PreparedExtension } from './install/installExtension.ts';
import {
  getPluginDataFolder,
  type LoadOptions,
  listInstalledExtensions,
  loadCommandNames,
  loadExtensionsFromExtensionsDir,
} from './loadExtension.ts';
import {
  changePreferences,
  type ExtensionPreferences,
  type ExtensionScopeLabel,
  NO_PREFERENCES,
  readPreferences,
} from './preferences.ts';
import { getFullSource } from './sources/sourceForms.ts';
import { ExtensionStore, type ScopeActivation } from './store/extensionStore.ts';
import { getStorePaths } from './store/storePaths.ts';
import { EMPTY_STATE, getActivation, type StoreState } from './store/storeState.ts';

export type ExtensionScope = 'User' | 'Workspace';

export interface ExtensionManagerOptions {
  /** Where the session works now, for extensions that are on in some folders only. */
  getWorkspaceDir: () => string;
  /** The language of texts that come in several. */
  locale?: string;
  /** Names from the command line: these are on, and no others. `none` alone stands for none. */
  enabledExtensionOverrides?: readonly string[] | undefined;
  /** For callers without a session. */
  isWorkspaceTrusted?: boolean | undefined;
  /** Told as soon as a change counts, while what follows it still goes on. */
  onCommitted?: (() => void) | undefined;
  /** The running session, which follows each change. */
  session?: (ExtendedSession & TelemetryConfig) | undefined;
}

export interface MutationEvent {
  id: string;
  phase: 'start' | 'end';
}

/** The change counts, and something after it went wrong. */
export interface CommittedChange {
  warnings: readonly ExtensionWarning[];
}

export type ExtensionUpdate =
  | { state: 'updated'; warnings: CommittedChange['warnings'] }
  | { state: 'up to date' | 'not updatable' };

/** Knows the extensions of a user, and changes them. */
export class ExtensionManager {
  readonly store: ExtensionStore;
  private readonly options: ExtensionManagerOptions;
  private records: readonly ExtensionRecord[] = [];
  private snapshot: StoreState = EMPTY_STATE;
  private preferences: ExtensionPreferences = NO_PREFERENCES;
  private readonly listeners = new Set<(event: MutationEvent) => void>();

  constructor(options: ExtensionManagerOptions) {
    this.options = options;
    const paths = getStorePaths();
    this.store = new ExtensionStore({
      paths,
      listInstalled: () => listInstalledExtensions(paths.extensionsDir),
    });
  }

  get extensionsDir(): string {
    return this.store.paths.extensionsDir;
  }

  /** Where the session works, if the user trusts what lies there. */
  get projectFolder(): string | undefined {
    const { getWorkspaceDir, session, isWorkspaceTrusted } = this.options;
    const verdict = isWorkspaceTrusted ?? session?.isTrustedFolder();
    return mayRunProjectCode(verdict) ? getWorkspaceDir() : undefined;
  }

  get loadOptions(): LoadOptions {
    const { getWorkspaceDir, locale = 'en' } = this.options;
    return { workspaceDir: getWorkspaceDir(), locale };
  }

  // What there is

  /** Reads everything again. The old list stays when that fails. */
  async refreshCache(): Promise<void> {
    const { value, snapshot } = await this.store.readConsistent(() =>
      loadExtensionsFromExtensionsDir(this.extensionsDir, this.loadOptions),
    );
    this.preferences = await readPreferences(this.extensionsDir);
    this.records = value;
    this.applyStoreActivation(snapshot);
  }

  /** For those who show what there is. A session that starts has no use for it. */
  async refreshCommandNames(): Promise<void> {
    const found = await Promise.all(
      this.records.map(async record => [record.id, await loadCommandNames(record)] as const),
    );
    const names = new Map(found);
    // The list may have become another one meanwhile.
    this.records = this.records.map(it => ({ ...it, commands: names.get(it.id) ?? [] }));
  }

  getLoadedExtensions(): readonly ExtensionRecord[] {
    return this.records;
  }

  /** What the store says beside the list: where each is on. */
  getStoreSnapshot(): StoreState {
    return this.snapshot;
  }

  /** By its name, or by the source that it was installed from. */
  findExtension(nameOrSource: string): ExtensionRecord {
    const wanted = nameOrSource.toLowerCase();
    const found =
      this.records.find(({ name }) => name.toLowerCase() === wanted) ??
      this.records.find(({ installMetadata: { source } = {} }) =>
        [wanted, getFullSource(wanted, 'github'), getFullSource(wanted, 'npm')].includes(
          source?.toLowerCase() ?? '',
        ),
      );
    if (found) return found;
    throw new Error('Extension not found.');
  }

  /** Installed, but not to be read, such as one whose folder is gone. */
  getBrokenExtensions(): ExtensionIdentity[] {
    return Object.entries(this.snapshot.extensions)
      .filter(([id, it]) => !it.declarationOnly && !this.records.some(record => record.id === id))
      .map(([id, { name }]) => ({ id, name }));
  }

  /** Fails when the name belongs to an extension from somewhere else. */
  findInstalled({ id, name }: ExtensionIdentity): ExtensionRecord | undefined {
    const other = this.records.find(
      it => it.id !== id && it.name.toLowerCase() === name.toLowerCase(),
    );
    if (other) {
      const from = other.installMetadata?.source ?? other.path;
      throw new Error(`"${name}" is installed already, from ${from}. Uninstall it first.`);
    }
    const known = this.records.find(it => it.id === id);
    const isTaken = this.getBrokenExtensions().some(
      it => it.id !== id && it.name.toLowerCase() === name.toLowerCase(),
    );
    if (!isTaken && (!known || known.name === name)) return known;
    const former = known?.name ?? name;
    throw new Error(`It is installed already, as "${former}". Uninstall that first.`);
  }

  /** Where the files of the install lie: a linked extension is elsewhere. */
  getInstallFolder({ name, path, installMetadata }: ExtensionRecord): string {
    return installMetadata?.type === 'link' ? join(this.extensionsDir, name) : path;
  }

  getExtensionSkillState(
    extensionId: string,
    skillName: string,
  ): { defaultEnabled: boolean; workspaceEnabled: boolean | null } {
    const key = skillName.trim().toLowerCase();
    const record = this.records.find(({ id }) => id === extensionId);
    const byFolder = this.snapshot.extensions[extensionId]?.skillWorkspaceOverrides ?? {};
    const own = byFolder[canonicalizeWorkspacePath(this.options.getWorkspaceDir())] ?? {};
    return {
      defaultEnabled: record?.config.skillStates?.[key] ?? true,
      workspaceEnabled: Object.hasOwn(own, key) ? (own[key] ?? null) : null,
    };
  }

  // Where it is on

  /** For the folder of the session, which may be another one by now. */
  applyStoreActivation(snapshot: StoreState = this.snapshot): void {
    this.snapshot = snapshot;
    const { getWorkspaceDir, enabledExtensionOverrides: names } = this.options;
    const wanted = names?.map(name => name.toLowerCase());
    this.records = this.records.map(record => ({
      ...record,
      isActive: wanted?.length
        ? wanted.includes(record.name.toLowerCase())
        : getActivation(snapshot, record, getWorkspaceDir()).effective === 'enabled',
    }));
  }

  /** Whose word decides whether the extension is on here. */
  getActivationLabel(extension: ExtensionRecord): ExtensionScope {
    const { source } = getActivation(this.snapshot, extension, this.options.getWorkspaceDir());
    return source === 'workspace' ? 'Workspace' : 'User';
  }

  /** The session works in another folder now, where other extensions may be on. */
  async followFolder(): Promise<void> {
    const before = this.records;
    await this.refreshCache();
    // Folder and settings are in what the extensions declare, so only equal ones stay as they are.
    if (!isDeepStrictEqual(before, this.records)) await this.refreshTools();
  }

  enableExtension(name: string, scope: ExtensionScope): Promise<CommittedChange> {
    return this.switchExtension(name, scope, 'enabled');
  }

  disableExtension(name: string, scope: ExtensionScope): Promise<CommittedChange> {
    return this.switchExtension(name, scope, 'disabled');
  }

  /** On everywhere, or in one folder alone. */
  setExtensionActivationScope(id: string, scope: ScopeActivation): Promise<CommittedChange> {
    const record = this.records.find(it => it.id === id);
    if (!record) throw new Error('Extension not found.');
    return this.change('setExtensionActivationScope', () =>
      this.store.setActivationScope(record, scope),
    );
  }

  private switchExtension(
    name: string,
    scope: ExtensionScope,
    activation: 'enabled' | 'disabled',
  ): Promise<CommittedChange> {
    const record = this.findExtension(name);
    const folder = this.options.getWorkspaceDir();
    return this.change(`${activation} ${name}`, async () => {
      if (scope === 'User') await this.store.setDefaultActivation([record], activation);
      else await this.store.setWorkspaceActivation([record], folder, activation);
      await this.log({ kind: activation, extension: record, scope });
    });
  }

  // Coming, changing and going

  /** Fetches and asks, so that the caller can still decide. */
  async prepareExtensionInstall(request: InstallRequest): Promise<PreparedExtension> {
    const { prepareInstall } = await import('./install/installExtension.ts');
    return prepareInstall(this, request);
  }

  /** Gives the extension as the session has it now. */
  async installExtension(
    request: InstallRequest,
  ): Promise<CommittedChange & { extension: ExtensionRecord | ExtensionIdentity }> {
    return await this.commitExtensionInstall(await this.prepareExtensionInstall(request));
  }

  /** The second half of an install. */
  async commitExtensionInstall(
    prepared: PreparedExtension,
  ): Promise<CommittedChange & { extension: ExtensionRecord | ExtensionIdentity }> {
    const { identity, previous } = prepared;
    try {
      const { warnings } = await this.change('installExtension', () => prepared.commit());
      const extension = this.records.find(({ id }) => id === identity.id);
      if (extension) {
        await this.log({ kind: 'installed', extension, previous });
        return { extension, warnings };
      }
      const error = `"${identity.name}" is installed, but can not be loaded.`;
      return {
        extension: identity,
        warnings: [...warnings, { code: 'extension_reload_failed', error }],
      };
    } finally {
      await prepared.dispose();
    }
  }

  /** Asks only about what is new in the new version. */
  async updateExtension(
    extension: ExtensionRecord,
    questions: Pick<InstallRequest, 'requestConsent' | 'requestSetting' | 'signal'>,
  ): Promise<ExtensionUpdate> {
    const { checkForExtensionUpdate, getUpdateSource } = await import(
      './install/updateExtensions.ts'
    );
    const state = await checkForExtensionUpdate(extension, {
      projectFolder: this.projectFolder,
      signal: questions.signal,
    });
    const { installMetadata: metadata } = extension;
    if (state !== 'update available' || !metadata) {
      return { state: state === 'up to date' ? state : 'not updatable' };
    }
    const { ref } = metadata;
    const source = getUpdateSource(metadata);
    const { warnings } = await this.installExtension({ ...questions, source, ref });
    return { state: 'updated', warnings };
  }

  /** Of a linked extension only the link goes. */
  async uninstallExtension(nameOrSource: string): Promise<CommittedChange> {
    const broken = this.getBrokenExtensions().find(
      ({ name }) => name.toLowerCase() === nameOrSource.toLowerCase(),
    );
    const record = broken ?? this.findExtension(nameOrSource);
    const loaded = this.records.find(it => it === record);
    const folder = loaded ? this.getInstallFolder(loaded) : join(this.extensionsDir, record.name);
    const { deleteSettingsSnapshot, readSettingsSelector } = await import('./extensionSettings.ts');
    const secrets = await readSettingsSelector(folder).catch(() => undefined);
    return this.change('uninstallExtension', async () => {
      await this.store.commitArtifact({
        operation: 'uninstall',
        identity: record,
        artifactDirectory: basename(folder),
      });
      await this.log({ kind: 'uninstalled', extension: record });
      const { rm } = await import('node:fs/promises');
      const results = await Promise.allSettled([
        secrets && deleteSettingsSnapshot(secrets),
        rm(getPluginDataFolder(this.extensionsDir, record.name), { recursive: true, force: true }),
      ]);
      for (const it of results) {
        if (it.status === 'rejected') log.warn(`Something of ${record.name} is left:`, it.reason);
      }
    });
  }

  /** Brings the running session in line. */
  async refreshTools(): Promise<void> {
    const { session } = this.options;
    if (!session) return;
    const { refreshContributions } = await import('./contributions.ts');
    await refreshContributions(session);
  }

  // What the user has chosen beside that

  getDisabledMcpServers(extensionName: string): readonly string[] {
    const { disabledMcpServers: all } = this.preferences;
    return Object.hasOwn(all, extensionName) ? (all[extensionName] ?? []) : [];
  }

  async setMcpServerDisabled(extensionName: string, server: string, isDisabled: boolean) {
    await this.changePreferences(before => {
      const others = (before.disabledMcpServers[extensionName] ?? []).filter(it => it !== server);
      const servers = isDisabled ? [...others, server] : others;
      return {
        ...before,
        disabledMcpServers: { ...before.disabledMcpServers, [extensionName]: servers },
      };
    });
  }

  isFavorite(extensionName: string): boolean {
    return this.preferences.favorites.includes(extensionName);
  }

  /** Gives whether it is one now. */
  async toggleFavorite(extensionName: string): Promise<boolean> {
    await this.changePreferences(before => {
      const others = before.favorites.filter(name => name !== extensionName);
      const isNew = others.length === before.favorites.length;
      return { ...before, favorites: isNew ? [...others, extensionName] : others };
    });
    return this.isFavorite(extensionName);
  }

  getExtensionScope(extensionName: string): ExtensionScopeLabel {
    const { scopes } = this.preferences;
    return (Object.hasOwn(scopes, extensionName) && scopes[extensionName]) || 'user';
  }

  async setExtensionScope(extensionName: string, scope: ExtensionScopeLabel): Promise<void> {
    await this.changePreferences(before => ({
      ...before,
      scopes: { ...before.scopes, [extensionName]: scope },
    }));
  }

  private changePreferences(
    change: (before: ExtensionPreferences) => ExtensionPreferences,
  ): Promise<void> {
    return this.asOwnChange('changePreferences', async () => {
      this.preferences = await changePreferences(this.extensionsDir, change);
    });
  }

  // What others have to know

  /** Told when the manager begins to change extensions and when it has ended. */
  addMutationListener(listener: (event: MutationEvent) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** What failed before the change counted is thrown; what failed later is a warning. */
  private async change(label: string, commit: () => Promise<unknown>): Promise<CommittedChange> {
    return this.asOwnChange(label, async () => {
      await commit();
      this.options.onCommitted?.();
      try {
        await this.refreshCache();
        await this.refreshTools();
        return { warnings: [] };
      } catch (error) {
        log.warn('The extensions have changed, but the session could not follow:', error);
        const text = getErrorMessage(error);
        return { warnings: [{ code: 'extension_runtime_refresh_failed', error: text }] };
      }
    });
  }

  private async asOwnChange<Result>(label: string, run: () => Promise<Result>): Promise<Result> {
    const id = `${label}-${randomUUID()}`;
    const tell = (phase: MutationEvent['phase']) => {
      for (const listener of [...this.listeners]) listener({ id, phase });
    };
    tell('start');
    try {
      return await run();
    } finally {
      tell('end');
    }
  }

  private async log(change: ExtensionChange): Promise<void> {
    const { session } = this.options;
    if (!session) return;
    const { logExtensionChange } = await import('./extensionLog.ts');
    logExtensionChange(session, change);
  }
}

const log = createDebugLogger('EXTENSIONS');
