import type { Request, RequestHandler, Response } from 'express';
import {
  parseSessionExportFormat,
  sessionExportFormatValues,
} from '../../../export/exportFormats.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import type { StandaloneSessionService } from '../../conversations/standaloneSessionService.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { shapeReplayForClient } from '../../http/eventShaping.ts';
import {
  type ParsedBody,
  parseClientIdHeader,
  RequestError,
  safeBody,
} from '../../http/requestParsing.ts';
import {
  parseHistoryPageSize,
  parseLiveReplayMode,
  parseOptionalApprovalMode,
  parseOptionalText,
} from '../../sessions/sessionRequestParsing.ts';
import { sendDocument } from './sessionExport.ts';

interface StandaloneCall {
  service: StandaloneSessionService;
  request: Request;
  response: Response;
  /** Of the path. */
  id: string;
  body: ParsedBody;
  clientId: string | undefined;
}

/** Conversations without a project. What serves them is loaded when the first one is wanted. */
export function registerStandaloneSessions({ app, daemon }: ServeRoutes): void {
  const answer =
    (route: string, handle: (call: StandaloneCall) => Promise<unknown>): RequestHandler =>
    async (request, response) => {
      try {
        const { standaloneSessions } = await import(
          '../../conversations/standaloneSessionService.ts'
        );
        const call = {
          service: standaloneSessions(daemon),
          request,
          response,
          id: String(request.params['id'] ?? ''),
          body: safeBody(request),
          clientId: parseClientIdHeader(request),
        };
        const result = await handle(call);
        if (!response.headersSent) response.json(result);
      } catch (error) {
        sendBridgeError(response, error, { route }, daemon.log);
      }
    };
  const mount = (
    method: 'get' | 'post' | 'patch',
    path: string,
    handle: (call: StandaloneCall) => Promise<unknown>,
  ) => app[method](path, answer(`${method.toUpperCase()} ${path}`, handle));
  const sessions = '/standalone/sessions';

  mount('post', sessions, async call => {
    const { service, body, clientId } = call;
    const session = await service.create({
      sessionId: parseOptionalText(body, 'sessionId'),
      modelServiceId: parseOptionalText(body, 'modelServiceId'),
      approvalMode: parseOptionalApprovalMode(body),
      clientId,
    });
    releaseIfLost(call, session);
    return session;
  });
  mount('get', '/standalone/session-options', ({ service }) => service.getOptions());
  mount('get', sessions, ({ service, request }) => service.list(parseListOptions(request)));

  // The fixed names stand first, or they would be taken for ids.
  for (const [action, state] of [
    ['archive', 'archived'],
    ['unarchive', 'active'],
  ] as const) {
    mount('post', `${sessions}/${action}`, ({ service, body }) =>
      service.archive(requireExactBody(body, 'sessionIds'), state),
    );
  }
  mount('post', `${sessions}/delete`, ({ service, body }) =>
    service.deleteMany(requireExactBody(body, 'sessionIds')),
  );

  mount('get', `${sessions}/:id`, ({ service, id }) => service.get(id));
  for (const action of ['load', 'resume'] as const) {
    mount('post', `${sessions}/:id/${action}`, async call => {
      const { service, id, body, clientId } = call;
      const historyPageSize = parseHistoryPageSize(body);
      const liveReplayMode = parseLiveReplayMode(body);
      const options = { clientId, historyPageSize, liveReplayMode };
      const session = await service.restore(action, id, options);
      releaseIfLost(call, session);
      return shapeReplayForClient(session, true);
    });
  }
  mount('post', `${sessions}/:id/repair-directory`, ({ service, id }) =>
    service.repairDirectory(id),
  );
  mount('patch', `${sessions}/:id/metadata`, ({ service, id, body, clientId }) =>
    service.rename(id, requireExactBody(body, 'displayName'), clientId),
  );
  mount('get', `${sessions}/:id/export`, async ({ service, id, request, response }) => {
    sendDocument(response, await service.export(id, parseExportFormat(request)));
  });
}

/** The client may go at any time until it has all of the answer. */
function releaseIfLost(
  { service, response }: StandaloneCall,
  session: { sessionId: string; clientId?: string },
): void {
  const release = () => void service.releaseClient(session).catch(() => {});
  if (response.destroyed) release();
  else response.once('close', () => response.writableFinished || release());
}

function parseExportFormat({ query }: Request) {
  const { format: given, ...others } = query;
  if (Object.keys(others).length > 0) {
    throw new RequestError('The request query contains unknown fields.');
  }
  const format = typeof given === 'string' ? parseSessionExportFormat(given) : undefined;
  if (format) return format;
  throw new RequestError(`\`format\` must be one of ${sessionExportFormatValues.join(', ')}.`);
}

/** Whoever sends more may expect that it is done, too. */
function requireExactBody(body: ParsedBody, name: string): unknown {
  if (Object.keys(body).every(key => key === name)) return body[name];
  throw new RequestError('The request body contains unknown fields.');
}

function parseListOptions({ query }: Request) {
  const { size = String(DEFAULT_SIZE), cursor, archiveState = 'active' } = query;
  const count = Number(size);
  if (!Number.isSafeInteger(count) || count < 1 || count > MAX_SIZE) {
    throw new RequestError(`size must be an integer from 1 to ${MAX_SIZE}`);
  }
  if (archiveState !== 'active' && archiveState !== 'archived') {
    throw new RequestError('archiveState must be "active" or "archived"');
  }
  return { size: count, cursor, archiveState } as const;
}

const DEFAULT_SIZE = 50;
const MAX_SIZE = 200;
