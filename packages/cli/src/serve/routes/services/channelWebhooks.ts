import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import express, { type Request, type RequestHandler, type Response } from 'express';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import { channelWorkers } from '../../channels/channelWorkers.ts';
import type { WebhookAddress } from '../../channels/webhookAuth.ts';
import { listenerIdentityOf } from '../../gates/listenerIdentity.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { translateBodyErrors } from '../../http/jsonBodyParser.ts';
import { countStranger } from '../../http/rateLimiting.ts';
import { RequestError, safeBody } from '../../http/requestParsing.ts';

/** `POST /channels/:name/webhooks/:source`: another system gives the agent a task in a chat. */
export function createChannelWebhooks(daemon: ServeDaemon): RequestHandler {
  const { log } = daemon;
  const parseBody = express.json({ limit: MAX_BODY });
  return async (request, response, next) => {
    const isMeant = request.method === 'POST' && request.path.startsWith('/channels/');
    if (!isMeant || listenerIdentityOf(request).kind !== 'primary') return next();
    const waitMs = countStranger(daemon, request);
    if (waitMs > 0) return refuseForNow(response, waitMs);
    try {
      const address = readAddress(request.path);
      const found = address && (await findWorkspace(daemon, address, request));
      const workspaceCwd = found?.runtime?.workspaceCwd;
      if (!address || !workspaceCwd) {
        const { channelName = 'unknown', source = 'unknown' } = address ?? {};
        const reason = !found
          ? 'invalid webhook path'
          : found.isConfigured
            ? 'secret mismatch'
            : 'source not configured';
        log.warn('deferred webhook auth failed', { channelName, source, reason });
        response.status(401).json({ error: 'Invalid webhook secret' });
        return;
      }
      // Nothing of a stranger's body is read before this.
      parseBody(request, response, error => {
        if (readMember(error, 'type') === 'entity.too.large') {
          return response.status(413).json({ error: 'Request body too large (max 1 MB)' });
        }
        if (error) return translateBodyErrors(error, request, response, next);
        enqueue(daemon, workspaceCwd, address, request).then(
          () => response.status(202).json({ accepted: true }),
          failure => sendBridgeError(response, failure, { route: ROUTE }, log),
        );
      });
    } catch (error) {
      sendBridgeError(response, error, { route: ROUTE }, log);
    }
  };
}

async function findWorkspace(daemon: ServeDaemon, address: WebhookAddress, { headers }: Request) {
  const { findWebhookWorkspace } = await import('../../channels/webhookAuth.ts');
  return findWebhookWorkspace(daemon, address, headers['x-tarn-webhook-secret']);
}

async function enqueue(
  daemon: ServeDaemon,
  workspaceCwd: string,
  { channelName, source }: WebhookAddress,
  request: Request,
): Promise<void> {
  const body = safeBody(request);
  const readText = (name: string, maxLength: number) => {
    const value = body[name];
    if (typeof value === 'string' && value.trim() && value.length <= maxLength) return value;
    throw new RequestError(
      `Body field "${name}" must be a text of 1 to ${maxLength} characters`,
      'channel_webhook_invalid_task',
    );
  };
  const task = {
    channelName,
    source,
    targetRef: readText('targetRef', 128),
    eventType: readText('eventType', 128),
    title: readText('title', 1_000),
    ...(body['summary'] !== undefined && { summary: readText('summary', 10_000) }),
    payload: readPayload(body['payload']),
  };
  const manager = await channelWorkers(daemon).getManager();
  await manager.enqueueWebhookTask(task, workspaceCwd);
}

function readPayload(given: unknown): object {
  if (given === undefined) return {};
  if (!isRecord(given)) {
    throw new RequestError('Body field "payload" must be an object when provided');
  }
  if (!isWithinPayloadDepth(given, MAX_PAYLOAD_DEPTH)) {
    throw new RequestError(
      `Body field "payload" exceeds maximum nesting depth (${MAX_PAYLOAD_DEPTH})`,
    );
  }
  return { ...safeBody({ body: given }) };
}

/** Goes through it without recursion: the sender chooses the depth. */
export function isWithinPayloadDepth(value: unknown, maxDepth: number): boolean {
  const open = [{ value, depth: 0 }];
  for (let next = open.pop(); next; next = open.pop()) {
    const { value: current, depth } = next;
    if (depth > maxDepth) return false;
    if (typeof current !== 'object' || current === null) continue;
    for (const member of Object.values(current)) open.push({ value: member, depth: depth + 1 });
  }
  return true;
}

/** Nothing for a path that has no source, or that can't be decoded. */
function readAddress(path: string): WebhookAddress | undefined {
  const [, name, source] = /^\/channels\/([^/]+)\/webhooks\/([^/]+)\/?$/.exec(path) ?? [];
  if (name === undefined || source === undefined) return undefined;
  try {
    return { channelName: decodeURIComponent(name), source: decodeURIComponent(source) };
  } catch {
    return undefined;
  }
}

function refuseForNow(response: Response, waitMs: number): void {
  response.set('Retry-After', String(Math.ceil(waitMs / 1_000)));
  response.status(429).json({ error: 'Too many requests.', code: 'rate_limited' });
}

const ROUTE = 'POST /channels/:name/webhooks/:source';
const MAX_BODY = '1mb';
const MAX_PAYLOAD_DEPTH = 20;
