import { stripRuntimeSnapshotPrefix } from '@tarn-code/core/models/runtimeSnapshotId';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { applyUpdates } from '../../utils/jsoncEditor.ts';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import { withoutForeignFolders } from '../trust/includedFolders.ts';
import { pathHasUnsafeSegment, setNestedPropertyForce } from './nestedSettings.ts';
import { resolveSettings } from './resolvedSettings.ts';
import { mergeSettings } from './settingsMerge.ts';
import {
  getWorkspaceFolder,
  getWorkspaceSettingsPath,
  hasWorkspaceSettings,
} from './settingsPaths.ts';
import { readSettingsFile } from './settingsReader.ts';
import { type SettingsUpdate, saveChange, saveSettings } from './settingsWriter.ts';

/** In rising precedence. */
export const SettingScope = {
  SystemDefaults: 'SystemDefaults',
  User: 'User',
  Workspace: 'Workspace',
  System: 'System',
} as const;
export type SettingScope = (typeof SettingScope)[keyof typeof SettingScope];

export interface SettingsFile {
  /** Empty for a scope without a file. */
  path: string;
  /** What the rest of the system reads: references to variables are replaced. */
  settings: Settings;
  /** What the file says. Only this is ever written back. */
  originalSettings: Settings;
  /** The text as last read; absent while there is no file. */
  rawJson?: string;
}

export interface SettingsWrite {
  scope: SettingScope;
  /** A dotted key such as "model.name". */
  key: string;
  /** Undefined removes the key. */
  value: unknown;
}

/** Changes one entry of a map or a list, as it stands in the file by then, and nothing around it. */
export interface EntryWrite {
  scope: SettingScope;
  /** Names such as "my.server" stay in one piece here. */
  path: readonly string[];
  /** Gives the new value, or undefined to remove the entry. */
  change: (present: unknown) => unknown;
}

/** Throws to refuse a write. */
export type CommitCheck = () => void;

export interface SetValueOptions {
  /** Write first and throw when that fails, with memory left as it was. */
  throwOnWriteFailure?: boolean;
  /** The caller has the lock of the file. */
  isLocked?: boolean;
}

/** The settings of all scopes, and the one view over them that everything else reads. */
export class LoadedSettings {
  readonly system: SettingsFile;
  readonly systemDefaults: SettingsFile;
  readonly user: SettingsFile;
  readonly workspace: SettingsFile;
  /** Whether the workspace file counts. */
  isTrusted: boolean;
  /** Files in an old format: the first write to such a scope writes the new one. */
  readonly migratedInMemoryScopes: Set<SettingScope>;
  /** For the user, once, after loading. */
  readonly migrationWarnings: string[];
  readonly corruptedPath: string | undefined;
  readonly wasRecovered: boolean;
  /** False where the workspace has no say, and in the home folder, where its file would be the user's own. */
  workspaceSettingsActive: boolean;
  private mergedSettings: Settings;

  constructor(
    system: SettingsFile,
    systemDefaults: SettingsFile,
    user: SettingsFile,
    workspace: SettingsFile,
    isTrusted: boolean,
    migratedInMemoryScopes: Set<SettingScope>,
    migrationWarnings: string[] = [],
    corruptedPath?: string,
    wasRecovered = false,
    workspaceSettingsActive = true,
  ) {
    this.system = system;
    this.systemDefaults = systemDefaults;
    this.user = user;
    this.workspace = workspace;
    this.isTrusted = isTrusted;
    this.migratedInMemoryScopes = migratedInMemoryScopes;
    this.migrationWarnings = migrationWarnings;
    this.corruptedPath = corruptedPath;
    this.wasRecovered = wasRecovered;
    this.workspaceSettingsActive = workspaceSettingsActive;
    this.mergedSettings = this.computeMergedSettings();
  }

  get merged(): Settings {
    return this.mergedSettings;
  }

