import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { failOnError } from '../answers/readAnswer.ts';
import { toQuerySuffix, urlEncode } from '../queryStrings.ts';
import { closableSequence } from '../stream/closableSequence.ts';
import { readFrames } from '../stream/sseEvents.ts';
import { parseFrame } from '../stream/sseFrames.ts';
import { boundRequest } from './boundedRequest.ts';

export type HttpFunction = (url: string, request: RequestInit) => Promise<Response>;

export interface DaemonTransport {
  fetch: HttpFunction;
  /** Plain HTTP, for what can't go another way. */
  restFetch?: HttpFunction;
  subscribeEvents(
    sessionId: string,
    options: TransportSubscribeOptions,
  ): AsyncIterableIterator<DaemonEventEnvelope, void>;
}

export interface SubscribeEventsOptions {
  /** The last event that the caller has seen. 0 asks for all that the daemon still has. */
  lastEventId?: number | undefined;
  /** To which numbering `lastEventId` belongs. */
  epoch?: string | undefined;
  /** Told first of all, before any event of the stream. */
  onEpoch?: ((epoch: string) => void) | undefined;
  /** How many events may wait for this client in the daemon. */
  maxQueued?: number | undefined;
  /** Also tells how the session stands. */
  snapshot?: boolean | undefined;
  clientId?: string | undefined;
  /** Why the stream is opened, for the daemon's log. */
  sseConnectReason?: string | undefined;
  previousSseStreamId?: string | undefined;
  /** With the stream's id, when the daemon gives one. */
  onSseStreamAccepted?: ((streamId: string | undefined) => void) | undefined;
  signal?: AbortSignal | undefined;
}

export interface TransportSubscribeOptions extends SubscribeEventsOptions {
  /** Until the stream begins. It may last as long as it likes. */
  connectTimeoutMs?: number | undefined;
}

/** Requests and streams over plain HTTP. */
export class RestSseTransport implements DaemonTransport {
  readonly fetch: HttpFunction;
  private readonly baseUrl: string;
  private readonly silenceMs: number;
  private readonly createHeaders: (clientId?: string) => Record<string, string>;

  constructor(
    baseUrl: string,
    createHeaders: (clientId?: string) => Record<string, string>,
    fetch: HttpFunction,
    silenceMs = STREAM_SILENCE_MS,
  ) {
    this.baseUrl = baseUrl;
    this.createHeaders = createHeaders;
    this.fetch = fetch;
    this.silenceMs = silenceMs;
  }

  subscribeEvents(sessionId: string, options: TransportSubscribeOptions) {
    return closableSequence(options.signal, signal =>
      this.readEvents(sessionId, { ...options, signal }),
    );
  }

  private async *readEvents(
    sessionId: string,
    options: TransportSubscribeOptions & { signal: AbortSignal },
  ): AsyncGenerator<DaemonEventEnvelope, void> {
    const { signal, onEpoch, onSseStreamAccepted } = options;
    const { body, headers } = await this.connect(sessionId, options);
    const epoch = headers.get('X-Tarn-Event-Epoch');
    if (epoch !== null) onEpoch?.(epoch);
    onSseStreamAccepted?.(headers.get('X-Tarn-Stream-Id') ?? undefined);
    if (!body) return;
    for await (const frames of readFrames(body, { signal, silenceMs: this.silenceMs })) {
      for (const frame of frames) {
        const event = parseFrame(frame);
        if (event) yield event;
      }
    }
  }

  private async connect(
    sessionId: string,
    options: TransportSubscribeOptions & { signal: AbortSignal },
  ): Promise<Response> {
    const { signal, maxQueued, snapshot, connectTimeoutMs = 0 } = options;
    const query = toQuerySuffix({ maxQueued, snapshot: snapshot ? 1 : undefined });
    const url = `${this.baseUrl}/session/${urlEncode(sessionId)}/events${query}`;
    return boundRequest(
      { label: LABEL, url, timeoutMs: connectTimeoutMs, signal },
      async bounded => {
        const response = await this.fetch(url, {
          headers: { ...this.createHeaders(options.clientId), ...describeStream(options) },
          redirect: 'manual',
          cache: 'no-store',
          signal: bounded,
        });
        // Read as a stream, a page would be one that ends at once, again and again.
        const isPage = response.headers.get('Content-Type')?.startsWith('text/html');
        if (!response.ok || isPage) throw await failOnError(response, LABEL);
        return response;
      },
    );
  }
}

function describeStream(options: TransportSubscribeOptions): Record<string, string> {
  const { lastEventId, epoch, sseConnectReason, previousSseStreamId } = options;
  return {
    Accept: 'text/event-stream',
    ...(lastEventId !== undefined && { 'Last-Event-ID': String(lastEventId) }),
    ...(epoch !== undefined && { 'X-Tarn-Event-Epoch': epoch }),
    ...(sseConnectReason !== undefined && { 'X-Tarn-Connect-Reason': sseConnectReason }),
    ...(previousSseStreamId !== undefined && {
      'X-Tarn-Previous-Stream-Id': previousSseStreamId,
    }),
  };
}

const LABEL = 'GET /session/:id/events';
/** The daemon gives a sign of life every 15 s. */
const STREAM_SILENCE_MS = 45_000;
