import { readMember } from '@tarn-code/core/utils/json/members';
import { type AnswerReader, type DaemonRecord, json } from '../answers/readAnswer.ts';
import { DaemonCapabilityMissingError } from '../daemonClientErrors.ts';
import type { RouteCaller } from '../routes/route.ts';
import { boundRequest } from './boundedRequest.ts';
import { normalizePendingPromptLimit, PromptSlots } from './promptSlots.ts';
import { type DaemonTransport, type HttpFunction, RestSseTransport } from './restSseTransport.ts';
import { openSocket, type SocketConstructor, type SocketRequest } from './sockets.ts';
import { DEFAULT_FETCH_TIMEOUT_MS, MAX_TIMER_DELAY_MS } from './timeouts.ts';

export interface DaemonClientOptions {
  /** As `tarn serve` prints it: "http://127.0.0.1:7420". */
  baseUrl: string;
  /** In Node.js, `TARN_SERVER_TOKEN` stands in for it. */
  token?: string | undefined;
  fetch?: HttpFunction | undefined;
  /** Carries requests and events in another way than by plain HTTP. */
  transport?: DaemonTransport | undefined;
  /** Where there is none of its own, as in Node.js 20. */
  WebSocket?: SocketConstructor | undefined;
  /** For a request, not for a stream or a turn. 0 means that there is none. */
  fetchTimeoutMs?: number | undefined;
  /** How many prompts of this client may wait in one session. Null means that there is no limit. */
  maxPendingPromptsPerSession?: number | null | undefined;
}

/** What a daemon is and can do. */
export interface DaemonCapabilities {
  features: readonly string[];
  workspaceCwd?: string;
  limits?: { sessionRestoreTimeoutMs?: number; maxPendingPromptsPerSession?: number };
  policy?: { permission?: string };
  transports?: readonly string[];
  [field: string]: unknown;
}

/** "rest" keeps a request on plain HTTP, whatever the transport is. */
export type RequestMode = 'rest' | undefined;

export interface RequestLimits {
  /** For errors: "POST /session/:id/prompt". */
  label: string;
  timeoutMs?: number | undefined;
  mode?: RequestMode;
}

export interface JsonRequestOptions {
  method?: string;
  body?: unknown;
  clientId?: string | undefined;
  signal?: AbortSignal | undefined;
  timeoutMs?: number | undefined;
  mode?: RequestMode;
}

/** What all requests to one daemon share. */
export class DaemonRequests implements RouteCaller {
  readonly baseUrl: string;
  readonly hasExplicitFetchTimeout: boolean;
  readonly fetchTimeoutMs: number;
  readonly maxPendingPromptsPerSession: number;
  readonly transport: DaemonTransport;
  /** What the daemon has said about restoring sessions. */
  cachedSessionRestoreTimeoutMs: number | undefined;
  private readonly token: string | undefined;
  private readonly _fetch: HttpFunction;
  private readonly WebSocket: SocketConstructor | undefined;
  private readonly slots = new PromptSlots();
  private features: ReadonlySet<string> = new Set();

  constructor(options: DaemonClientOptions) {
    const { baseUrl, transport, fetchTimeoutMs } = options;
    this.baseUrl = stripTrailingSlashes(baseUrl);
    this.token = options.token ?? readTokenFromEnv();
    this.WebSocket = options.WebSocket;
    this._fetch =
      options.fetch ?? transport?.restFetch ?? ((url, request) => globalThis.fetch(url, request));
    this.hasExplicitFetchTimeout = fetchTimeoutMs !== undefined;
    this.fetchTimeoutMs = toTimeout(fetchTimeoutMs ?? DEFAULT_FETCH_TIMEOUT_MS);
    this.maxPendingPromptsPerSession = normalizePendingPromptLimit(
      options.maxPendingPromptsPerSession,
    );
    this.transport =
      transport ?? new RestSseTransport(this.baseUrl, id => this.headers({}, id), this._fetch);
  }

  get requests(): this {
    return this;
  }

  /** The token goes here and nowhere else: addresses stand in logs. */
  headers(more: Record<string, string> = {}, clientId?: string): Record<string, string> {
    return {
      ...more,
      ...(this.token && { Authorization: `Bearer ${this.token}` }),
      ...(clientId && { 'X-Tarn-Client-Id': clientId }),
    };
  }

