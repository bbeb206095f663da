import { existsSync, realpathSync, type Stats } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { FSWatcher } from 'chokidar';
import { isPlainObject, type SettingsRecord } from '../settings/nestedSettings.ts';
import type { LoadedSettings } from '../settings/settings.ts';
import { getSettingDefinition, type Settings } from '../settingsSchema/settingsSchema.ts';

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

export type SettingsChangeListener = (events: SettingsChangeEvent[]) => void | Promise<void>;

type Chokidar = typeof import('chokidar');

/** Keeps the settings of a running session in step with what people write into the files. */
export class SettingsWatcher {
  /** The quiet time that ends a burst of events. */
  static readonly DEBOUNCE_MS = 300;
  static readonly LISTENER_TIMEOUT_MS = 30_000;

  private readonly settings: LoadedSettings;
  private readonly listeners = new Set<SettingsChangeListener>();
  /** Events of a watcher that is no longer in here come too late. */
  private readonly watchers = new Map<WatchedScope, FSWatcher>();
  private readonly pendingScopeChanges = new Set<WatchedScope>();
  private refreshTimer: NodeJS.Timeout | undefined;
  private processing = false;
  /** One object for each time between start and stop. */
  private run: object | undefined;

  constructor(settings: LoadedSettings) {
    this.settings = settings;
  }

  /** Gives back a function that removes the listener. */
  addChangeListener(listener: SettingsChangeListener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Settles when changes are noticed from now on. */
  async startWatching(): Promise<void> {
    if (this.run) return;
    const run = {};
    this.run = run;
    const chokidar = await import('chokidar');
    if (this.run !== run) return;

    const scopes: WatchedScope[] = this.settings.workspaceSettingsActive
      ? ['User', 'Workspace']
      : ['User'];
    await Promise.all(
      scopes
        .filter(scope => this.pathOf(scope) !== '')
        .map(scope => this.watchScope(chokidar, scope)),
    );
  }

  /** The listeners stay. */
  stopWatching(): void {
    this.run = undefined;
    for (const watcher of this.watchers.values()) void closeWatcher(watcher);
    this.watchers.clear();
    clearTimeout(this.refreshTimer);
    this.pendingScopeChanges.clear();
  }

  private pathOf(scope: WatchedScope): string {
    return this.settings.forScope(scope).path;
  }

  private async watchScope(chokidar: Chokidar, scope: WatchedScope): Promise<void> {
    const file = this.pathOf(scope);
    const places = findPlaces(file);
    const havePlacesMoved = () => !isDeepStrictEqual(findPlaces(file), places);
    const isPlace = (path: string, candidates: readonly string[]) =>
      // The library names paths with slashes on every system.
      candidates.some(candidate => resolve(candidate) === resolve(path));

    let watcher: FSWatcher;
    try {
      watcher = chokidar.watch(places.folders, {
        ignoreInitial: true,
        depth: 0,
        followSymlinks: false,
        // Must not keep the process alive.
        persistent: false,
        ignored: (path, stats) =>
          !isPlace(path, [...places.folders, ...places.awaited]) || isDevice(stats),
      });
    } catch (error) {
      logger.warn(`Failed to start settings watcher for ${scope} (${dirname(file)}):`, error);
      return;
    }
    this.watchers.set(scope, watcher);
    const ready = new Promise<void>(resolve => watcher.once('ready', () => resolve()));

    watcher.on('error', error => {
      logger.warn(`Settings watcher error for ${dirname(file)}:`, error);
    });
    watcher.on('all', (_event, path) => {
      if (this.watchers.get(scope) !== watcher) return;
      const haveMoved = havePlacesMoved();
      if (haveMoved) void this.replaceWatcher(chokidar, scope, watcher);
      if (haveMoved || isPlace(path, places.awaited)) this.scheduleRefresh(scope);
    });
    await ready;
    // Something may have moved before the watcher was ready.
    if (this.watchers.get(scope) === watcher && havePlacesMoved()) {
      await this.replaceWatcher(chokidar, scope, watcher);
      this.scheduleRefresh(scope);
    }
  }

  private async replaceWatcher(
    chokidar: Chokidar,
    scope: WatchedScope,
    watcher: FSWatcher,
  ): Promise<void> {
    this.watchers.delete(scope);
    const run = this.run;
    await closeWatcher(watcher);
    if (run !== undefined && this.run === run) await this.watchScope(chokidar, scope);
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
    this.settings.reloadScopeFromDisk(scope);

    const changedKeys = collectChangedKeys(before, file.settings);
    if (changedKeys.every(isRestartRequiredKey)) return undefined;
    const isThere = file.rawJson !== undefined;
    const changeType = wasThere === isThere ? 'modified' : isThere ? 'created' : 'deleted';
    return { scope, path: file.path, changeType, changedKeys, previous: before };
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
    const [old, current] = [before[key], after[key]];
    if (JSON.stringify(old) === JSON.stringify(current)) return [];
    const [oldSection, currentSection] = [old ?? {}, current ?? {}];
    const changedInside =
      isPlainObject(oldSection) && isPlainObject(currentSection)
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

interface WatchedPlaces {
  folders: string[];
  /** The only entries of the folders that matter. */
  awaited: string[];
}

/**
 * The settings folder, or its parent until the folder appears. The file may be a link, for example
 * into a repository of dotfiles: then changes happen where it leads.
 */
function findPlaces(file: string): WatchedPlaces {
  const folder = dirname(file);
  if (!existsSync(folder)) {
    const parent = realPathOf(dirname(folder));
    return { folders: [parent], awaited: [join(parent, basename(folder))] };
  }
  const entry = join(realPathOf(folder), basename(file));
  const target = realPathOf(entry);
  return {
    folders: [...new Set([dirname(entry), dirname(target)])],
    awaited: [...new Set([entry, target])],
  };
}

function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

function isDevice(stats: Stats | undefined): boolean {
  return stats !== undefined && !stats.isFile() && !stats.isDirectory() && !stats.isSymbolicLink();
}

async function closeWatcher(watcher: FSWatcher): Promise<void> {
  try {
    await watcher.close();
  } catch (error) {
    logger.warn('Settings watcher close error:', error);
  }
}
