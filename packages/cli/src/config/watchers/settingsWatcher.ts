import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { readFileStatus } from '@tarn-code/core/utils/files/fileStatus';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import type { SettingsRecord } from '../settings/nestedSettings.ts';
import type { LoadedSettings } from '../settings/settings.ts';
import { readSettingsFile } from '../settings/settingsReader.ts';
import { getSettingDefinition, type Settings } from '../settingsSchema/settingsSchema.ts';
import { type EntryWatcher, watchEntries } from './entryWatcher.ts';

const logger = createDebugLogger('SETTINGS_WATCHER');

type WatchedScope = 'User' | 'Workspace';

export interface SettingsChangeEvent {
  scope: WatchedScope;
  path: string;
  changeType: 'created' | 'deleted' | 'modified';
  /** Dotted paths of the values that differ. */
  changedKeys: string[];
  /** What the scope said before. */
  previous: Settings;
}

/** Tells that a file has been left in a state that can't be read. */
export type BrokenFileReporter = (path: string, message: string) => void;

export type SettingsChangeListener = (events: SettingsChangeEvent[]) => void | Promise<void>;

/** Keeps the settings of a running session in step with what people write into the files. */
export class SettingsWatcher {
  /** The quiet time that ends a burst of events. */
  static readonly DEBOUNCE_MS = 300;
  static readonly LISTENER_TIMEOUT_MS = 30_000;
  /** Some editors save while their user is still typing. */
  static readonly BROKEN_MS = 3_000;

  private readonly settings: LoadedSettings;
  private readonly reportBrokenFile: BrokenFileReporter;
  /** From the first unreadable text on, until the file is sound again. */
  private readonly brokenFiles = new Map<WatchedScope, NodeJS.Timeout>();
  private readonly listeners = new Set<SettingsChangeListener>();
  /** Events of a watcher that is no longer in here come too late. */
  private readonly watchers = new Map<WatchedScope, EntryWatcher>();
  private readonly pendingScopeChanges = new Set<WatchedScope>();
  private refreshTimer: NodeJS.Timeout | undefined;
  private processing = false;
  private isWatching = false;

  constructor(settings: LoadedSettings, reportBrokenFile: BrokenFileReporter = () => {}) {
    this.settings = settings;
    this.reportBrokenFile = reportBrokenFile;
  }

