/*
 * Watches the installed extensions, the source folders of linked ones and the store's state file,
 * and turns changes there into marks on a refresh state. Events are sorted by `getRefreshAction`,
 * and a timer makes one mark out of a burst; changes of the store skip the timer and are compared
 * by generation number, which is also polled. While the extensions folder is missing, a second,
 * shallow watcher waits for it. Each restart raises `watchGeneration`, by which callbacks and
 * awaited steps of earlier watchers find out that they are outdated.
 */
import { existsSync, readFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import type { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import { ExtensionRefreshState } from '@tarn-code/core/extensions/extensionRefreshState';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import type { FSWatcher } from 'chokidar';

/** `content` can be read again at any time, `stale` needs a reload. */
export type RefreshAction = 'stale' | 'content' | false;

export interface ExtensionSession {
  getActiveExtensions(): readonly ExtensionRecord[];
  getExtensionManager(): Pick<ExtensionManager, 'addMutationListener'> | undefined;
}

const logger = createDebugLogger('EXTENSION_WATCHER');

/** Notices what others, or the user himself, change in the extensions of a running session. */
export class ExtensionFileWatcher {
  /** The quiet time that ends a burst of events. */
  static readonly DEBOUNCE_MS = 300;
  static readonly GENERATION_INTERVAL_MS = 10_000;

  private readonly config: ExtensionSession;
  private readonly extensionsDir: string;
  private readonly refreshState: ExtensionRefreshState;
  private readonly storeStatePath: string;
  /**
   * The last generation that was taken note of, or undefined until one could be read.
   */
  private observedStoreGeneration: number | undefined;
  private watcher: FSWatcher | undefined;
  /** Waits for an extensions folder that isn't there. */
  private bootstrapWatcher: FSWatcher | undefined;
  private watching = false;
  /** Events of an earlier one come too late. */
  private watchGeneration = 0;
  private generationPoller: NodeJS.Timeout | undefined;
  private disposers: Array<() => void> = [];
  /**
   * By the id of each running mutation, the function that ends its suppression.
   */
  private readonly mutationSuppressions = new Map<string, () => void>();
  private refreshTimer: NodeJS.Timeout | undefined;
  private pendingAction: RefreshAction = false;

  constructor(
    config: ExtensionSession,
    extensionsDir: string = Storage.getUserExtensionsDir(),
    refreshState: ExtensionRefreshState = new ExtensionRefreshState(),
    storeStatePath: string = join(dirname(extensionsDir), 'extension-store', 'state.json'),
  ) {
    this.config = config;
    this.extensionsDir = extensionsDir;
    this.refreshState = refreshState;
    this.storeStatePath = storeStatePath;
    // Read here and not at the start, so that a change between the two is found by the first poll.
    this.observedStoreGeneration = this.readStoreGeneration();
  }

  /** Settles when changes are noticed from now on. */
  async startWatching(): Promise<void> {
    if (this.watching) return;
    // Set before anything is awaited, so a second call can't subscribe twice. That call returns at
    // once, without waiting until the watchers are ready.
    this.watching = true;
    this.subscribeExtensionManagerMutations();
    this.disposers.push(
      // Other extensions may have come with it, with folders of their own.
      this.refreshState.onChange(({ kind }) => {
        if (kind === 'reloaded') void this.restartWatching();
      }),
    );
    this.generationPoller = setInterval(() => {
      const generation = this.readStoreGeneration();
      // A file that can't be read at this moment is no change; the next poll looks again.
      if (generation !== undefined) this.markStoreGenerationChanged(generation);
    }, ExtensionFileWatcher.GENERATION_INTERVAL_MS);
    this.generationPoller.unref();
    await this.restartWatching();
  }

  stopWatching(): void {
    // Must come first: ending the suppressions below may ask for a restart, which is refused only
    // once this is false.
    this.watching = false;
    this.dropWatchers();
    clearInterval(this.generationPoller);
    for (const dispose of this.disposers.splice(0)) dispose();
    const open = [...this.mutationSuppressions.values()];
    this.mutationSuppressions.clear();
    for (const endSuppression of open) endSuppression();
  }

  getWatchRoots(): string[] {
    const linked = this.getLinkedFolders().filter(folder => existsSync(folder));
    const extensions = existsSync(this.extensionsDir) ? [this.extensionsDir] : [];
    // The state file is listed even when it doesn't exist, while missing folders are left out
    // until a later restart.
    return [...new Set([...extensions, this.storeStatePath, ...linked])];
  }

  /** Files outside of the usual places count too, if a manifest names them. */
  getStaleFiles(): Set<string> {
    const files = this.config.getActiveExtensions().flatMap(extension => {
      const { path, contextFiles, config } = extension;
      const named = [config.contextFileName ?? DEFAULT_CONTEXT_FILE].flat();
      const references = [config.hooks, config.lspServers].flatMap(getFileReferences);
      // With the extension in `/e/tools`, `./checks/hooks.json` becomes
      // `/e/tools/checks/hooks.json`, the absolute form in which events arrive.
      return [...contextFiles, ...named, ...references].map(file => resolve(path, file));
    });
    return new Set(files);
  }

  /**
   * The order matters: files named by a manifest are looked up before the folder rules, which
   * would answer `TARN.md` with false.
   */
  getRefreshAction(event: string, path: string): RefreshAction {
    if (path === this.storeStatePath) {
      const generation = this.readStoreGeneration();
      if (generation !== undefined) this.markStoreGenerationChanged(generation, true);
      else this.refreshState.markExtensionsChanged(STORE_CHANGED);
      // The mark has been made already, or was not needed, so nothing is left for the timer.
      return false;
    }
    if (this.getStaleFiles().has(path)) return 'stale';
    if (path === this.extensionsDir) {
      if (event !== 'unlinkDir') return false;
      // The folder is gone, and the shallow watcher has to notice its return.
      void this.watchForExtensionsFolder();
      return 'stale';
    }
    if (isSubpath(this.extensionsDir, path)) return this.judgeInstalledFile(event, path);
    const source = this.getLinkedFolders().find(folder => isSubpath(folder, path));
    if (source === undefined) return false;
    return source === path ? 'stale' : getRuntimePathRefreshAction(getSegments(source, path));
  }

  isIgnored(path: string): boolean {
    // Both kinds of separators are accepted, so `C:\x\.git\HEAD` is split like a POSIX path.
    const segments = path.replaceAll('\\', '/').split('/');
    if (segments.some(segment => segment === 'node_modules' || segment === '.git')) return true;
    const name = segments.at(-1) ?? '';
    return name === '.DS_Store' || /(?:~|\.swp|\.tmp)$/.test(name);
  }

  /** While this process itself changes extensions, what it writes is no news. */
  subscribeExtensionManagerMutations(): void {
    const manager = this.config.getExtensionManager();
    if (!manager) return;
    const unsubscribe = manager.addMutationListener(({ phase, id }) => {
      if (phase === 'start') {
        // The callback takes over the store's new number and restarts the watchers, so our own
        // writes are not reported afterwards.
        const end = this.refreshState.beginSuppression(() => void this.restartAfterMutation());
        this.mutationSuppressions.set(id, end);
        return;
      }
      const endSuppression = this.mutationSuppressions.get(id);
      this.mutationSuppressions.delete(id);
      endSuppression?.();
    });
    this.disposers.push(unsubscribe);
  }

  /** `force`: the extension's file was written, even if the number is the same. */
  markStoreGenerationChanged(generation: number, force = false): void {
    // The first number known is only a starting point, with nothing to compare it to.
    if (this.observedStoreGeneration === undefined) {
      this.observedStoreGeneration = generation;
      return;
    }
    if (!force && generation === this.observedStoreGeneration) return;
    // The number stays unrecorded here; `restartAfterMutation` reads it again later.
    if (this.refreshState.isSuppressed()) return;
    const isMarked = this.refreshState.markExtensionsChanged(STORE_CHANGED);
    // Recorded only when the change was marked or a refresh is due anyway. Otherwise the old
    // number stays, and the next poll tries again.
    if (isMarked || this.refreshState.needsExtensionRefresh()) {
      this.observedStoreGeneration = generation;
    }
  }

  private judgeInstalledFile(event: string, path: string): RefreshAction {
    // `tools/commands/a.md` gives the folder `tools` and the rest `commands`, `a.md`.
    const [folder = '', ...inside] = getSegments(this.extensionsDir, path);
    if (inside.length === 0) {
      // A folder at the top level is an extension that comes or goes. A plain file there counts
      // only if it is listed.
      const isFolder = event === 'addDir' || event === 'unlinkDir';
      return TOP_LEVEL_FILES.has(folder) || isFolder ? 'stale' : false;
    }
    const hasManifest = existsSync(join(this.extensionsDir, folder, MANIFEST));
    return hasManifest ? getRuntimePathRefreshAction(inside) : 'stale';
  }

  private async restartAfterMutation(): Promise<void> {
    if (!this.watching) return;
    this.observedStoreGeneration = this.readStoreGeneration() ?? this.observedStoreGeneration;
    await this.restartWatching();
  }

  private async restartWatching(): Promise<void> {
    if (!this.watching) return;
    this.dropWatchers();
    // Taken after `dropWatchers`, which raises it. Taken before, it would make this restart look
    // outdated to itself.
    const generation = this.watchGeneration;
    const { watch } = await import('chokidar');
    // During the import another restart or a stop may have happened; a watcher made now would
    // replace or outlive the right one.
    if (generation !== this.watchGeneration) return;
    const watcher = watch(this.getWatchRoots(), {
      ignoreInitial: true,
      // Must not keep the process alive.
      persistent: false,
      ignored: path => this.isIgnored(path),
    });
    this.watcher = watcher;
    watcher.on('all', (event, path) => {
      if (generation === this.watchGeneration) this.noteChange(event, resolve(path));
    });
    watcher.on('error', error => logger.warn('Extension file watcher error:', error));
    // Listens before the next await, or the event could pass unheard and this method would never
    // settle.
    const ready = new Promise<void>(done => watcher.once('ready', () => done()));
    if (!existsSync(this.extensionsDir)) await this.watchForExtensionsFolder();
    await ready;
  }

  /** One mark for a whole burst. */
  private noteChange(event: string, path: string): void {
    const action = this.getRefreshAction(event, path);
    if (!action) return;
    // `stale` outranks `content`: once a burst holds one stale change, later ones can't weaken it.
    if (this.pendingAction !== 'stale') this.pendingAction = action;
    // Each change that counts starts the wait anew: changes at 0, 200 and 400 ms lead to one mark
    // at about 700 ms.
    clearTimeout(this.refreshTimer);
    this.refreshTimer = setTimeout(() => {
      const pending = this.pendingAction;
      this.pendingAction = false;
      if (pending === 'stale') this.refreshState.markExtensionsChanged('extension files changed');
      else if (pending === 'content') this.refreshState.markContentChanged();
    }, ExtensionFileWatcher.DEBOUNCE_MS);
    this.refreshTimer.unref();
  }

  private async watchForExtensionsFolder(): Promise<void> {
    const generation = this.watchGeneration;
    const parent = dirname(this.extensionsDir);
    const name = basename(this.extensionsDir);
    const { watch } = await import('chokidar');
    if (generation !== this.watchGeneration) return;
    // Both a restart and the removal of the folder can lead here within one generation, so an
    // earlier watcher may still be open.
    closeWatcher(this.bootstrapWatcher, 'Extension bootstrap');
    const watcher = watch(parent, {
      ignoreInitial: true,
      depth: 0,
      followSymlinks: false,
      persistent: false,
      // The parent itself must pass, or nothing would be watched; of its entries only the
      // extensions folder does.
      ignored: path => resolve(path) !== parent && basename(path) !== name,
    });
    this.bootstrapWatcher = watcher;
    watcher.on('all', (_event, path) => {
      const isCurrent = generation === this.watchGeneration && basename(path) === name;
      // A removal carries the same name, so the folder has to be there as well.
      if (!isCurrent || !existsSync(this.extensionsDir)) return;
      // Put off until this listener has returned, because the restart closes the watcher that is
      // calling it.
      queueMicrotask(() => void this.takeUpExtensionsFolder());
    });
    watcher.on('error', error => logger.warn('Extension bootstrap watcher error:', error));
    await new Promise<void>(done => watcher.once('ready', () => done()));
  }

  /** An install that the user refused also makes the folder, and leaves it empty. */
  private async takeUpExtensionsFolder(): Promise<void> {
    // Watching begins before the look inside, so that files added after that look are still
    // noticed.
    await this.restartWatching();
    const isEmpty = await readdir(this.extensionsDir).then(
      names => names.length === 0,
      () => true,
    );
    if (!isEmpty) this.refreshState.markExtensionsChanged('extension directory created');
  }

  private dropWatchers(): void {
    // Outdates the callbacks of the old watchers and also any start that is still waiting for its
    // import.
    this.watchGeneration++;
    clearTimeout(this.refreshTimer);
    this.pendingAction = false;
    closeWatcher(this.watcher, 'Extension file');
    closeWatcher(this.bootstrapWatcher, 'Extension bootstrap');
    this.watcher = undefined;
    this.bootstrapWatcher = undefined;
  }

  private readStoreGeneration(): number | undefined {
    try {
      const state: unknown = JSON.parse(readFileSync(this.storeStatePath, 'utf8'));
      const generation = isRecord(state) ? state['generation'] : undefined;
      // A missing file, broken JSON and a generation that is no number all end as undefined.
      return typeof generation === 'number' ? generation : undefined;
    } catch {
      return undefined;
    }
  }

  private getLinkedFolders(): string[] {
    return this.config.getActiveExtensions().flatMap(getLinkedFolder);
  }
}

const MANIFEST = 'tarn-extension.json';
const DEFAULT_CONTEXT_FILE = 'TARN.md';
const STORE_CHANGED = 'extension store generation changed';

/** Beside the folders of the extensions. */
const TOP_LEVEL_FILES: ReadonlySet<string> = new Set([
  'extension-enablement.json',
  'extension-preferences.json',
  'marketplaces.json',
]);

const RUNTIME_PATHS: ReadonlyMap<string, RefreshAction> = new Map([
  ['commands', 'content'],
  ['skills', 'content'],
  ['agents', 'content'],
  [MANIFEST, 'stale'],
  ['hooks', 'stale'],
  ['.mcp.json', 'stale'],
  ['.lsp.json', 'stale'],
]);

/** For a path inside of an extension. */
function getRuntimePathRefreshAction([first = '']: readonly string[]): RefreshAction {
  // Only the first segment decides: `skills/a/SKILL.md` is content because of `skills`, and
  // `docs/a.md` is nothing.
  return RUNTIME_PATHS.get(first) ?? false;
}

function getSegments(folder: string, path: string): string[] {
  return relative(folder, path).split(sep);
}

/** A manifest holds declarations, or names the files that do. */
function getFileReferences(value: unknown): string[] {
  // Takes a single value or a list. Inline declarations are dropped, since they stand in the
  // manifest, which is stale by itself.
  return [value].flat().filter(each => typeof each === 'string');
}

function getLinkedFolder({ installMetadata }: ExtensionRecord): string[] {
  const { type, source } = installMetadata ?? {};
  return type === 'link' && source ? [resolve(source)] : [];
}

function closeWatcher(watcher: FSWatcher | undefined, name: string): void {
  // Nobody waits for the closing, so a failure is logged here instead of becoming an unhandled
  // rejection.
  watcher?.close().catch(error => logger.warn(`${name} watcher close error:`, error));
}
