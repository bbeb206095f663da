import { keepForWindow } from '../config/sessionState.ts';

/** What has become of the extensions on the disk since the session loaded them. */
export type ExtensionChange =
  /** The loaded extensions are out of date: only a reload brings all that is new. */
  | { kind: 'stale'; reason: string }
  /** Commands, skills or agents have changed, which can be read again at any time. */
  | { kind: 'content' }
  /** The session uses the extensions as they are now. */
  | { kind: 'reloaded' };

/** Shared by whoever notices changes, whoever shows them and the command that reloads. */
export class ExtensionRefreshState {
  private staleReason: string | undefined;
  private isReloading = false;
  /** A change that came while the extensions were being read: they may be half of it. */
  private reasonDuringReload: string | undefined;
  private readonly suppressions = new Set<object>();
  private readonly listeners = new Set<(change: ExtensionChange) => void>();

  /** False when it was known already, or is this process's own doing. */
  markExtensionsChanged(reason: string): boolean {
    if (this.isSuppressed()) return false;
    if (this.isReloading) {
      this.reasonDuringReload ??= reason;
      return false;
    }
    if (this.staleReason !== undefined) {
      this.tell({ kind: 'content' });
      return false;
    }
    this.staleReason = reason;
    this.tell({ kind: 'stale', reason });
    return true;
  }

  markContentChanged(): void {
    if (!this.isSuppressed()) this.tell({ kind: 'content' });
  }

  needsExtensionRefresh(): boolean {
    return this.staleReason !== undefined;
  }

  /** Gives a function that takes the listener away. */
  onChange(listener: (change: ExtensionChange) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  // Reloading

  notifyExtensionsReloadStarted(): void {
    this.isReloading = true;
  }

  /** The extensions are loaded as they were when the reload began. */
  clearExtensionsChanged(): void {
    this.staleReason = undefined;
    this.tell({ kind: 'reloaded' });
    this.endReload();
  }

  /** What had changed still has to be loaded. */
  markExtensionsReloadFailed(): void {
    this.endReload();
  }

  isReloadInProgress(): boolean {
    return this.isReloading;
  }

  private endReload(): void {
    this.isReloading = false;
    const reason = this.reasonDuringReload;
    this.reasonDuringReload = undefined;
    if (reason !== undefined) this.markExtensionsChanged(reason);
  }

  // This process's own changes

  isSuppressed(): boolean {
    return this.suppressions.size > 0;
  }

  /** Gives a function that ends this one suppression; `onEnd` runs when it does. */
  beginSuppression(onEnd?: () => void): () => void {
    const suppression = {};
    this.suppressions.add(suppression);
    return () => {
      if (this.suppressions.delete(suppression)) onEnd?.();
    };
  }

  private tell(change: ExtensionChange): void {
    for (const listener of [...this.listeners]) listener(change);
  }
}

export const getExtensionRefreshState = keepForWindow(() => new ExtensionRefreshState());
