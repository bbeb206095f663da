import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { CDP_FRAME_TYPES, type CdpFrame } from './cdpTunnelRegistry.ts';

/** As the DevTools protocol tells failures. */
export interface CdpError {
  code: number;
  message: string;
}

export interface TabInfo {
  url?: string;
  title?: string;
}

interface PendingRequest {
  resolve: (result: unknown) => void;
  reject: (error: CdpError) => void;
  endTimers: () => void;
}

export interface ReverseLinkOptions {
  send: (frame: object) => void;
  onEvent: (method: string, params: unknown) => void;
  onDetach?: (reason: string) => void;
  log?: (line: string) => void;
  commandTimeoutMs?: number;
}

/** Carries commands to the tab that the user has shared, and brings back what comes of them. */
export class CdpReverseLink {
  private readonly options: ReverseLinkOptions;
  private readonly pending = new Map<number, PendingRequest>();
  private pendingAttach: (PendingRequest & { id: number }) | undefined;
  private attachPromise: Promise<TabInfo> | undefined;
  private nextAttachId = 1;
  private isDisposed = false;

  constructor(options: ReverseLinkOptions) {
    this.options = options;
  }

  /** Once for each time that the tab was let go of. */
  attach(): Promise<TabInfo> {
    this.attachPromise ??= new Promise<TabInfo>((resolve, reject) => {
      if (this.isDisposed) {
        reject(toCdpError('CDP reverse link closed'));
        return;
      }
      const id = this.nextAttachId++;
      const endTimers = this.startTimers(id, 'cdp_attach', error => {
        this.pendingAttach = undefined;
        reject(error);
      });
      this.pendingAttach = { id, resolve: tab => resolve(tab as TabInfo), reject, endTimers };
      this.options.send({ type: 'cdp_attach', id });
    }).catch(error => {
      this.attachPromise = undefined;
      throw error;
    });
    return this.attachPromise;
  }

  sendCommand(id: number, method: string, params: unknown): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.isDisposed) {
        reject(toCdpError('CDP reverse link closed'));
        return;
      }
      const endTimers = this.startTimers(id, method, error => {
        this.pending.delete(id);
        reject(error);
      });
      this.pending.set(id, { resolve, reject, endTimers });
      this.options.send({ type: 'cdp_command', id, method, params });
    });
  }

  handleInbound(frame: CdpFrame): boolean {
    switch (frame['type']) {
      case CDP_FRAME_TYPES.result:
        this.takeResult(frame);
        return true;
      case CDP_FRAME_TYPES.event:
        this.options.onEvent(readText(frame, 'method') ?? '', frame['params']);
        return true;
      case CDP_FRAME_TYPES.attached:
        this.takeAttached(frame);
        return true;
      case CDP_FRAME_TYPES.detach:
        this.takeDetach(readText(frame, 'reason') ?? 'tab detached');
        return true;
      default:
        return false;
    }
  }

  dispose(reason = 'CDP reverse link closed'): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    for (const { reject, endTimers } of this.pending.values()) {
      endTimers();
      reject(toCdpError(reason));
    }
    this.pending.clear();
    this.failAttach(reason);
  }

  private takeResult({ id, result, error }: CdpFrame): void {
    if (typeof id !== 'number') {
      this.options.log?.('/cdp dropped cdp_result with non-numeric id');
      return;
    }
    const command = this.pending.get(id);
    if (!command) return;
    this.pending.delete(id);
    command.endTimers();
    if (error === undefined) command.resolve(result);
    else command.reject(readCdpError(error, 'the command has failed'));
  }

  private takeAttached({ id, error, url, title }: CdpFrame): void {
    const attach = this.pendingAttach;
    if (!attach || attach.id !== id) {
      this.options.log?.(`/cdp dropped unexpected cdp_attached (id=${String(id)})`);
      return;
    }
    this.pendingAttach = undefined;
    attach.endTimers();
    if (error === undefined) {
      attach.resolve({
        ...(typeof url === 'string' && { url }),
        ...(typeof title === 'string' && { title }),
      });
    } else attach.reject(toCdpError(readText(error, 'message') ?? 'cdp_attach failed'));
  }

  private takeDetach(reason: string): void {
    this.attachPromise = undefined;
    this.failAttach(reason);
    this.options.onDetach?.(reason);
  }

  private failAttach(reason: string): void {
    const attach = this.pendingAttach;
    this.pendingAttach = undefined;
    this.attachPromise = undefined;
    attach?.endTimers();
    attach?.reject(toCdpError(reason));
  }

  /** An extension that was put to sleep never answers. */
  private startTimers(id: number, method: string, fail: (error: CdpError) => void): () => void {
    const { commandTimeoutMs: limitMs = COMMAND_TIMEOUT_MS, log } = this.options;
    const limit = setTimeout(
      () => fail(toCdpError(`${method} got no answer of the browser within ${limitMs} ms`)),
      limitMs,
    ).unref();
    if (!log || COMMAND_PROGRESS_LOG_MS >= limitMs) return () => clearTimeout(limit);
    const line = `/cdp still waiting for command id=${id} method=${method} after ${COMMAND_PROGRESS_LOG_MS}ms`;
    const progress = setTimeout(() => log(line), COMMAND_PROGRESS_LOG_MS).unref();
    return () => {
      clearTimeout(limit);
      clearTimeout(progress);
    };
  }
}

export function toCdpError(message: string): CdpError {
  return { code: -32000, message };
}

export function readCdpError(error: unknown, fallback: string): CdpError {
  const { code } = isRecord(error) ? error : {};
  const message = readText(error, 'message') ?? fallback;
  return { code: typeof code === 'number' ? code : -32000, message };
}

const COMMAND_TIMEOUT_MS = 30_000;
const COMMAND_PROGRESS_LOG_MS = 5_000;