  /** Gives back a function that removes the listener. */
  addChangeListener(listener: SettingsChangeListener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Settles when changes are noticed from now on. */
  async startWatching(): Promise<void> {
    if (this.isWatching) return;
    this.isWatching = true;
    const scopes: WatchedScope[] = this.settings.workspaceSettingsActive
      ? ['User', 'Workspace']
      : ['User'];
    for (const scope of scopes.filter(each => this.pathOf(each) !== '')) {
      this.watchScope(scope);
      if (this.isOutdated(scope)) this.scheduleRefresh(scope);
    }
  }

  /** The listeners stay. */
  stopWatching(): void {
    this.isWatching = false;
    for (const watcher of this.watchers.values()) watcher.close();
    this.watchers.clear();
    clearTimeout(this.refreshTimer);
    this.pendingScopeChanges.clear();
    for (const timer of this.brokenFiles.values()) clearTimeout(timer);
    this.brokenFiles.clear();
  }

  private pathOf(scope: WatchedScope): string {
    return this.settings.forScope(scope).path;
  }

  /** People edit the file also while the session starts. */
  private isOutdated(scope: WatchedScope): boolean {
    const { path, rawJson } = this.settings.forScope(scope);
    const read = readSettingsFile(path);
    return read.kind === 'read' && read.rawJson !== rawJson;
  }

  private watchScope(scope: WatchedScope): void {
    const file = this.pathOf(scope);
    const places = findPlaces(file);
    const havePlacesMoved = () => !isDeepStrictEqual(findPlaces(file), places);
    let watcher: EntryWatcher;
    const moveAlong = () => {
      watcher.close();
      this.watchScope(scope);
    };
    const isCurrent = () => this.watchers.get(scope) === watcher;
    try {
      watcher = watchEntries(places, {
        onChange: ({ isFolder }) => {
          if (!isCurrent()) return;
          if (isFolder || havePlacesMoved()) moveAlong();
          this.scheduleRefresh(scope);
        },
        onError: error => {
          logger.warn(`Settings watcher error for ${dirname(file)}:`, error);
          if (isCurrent() && havePlacesMoved()) moveAlong();
        },
      });
    } catch (error) {
      logger.warn(`Failed to start settings watcher for ${scope} (${dirname(file)}):`, error);
      return;
    }
    this.watchers.set(scope, watcher);
    // Something may have moved before the watcher was there.
    if (!havePlacesMoved()) return;
    moveAlong();
    this.scheduleRefresh(scope);
  }

  private scheduleRefresh(scope: WatchedScope): void {
    this.pendingScopeChanges.add(scope);
    clearTimeout(this.refreshTimer);
    this.refreshTimer = setTimeout(() => {
      this.drainPendingChanges().catch(error => {
        logger.warn('Settings watcher refresh error:', error);
      });
    }, SettingsWatcher.DEBOUNCE_MS);
    this.refreshTimer.unref();
  }

  private async drainPendingChanges(): Promise<void> {
    if (this.processing) return;
    this.processing = true;
    try {
      while (this.pendingScopeChanges.size > 0) {
        const scopes = [...this.pendingScopeChanges];
        this.pendingScopeChanges.clear();
        const events = scopes.flatMap(scope => this.reloadScope(scope) ?? []);
        if (events.length > 0) await this.notifyListeners(events);
      }
    } finally {
      this.processing = false;
    }
  }

  /** Nothing to tell when nothing changed, or only what a restart brings. */
  private reloadScope(scope: WatchedScope): SettingsChangeEvent | undefined {
    const file = this.settings.forScope(scope);
    const before = structuredClone(file.settings);
    const wasThere = file.rawJson !== undefined;
    this.followBrokenFile(scope, !this.settings.reloadScopeFromDisk(scope));

    const changedKeys = collectChangedKeys(before, file.settings);
    if (changedKeys.every(isRestartRequiredKey)) return undefined;
    const isThere = file.rawJson !== undefined;
    const changeType = wasThere === isThere ? 'modified' : isThere ? 'created' : 'deleted';
    return { scope, path: file.path, changeType, changedKeys, previous: before };
  }

  /** Its user is told once, and only when the file stays like that. */
  private followBrokenFile(scope: WatchedScope, isBroken: boolean): void {
    if (!isBroken) {
      clearTimeout(this.brokenFiles.get(scope));
      this.brokenFiles.delete(scope);
      return;
    }
    if (this.brokenFiles.has(scope)) return;
    const path = this.pathOf(scope);
    const timer = setTimeout(() => {
      const read = readSettingsFile(path);
      if (read.kind === 'broken') this.reportBrokenFile(path, read.message);
    }, SettingsWatcher.BROKEN_MS);
    timer.unref();
    this.brokenFiles.set(scope, timer);
  }

  private async notifyListeners(events: SettingsChangeEvent[]): Promise<void> {
    const calls = [...this.listeners].map(listener =>
      withTimeout(
        Promise.resolve().then(() => listener(events)),
        SettingsWatcher.LISTENER_TIMEOUT_MS,
      ),
    );
    for (const result of await Promise.allSettled(calls)) {
      if (result.status === 'rejected') {
        logger.warn('Settings change listener error:', result.reason);
      }
    }
  }
}

/**
 * Dotted paths of the values that differ, never of the objects around them: also when a whole
 * section came or went, or its members could not be told apart.
 */
export function collectChangedKeys(
  before: SettingsRecord,
  after: SettingsRecord,
  prefix = '',
): string[] {
  const keys = new Set([...Object.keys(before), ...Object.keys(after)]);
  return [...keys].flatMap(key => {
    const path = prefix === '' ? key : `${prefix}.${key}`;
    const old = before[key];
    const current = after[key];
    if (JSON.stringify(old) === JSON.stringify(current)) return [];
    const oldSection = old ?? {};
    const currentSection = current ?? {};
    const changedInside =
      isRecord(oldSection) && isRecord(currentSection)
        ? collectChangedKeys(oldSection, currentSection, path)
        : [];
    return changedInside.length > 0 ? changedInside : [path];
  });
}

/** The closest entry of the settings table decides. */
export function isRestartRequiredKey(key: string): boolean {
  const definition = getSettingDefinition(key);
  if (definition) return definition.requiresRestart === true;
  const dot = key.lastIndexOf('.');
  return dot !== -1 && isRestartRequiredKey(key.slice(0, dot));
}

async function withTimeout(work: Promise<void>, ms: number): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(
      () => reject(new Error(`settings change listener timeout after ${ms}ms`)),
      ms,
    );
    timer.unref();
  });
  try {
    await Promise.race([work, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * What has to be watched: the file, or its folder until that appears. The file may be a link, for
 * example into a repository of dotfiles: then changes happen where it leads.
 */
function findPlaces(file: string): string[] {
  const folder = dirname(file);
  if (!existsSync(folder)) return [join(getRealPath(dirname(folder)), basename(folder))];
  const entry = join(getRealPath(folder), basename(file));
  const target = getRealPath(entry);
  // Something writes to the null device all the time.
  return readFileStatus(target)?.isCharacterDevice() ? [entry] : [...new Set([entry, target])];
}