  /** The time-out covers the answer with its body, so it isn't for streams. */
  fetchWithTimeout<Result>(
    url: string,
    request: RequestInit,
    handler: (response: Response) => Promise<Result>,
    { label, timeoutMs = this.fetchTimeoutMs, mode }: RequestLimits,
  ): Promise<Result> {
    return boundRequest({ label, url, timeoutMs, signal: request.signal }, async signal => {
      const bounded = { ...request, redirect: 'manual', signal } as const;
      const isPlain = mode === 'rest';
      return handler(
        await (isPlain ? this._fetch(url, bounded) : this.transport.fetch(url, bounded)),
      );
    });
  }

  jsonRequest<Answer = DaemonRecord>(
    path: string,
    label: string,
    options: JsonRequestOptions = {},
    read: AnswerReader<Answer> = json,
  ): Promise<Answer> {
    const { method = 'GET', body, clientId, signal, timeoutMs, mode } = options;
    const hasBody = body !== undefined;
    const headers = this.headers(hasBody ? { 'Content-Type': 'application/json' } : {}, clientId);
    const request = {
      method,
      headers,
      ...(hasBody && { body: JSON.stringify(body) }),
      ...(signal && { signal }),
    };
    return this.fetchWithTimeout(this.baseUrl + path, request, response => read(response, label), {
      label,
      timeoutMs,
      mode,
    });
  }

  async capabilities(): Promise<DaemonCapabilities> {
    const answer = await this.jsonRequest<DaemonCapabilities>('/capabilities', 'GET /capabilities');
    const limit = readMember(answer.limits, 'sessionRestoreTimeoutMs');
    const isUsable = Number.isInteger(limit) && Number(limit) >= 1;
    this.cachedSessionRestoreTimeoutMs =
      isUsable && Number(limit) <= MAX_TIMER_DELAY_MS ? Number(limit) : undefined;
    this.features = new Set(Array.isArray(answer.features) ? answer.features : []);
    return answer;
  }

  /** `path`: "/workspace/terminals/1". Fails with the daemon's own words when it doesn't let the caller in. */
  async openSocket(path: string, prepare?: SocketRequest['prepare']): Promise<WebSocket> {
    await this.capabilities();
    const { baseUrl, token, WebSocket } = this;
    return openSocket({ baseUrl, path, token, WebSocket, prepare });
  }

  /** Fails when the daemon doesn't list the feature. It is asked again, since it may have been updated. */
  async requireCapability(feature: string): Promise<void> {
    if (!this.features.has(feature)) await this.capabilities();
    if (this.features.has(feature)) return;
    throw new DaemonCapabilityMissingError(feature, 'the daemon does not list this feature');
  }

  /** Before a prompt whose end somebody waits for. Gives what frees the place again. */
  reservePromptSlot(sessionId: string, limit = this.maxPendingPromptsPerSession): () => void {
    return this.slots.reserve(sessionId, limit);
  }
}

/** The workspace that a daemon was started in. */
export function requireWorkspaceCwd({ workspaceCwd }: Partial<DaemonCapabilities>): string {
  if (typeof workspaceCwd === 'string' && workspaceCwd) return workspaceCwd;
  const hint =
    workspaceCwd === ''
      ? 'daemon returned an empty workspaceCwd (newer daemon with a bug)'
      : 'daemon predates workspaceCwd support; upgrade it';
  throw new DaemonCapabilityMissingError('workspaceCwd', hint);
}

function stripTrailingSlashes(url: string): string {
  return url.replace(/(?<!\/)\/+$/, '');
}

/** Browsers have no environment. */
function readTokenFromEnv(): string | undefined {
  const env = readMember(readMember(globalThis, 'process'), 'env');
  const token = readMember(env, 'TARN_SERVER_TOKEN');
  return typeof token === 'string' && token.trim() ? token.trim() : undefined;
}

function toTimeout(milliseconds: number): number {
  return Number.isFinite(milliseconds) && milliseconds > 0 ? milliseconds : 0;
}