  /** The live record, not a copy. */
  forScope(scope: SettingScope): SettingsFile {
    switch (scope) {
      case SettingScope.System:
        return this.system;
      case SettingScope.SystemDefaults:
        return this.systemDefaults;
      case SettingScope.User:
        return this.user;
      case SettingScope.Workspace:
        return this.workspace;
      default:
        throw new Error(`Invalid scope: ${String(scope)}`);
    }
  }

  setValue(
    scope: SettingScope,
    key: string,
    value: unknown,
    assertCanCommit?: CommitCheck,
    options: SetValueOptions = {},
  ): void {
    const write = normalizeWrite({ scope, key, value });
    assertCanCommit?.();
    if (options.throwOnWriteFailure) this.save(scope, [write], options);
    this.applyInMemory(write);
    this.recomputeMerged();
    if (!options.throwOnWriteFailure) this.save(scope, [write], options);
  }

  /**
   * Saves each touched scope once. When one fails, it and all later ones are read again from disk;
   * those before it stay saved, and `onScopeCommitted` has run for them.
   */
  setValues(
    writes: readonly SettingsWrite[],
    onScopeCommitted?: (scope: SettingScope) => void,
    assertCanCommit?: CommitCheck,
    { isLocked = false }: Pick<SetValueOptions, 'isLocked'> = {},
  ): void {
    const normalized = writes.map(normalizeWrite);
    for (const write of normalized) this.applyInMemory(write);
    this.recomputeMerged();

    const scopes = [...new Set(normalized.map(write => write.scope))];
    for (const [index, scope] of scopes.entries()) {
      try {
        assertCanCommit?.();
        this.save(
          scope,
          normalized.filter(write => write.scope === scope),
          { throwOnWriteFailure: true, isLocked },
        );
      } catch (error) {
        for (const unsaved of scopes.slice(index)) this.reloadScopeFromDisk(unsaved);
        throw error;
      }
      onScopeCommitted?.(scope);
    }
  }

  /** Writes first: two that add an entry at the same moment both find theirs in the file afterwards. */
  changeEntry(
    { scope, path, change }: EntryWrite,
    assertCanCommit?: CommitCheck,
    { isLocked = false }: Pick<SetValueOptions, 'isLocked'> = {},
  ): void {
    if (pathHasUnsafeSegment(path)) throw new Error(`A setting can't be named ${path.join('.')}.`);
    const file = this.forScope(scope);
    assertCanCommit?.();
    const toUpdate = (current: Record<string, unknown>) =>
      toEntryUpdate(path, change(readEntry(current, path)));
    let written = toUpdate(file.originalSettings);
    if (file.path !== '') {
      const migrate = this.migratedInMemoryScopes.has(scope);
      const options = { throwOnWriteFailure: true, migrate, isLocked };
      saveChange(file, current => (written = toUpdate(current)), options);
      this.migratedInMemoryScopes.delete(scope);
    }
    this.applyUpdate(file, written);
    this.recomputeMerged();
  }

  /**
   * False when the file does not parse or cannot be read: the last good values stay, because
   * people save half-finished text while a session runs.
   */
  reloadScopeFromDisk(scope: SettingScope): boolean {
    const file = this.forScope(scope);
    if (file.path === '') return true;
    const read = readSettingsFile(file.path);
    if (read.kind === 'broken') return false;
    file.originalSettings = read.settings;
    file.settings = resolveSettings(read.settings);
    if (read.rawJson === undefined) delete file.rawJson;
    else file.rawJson = read.rawJson;
    if (read.wasMigrated) this.migratedInMemoryScopes.add(scope);
    else this.migratedInMemoryScopes.delete(scope);
    this.recomputeMerged();
    return true;
  }

  /** Either every scope is reloaded, or all are left as they were. */
  reloadScopesFromDiskAtomically(scopes: readonly SettingScope[]): boolean {
    const snapshots = scopes.map(scope => structuredClone(this.forScope(scope)));
    const migrated = [...this.migratedInMemoryScopes];
    const results = scopes.map(scope => this.reloadScopeFromDisk(scope));
    if (results.every(Boolean)) return true;

    for (const [index, scope] of scopes.entries()) {
      const file = this.forScope(scope);
      delete file.rawJson;
      Object.assign(file, snapshots[index]);
    }
    this.migratedInMemoryScopes.clear();
    for (const scope of migrated) this.migratedInMemoryScopes.add(scope);
    this.recomputeMerged();
    return false;
  }

