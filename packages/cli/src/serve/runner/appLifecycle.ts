import type { Server } from 'node:http';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { ConversationRuntimeOwnershipError } from '../conversations/conversationRuntimeErrors.ts';

/** What the listener is bound with. */
export interface LifecycleBinding {
  /** Ends what requests are served with, while the listener closes. */
  drainHost?: (() => Promise<unknown>) | undefined;
  /** Nothing is booted on demand before it has completed. */
  startupReady?: Promise<unknown> | undefined;
}

/**
 * Ties the application to its listener: says when the runtime for conversations may be booted on demand,
 * lets only one boot run at a time, and shuts all of it down once.
 */
export class ServeAppLifecycleController {
  private server: Server | undefined;
  private hostDrain: LifecycleBinding['drainHost'];
  private startupReady = false;
  private listenerReady = false;
  private listenerClosed = false;
  private sealed = false;
  private bootStarted = false;
  private bootPending: Promise<unknown> | undefined;
  private shutdown: Promise<void> | undefined;
  private readonly admission = createDeferred<void>();

  constructor() {
    // Often nobody waits for it.
    this.admission.promise.catch(() => {});
  }

  /** From now on nothing new begins. */
  get isSealed(): boolean {
    return this.sealed;
  }

  bindServer(server: Server, { drainHost, startupReady }: LifecycleBinding = {}): void {
    if (this.server || server.listening || this.bootStarted || this.sealed) {
      throw new Error('Serve app lifecycle must bind one server before its first listen.');
    }
    this.server = server;
    this.hostDrain = drainHost;
    this.startupReady = startupReady === undefined;
    server.once('listening', () => {
      this.listenerReady = true;
      if (!this.sealed) return this.openAdmission();
      server.close();
      server.closeAllConnections();
    });
    server.once('close', () => {
      this.listenerClosed = true;
      this.seal();
      this.close().catch(() => {});
    });
    // A stream that ends with the daemon leaves its connection open, and the listener would wait for it.
    server.on('request', (_request, response) =>
      response.once('finish', () => {
        if (this.sealed) server.closeIdleConnections();
      }),
    );
    server.on('error', error => {
      // Whoever gave a promise for the start also answers a port that is in use.
      if (this.listenerReady || startupReady) return;
      this.seal(error);
      this.close().catch(() => {});
    });
    startupReady?.then(
      () => {
        this.startupReady = true;
        this.openAdmission();
      },
      error => this.seal(error instanceof Error ? error : new Error(String(error))),
    );
  }

  /** Completes when a boot may begin. */
  async awaitBootAdmission(): Promise<void> {
    if (!this.server || this.sealed) throw new ConversationRuntimeOwnershipError();
    try {
      await this.admission.promise;
    } catch (error) {
      throw new ConversationRuntimeOwnershipError(error);
    }
    if (this.sealed) throw new ConversationRuntimeOwnershipError();
  }

  /** A boot that is under way is joined. */
  beginBoot<Result>(starter?: () => Promise<Result>): Promise<Result> | undefined {
    if (!starter) return undefined;
    if (this.sealed) return Promise.reject(new ConversationRuntimeOwnershipError());
    if (this.bootPending) return this.bootPending as Promise<Result>;
    this.bootStarted = true;
    const boot = Promise.resolve().then(starter);
    this.bootPending = boot;
    const forget = () => {
      if (this.bootPending === boot) this.bootPending = undefined;
    };
    boot.then(forget, forget);
    return boot;
  }

  /** Runs once; later calls get its outcome. */
  close({ timeoutMs = CLOSE_TIMEOUT_MS }: { timeoutMs?: number } = {}): Promise<void> {
    this.shutdown ??= this.shutDown(timeoutMs);
    return this.shutdown;
  }

  seal(cause?: Error): void {
    if (this.sealed) return;
    this.sealed = true;
    this.admission.reject(cause);
  }

  private openAdmission(): void {
    if (this.listenerReady && this.startupReady && !this.sealed) this.admission.resolve();
  }

  private async shutDown(timeoutMs: number): Promise<void> {
    this.seal();
    const results = await Promise.allSettled([
      this.hostDrain?.(),
      this.bootPending?.catch(() => {}),
      this.closeListener(timeoutMs),
    ]);
    const failures = results.flatMap(result =>
      result.status === 'rejected' ? [result.reason] : [],
    );
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1)
      throw new AggregateError(failures, 'Serve app shutdown is incomplete.');
  }

  private closeListener(timeoutMs: number): Promise<void> {
    const { server } = this;
    if (!server || this.listenerClosed) return Promise.resolve();
    if (!this.listenerReady && !server.listening) return Promise.resolve();
    return new Promise((resolve, reject) => {
      let timer = setTimeout(
        () => {
          server.closeAllConnections();
          timer = setTimeout(
            () => reject(new Error('The serve listener did not confirm shutdown.')),
            SECONDARY_CLOSE_TIMEOUT_MS,
          ).unref();
        },
        Math.max(0, timeoutMs),
      ).unref();
      server.once('close', () => {
        clearTimeout(timer);
        this.listenerClosed = true;
        resolve();
      });
      if (server.listening) server.close();
      // Those on which no request is under way; browsers hold them for minutes.
      server.closeIdleConnections();
    });
  }
}

const CLOSE_TIMEOUT_MS = 10_000;
const SECONDARY_CLOSE_TIMEOUT_MS = 2_000;
