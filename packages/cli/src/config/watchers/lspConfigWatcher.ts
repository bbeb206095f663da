import { join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { canonicalJsonStringify } from '@tarn-code/core/utils/json/safeJson';
import { type EntryWatcher, watchEntries } from './entryWatcher.ts';

export interface LspConfigChangeEvent {
  path: string;
  /** `invalid`: the file can't be used, so the servers stay as they are. */
  changeType: 'created' | 'deleted' | 'modified' | 'invalid';
  /** For the user, when the file is invalid. */
  error?: string;
}

/** A promise that succeeds says that the new state is in force. */
export type LspConfigChangeListener = (event: LspConfigChangeEvent) => void | Promise<void>;

interface Snapshot {
  exists: boolean;
  /** The same text for the same content. Absent when the file can't be understood. */
  canonical?: string;
  error?: string;
}

const CONFIG_FILE = '.lsp.json';
const logger = createDebugLogger('LSP_WATCHER');

/** Tells when the meaning of a project's configuration of language servers has changed. */
export class LspConfigWatcher {
  /** The quiet time that ends a burst of events. */
  static readonly DEBOUNCE_MS = 300;
  static readonly LISTENER_TIMEOUT_MS = 30_000;

  private readonly workspaceRoot: string;
  private readonly configPath: string;
  private watcher: EntryWatcher | undefined;
  private listener: LspConfigChangeListener | undefined;
  private started = false;
  private refreshTimer: NodeJS.Timeout | undefined;
  private pending = false;
  private processing = false;
  private activeDrain: Promise<void> | undefined;
  /** The last state that the listener has taken over. */
  private lastSnapshot: Snapshot;

  constructor(workspaceRoot: string) {
    this.workspaceRoot = workspaceRoot;
    this.configPath = join(workspaceRoot, CONFIG_FILE);
    this.lastSnapshot = this.readSnapshot();
  }

  /** Settles when changes are noticed from now on. */
  async startWatching(listener: LspConfigChangeListener): Promise<void> {
    if (this.started) return;
    this.started = true;
    this.listener = listener;
    logger.info(`Starting LSP config watcher for ${this.configPath}`);
    try {
      this.watcher = watchEntries([this.configPath], {
        onChange: () => this.scheduleRefresh(),
        onError: error => {
          logger.warn(`LSP config watcher error for ${this.workspaceRoot}:`, error);
        },
      });
    } catch (error) {
      this.started = false;
      this.listener = undefined;
      logger.warn(`Failed to start LSP config watcher for ${this.workspaceRoot}:`, error);
    }
  }

  /** Waits for a change that is just being taken over. */
  async stopWatching(): Promise<void> {
    if (!this.started) return;
    this.started = false;
    logger.info(`Stopping LSP config watcher for ${this.configPath}`);
    clearTimeout(this.refreshTimer);
    this.pending = false;
    await this.activeDrain;
    this.listener = undefined;
    this.watcher?.close();
    this.watcher = undefined;
  }

  private scheduleRefresh(): void {
    if (!this.started) return;
    this.pending = true;
    clearTimeout(this.refreshTimer);
    this.refreshTimer = setTimeout(() => {
      // A run that is under way sees the change by itself.
      if (this.processing) return;
      this.activeDrain = this.drainPendingChange()
        .catch(error => logger.warn('LSP config watcher refresh error:', error))
        .finally(() => {
          this.activeDrain = undefined;
        });
    }, LspConfigWatcher.DEBOUNCE_MS);
    this.refreshTimer.unref();
  }

  private async drainPendingChange(): Promise<void> {
    this.processing = true;
    try {
      while (this.pending) {
        this.pending = false;
        await this.handleChange();
      }
    } finally {
      this.processing = false;
    }
  }

  private async handleChange(): Promise<void> {
    const before = this.lastSnapshot;
    const now = this.readSnapshot();
    const path = this.configPath;
    if (now.exists && now.canonical === undefined) {
      logger.warn('Invalid .lsp.json; keeping existing LSP runtime state.');
      const { error = INVALID_JSON } = now;
      if (await this.notify({ path, changeType: 'invalid', error })) this.lastSnapshot = now;
      return;
    }
    if (before.exists === now.exists && before.canonical === now.canonical) {
      this.lastSnapshot = now;
      return;
    }
    const changeType =
      before.exists === now.exists ? 'modified' : now.exists ? 'created' : 'deleted';
    logger.info(`LSP config changed: ${changeType} ${path}`);
    // Not taken over, it is told again with the next change.
    if (await this.notify({ path, changeType })) this.lastSnapshot = now;
  }

  private async notify(event: LspConfigChangeEvent): Promise<boolean> {
    const { listener } = this;
    if (!listener) return true;
    const limit = LspConfigWatcher.LISTENER_TIMEOUT_MS;
    let timer: NodeJS.Timeout | undefined;
    const timeout = new Promise<never>((_resolve, reject) => {
      const fail = () => reject(new Error(`LSP config change listener timeout after ${limit}ms`));
      timer = setTimeout(fail, limit);
      timer.unref();
    });
    try {
      await Promise.race([Promise.resolve(event).then(listener), timeout]);
      return true;
    } catch (error) {
      logger.warn('LSP config change listener error:', error);
      return false;
    } finally {
      clearTimeout(timer);
    }
  }

  private readSnapshot(): Snapshot {
    let text: string;
    try {
      text = readRegularText(this.configPath);
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return { exists: false };
      logger.warn('Failed to read .lsp.json:', error);
      return { exists: true, error: `Failed to read .lsp.json; ${STATE_UNCHANGED}` };
    }
    try {
      return { exists: true, canonical: canonicalJsonStringify(JSON.parse(text)) };
    } catch (error) {
      logger.warn('Failed to parse .lsp.json:', error);
      return { exists: true, error: INVALID_JSON };
    }
  }
}

const STATE_UNCHANGED = 'existing LSP runtime state is unchanged.';
const INVALID_JSON = `Invalid JSON in .lsp.json; ${STATE_UNCHANGED}`;