  /** For a changed environment: values that refer to it were filled in with the old one. */
  refreshReferences(): void {
    for (const file of [this.system, this.systemDefaults, this.user, this.workspace]) {
      file.settings = resolveSettings(file.originalSettings);
    }
    this.recomputeMerged();
  }

  /**
   * The session goes on in another project, or the user has another opinion of this one. False when
   * its file can't be read: then it says nothing.
   */
  enterWorkspace(folder: string, isTrusted: boolean): boolean {
    const { workspace } = this;
    workspace.path = getWorkspaceSettingsPath(folder);
    workspace.settings = {};
    workspace.originalSettings = {};
    delete workspace.rawJson;
    this.migratedInMemoryScopes.delete(SettingScope.Workspace);
    this.workspaceSettingsActive = hasWorkspaceSettings(folder);
    this.isTrusted = isTrusted;
    this.recomputeMerged();
    return !this.workspaceSettingsActive || this.reloadScopeFromDisk(SettingScope.Workspace);
  }

  /** For callers that edit the records of a scope themselves. */
  recomputeMerged(): void {
    this.mergedSettings = this.computeMergedSettings();
  }

  private computeMergedSettings(): Settings {
    return mergeSettings(
      this.system.settings,
      this.systemDefaults.settings,
      this.user.settings,
      this.workspaceSettingsActive ? this.getAllowedWorkspaceSettings() : {},
      this.isTrusted,
    );
  }

  private getAllowedWorkspaceSettings(): Settings {
    const { settings, path } = this.workspace;
    return this.isTrusted ? withoutForeignFolders(settings, getWorkspaceFolder(path)) : settings;
  }

  /** By the same rules as in the file, so that both say the same afterwards. */
  private applyInMemory(write: SettingsWrite): void {
    this.applyUpdate(this.forScope(write.scope), toFileUpdate([write]));
  }

  private applyUpdate(file: SettingsFile, { updates, replacePath }: SettingsUpdate): void {
    file.originalSettings = applyUpdates(file.originalSettings, updates, replacePath);
    file.settings = applyUpdates(file.settings, resolveSettings(updates), replacePath);
  }

  private save(
    scope: SettingScope,
    writes: readonly SettingsWrite[],
    options: SetValueOptions,
  ): void {
    const file = this.forScope(scope);
    if (file.path === '') return;
    const { updates, replacePath } = toFileUpdate(writes);
    const migrate = this.migratedInMemoryScopes.has(scope);
    const isWritten = saveSettings(file, updates, replacePath, { ...options, migrate });
    if (isWritten) this.migratedInMemoryScopes.delete(scope);
  }
}

function toFileUpdate(writes: readonly SettingsWrite[]): SettingsUpdate {
  const updates: Record<string, unknown> = {};
  for (const { key, value } of writes) setNestedPropertyForce(updates, key, value);
  // Merged into the file's servers, a removed one would be back at the next start.
  const replacesServers = writes.some(({ key }) => key === 'mcpServers');
  return { updates, replacePath: replacesServers ? ['mcpServers'] : undefined };
}

/** For writers of files that are not loaded, too. */
export function toEntryUpdate(path: readonly string[], value: unknown): SettingsUpdate {
  const updates = path.reduceRight<unknown>((inner, name) => ({ [name]: inner }), value);
  return { updates: isRecord(updates) ? updates : {}, replacePath: path };
}

export function readEntry(record: unknown, path: readonly string[]): unknown {
  return path.reduce<unknown>(
    (value, name) => (isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined),
    record,
  );
}

/** A model picked beside the catalogue is stored under its plain id. */
function normalizeWrite(write: SettingsWrite): SettingsWrite {
  return write.key === 'model.name' && typeof write.value === 'string'
    ? { ...write, value: stripRuntimeSnapshotPrefix(write.value) }
    : write;
}
