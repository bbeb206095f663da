import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { failOnError } from '../answers/readAnswer.ts';
import { parseSseStream } from '../stream/sseEvents.ts';
import { boundRequest } from '../transport/boundedRequest.ts';
import type { DaemonRequests } from '../transport/requests.ts';
import type { CallOptions } from './route.ts';

/** A piece of what a model writes for the user. "done" and "error" are the last ones. */
export type GenerationEvent = { type: string } & Readonly<Record<string, unknown>>;

export interface GenerationRequest<Event extends GenerationEvent> {
  path: string;
  label: string;
  body: unknown;
  options?: CallOptions;
  /** Events of which it makes nothing are skipped. */
  parse: (event: unknown) => Event | undefined;
  /** The stream must come to a "done" or "error", and ends there. */
  requireTerminal?: boolean;
}

/** Asks for a text and gives its pieces as they come. Only the signal ends it early. */
export async function* generateContentEvents<Event extends GenerationEvent>(
  client: DaemonRequests,
  { path, label, body, options = {}, parse, requireTerminal }: GenerationRequest<Event>,
): AsyncGenerator<Event, void> {
  const { clientId, signal } = options;
  const headers = { 'Content-Type': 'application/json', Accept: 'text/event-stream' };
  const url = client.baseUrl + path;
  const response = await boundRequest({ label, url, timeoutMs: 0, signal }, bounded =>
    client.transport.fetch(url, {
      method: 'POST',
      headers: client.headers(headers, clientId),
      body: JSON.stringify(body),
      redirect: 'manual',
      signal: bounded,
    }),
  );
  if (!response.ok) throw await failOnError(response, label);
  if (!response.body) throw new Error('Generation response body is missing');
  for await (const given of parseSseStream(response.body, signal)) {
    const event = parse(given);
    if (!event) continue;
    yield event;
    if (requireTerminal && (event.type === 'done' || event.type === 'error')) return;
  }
  if (requireTerminal && !signal?.aborted) throw new Error('Stream ended without terminal event');
}

export function parseGenerationEvent(event: unknown): GenerationEvent | undefined {
  return isRecord(event) && typeof event['type'] === 'string'
    ? (event as GenerationEvent)
    : undefined;
}
