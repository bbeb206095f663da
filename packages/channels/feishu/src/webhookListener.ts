/*
 * Runs an HTTP server that takes POST requests on one configured path and lets readWebhookRequest
 * judge their bodies. What onEvent gives for an event is sent back as the answer, so the platform
 * waits until it is done. Challenges are echoed, and refusals are logged.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { WebhookConfig } from './feishuConfig.ts';
import { readWebhookRequest } from './webhookRequests.ts';

export interface WebhookHost {
  onEvent: (event: unknown) => Promise<object>;
  log: (text: string) => void;
}

/** Hears events on a port of this machine, to which something in front of it forwards the platform's calls. */
export async function openWebhookListener(
  config: WebhookConfig,
  host: WebhookHost,
): Promise<Server> {
  const server = createServer((request, response) => {
    // Nobody awaits this promise, so without the catch a failure would become an unhandled
    // rejection.
    answer(request, response, config, host).catch(error => {
      host.log(`an event could not be taken: ${getErrorMessage(error)}`);
      send(response, 500, {});
    });
  });
  // Limits how long a request may take to arrive, not how long onEvent works.
  server.requestTimeout = 10_000;
  server.listen(config.port, config.host);
  // Rejects when the port can't be opened, for example because it is in use.
  await once(server, 'listening');
  return server;
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  config: WebhookConfig,
  { onEvent, log }: WebhookHost,
): Promise<void> {
  const path = request.url?.split('?')[0];
  if (request.method !== 'POST' || path !== config.path) return send(response, 404, {});
  const body = await readBody(request);
  if (!body) return send(response, 413, {});
  const found = readWebhookRequest(request.headers, body, config);
  if (found.kind === 'challenge') return send(response, 200, { challenge: found.challenge });
  if (found.kind === 'event') return send(response, 200, await onEvent(found.event));
  log(`a webhook request was refused: ${found.reason}`);
  send(response, 403, {});
}

async function readBody(request: IncomingMessage): Promise<Buffer | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // Checked before the chunk is kept, so no more than the limit is ever collected. Exactly
    // 1,048,576 bytes still pass.
    if (size > MAX_BODY_BYTES) return undefined;
    chunks.push(chunk);
  }
  // An empty body gives an empty Buffer, which is truthy and so doesn't count as too large.
  return Buffer.concat(chunks);
}

function send(response: ServerResponse, status: number, body: object): void {
  if (response.headersSent) return;
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
}

const MAX_BODY_BYTES = 1024 * 1024;
