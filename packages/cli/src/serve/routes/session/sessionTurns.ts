import { randomUUID } from 'node:crypto';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { isTrustedLoopbackCaller } from '../../gates/mutationGate.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { type ParsedBody, parseClientIdHeader, RequestError } from '../../http/requestParsing.ts';
import type { SessionHandler } from '../../sessions/sessionGuards.ts';
import { readOptionalText } from './sessionLifecycle.ts';

/** What is said in a session, what waits, and how it has ended. */
export function registerSessionTurns({ app, daemon, guards }: ServeRoutes): void {
  const { registry, log } = daemon;
  const read = (path: string, handle: SessionHandler) =>
    app.get(`/session/:id${path}`, guards.withOwnerSession(`GET /session/:id${path}`, handle));
  const change = (method: 'post' | 'delete', path: string, handle: SessionHandler) => {
    const route = `${method.toUpperCase()} /session/:id${path}`;
    app[method](`/session/:id${path}`, guards.withOwnerMutableSession(route, handle));
  };

  change('post', '/prompt', ({ runtime: { bridge }, sessionId, body, context, response }) => {
    const prompt = readContentBlocks(body['prompt'], 'prompt');
    const promptId = readOptionalText(body, 'promptId') ?? randomUUID();
    // Before the prompt is sent: a quick turn may have ended when the client gets its answer.
    const lastEventId = bridge.getSessionLastEventId(sessionId);
    const eventEpoch = bridge.getSessionEventEpoch(sessionId);
    const { clientId } = context;
    return new Promise(resolve => {
      const admit = () => {
        response.status(202);
        resolve({ promptId, lastEventId, eventEpoch });
      };
      bridge
        .sendPrompt(sessionId, { prompt, _meta: body['_meta'] }, undefined, {
          clientId,
          promptId,
          onPromptAdmitted: admit,
        })
        .catch(error => {
          // Clients learn of a failed turn by its event. What was never admitted is answered here.
          if (!response.headersSent && response.statusCode !== 202) {
            sendBridgeError(response, error, { route: 'POST /session/:id/prompt', sessionId }, log);
            resolve(undefined);
          }
        });
    });
  });

  change('post', '/cancel', ({ runtime: { bridge }, sessionId, context, response }) => {
    bridge.cancelSession(sessionId, context);
    response.status(204).end();
  });

  change('post', '/continue', ({ runtime: { bridge }, sessionId, context }) =>
    bridge.continueSession(sessionId, { ...context, promptId: randomUUID() }),
  );

  read('/pending-prompts', ({ runtime: { bridge }, sessionId, context }) => ({
    pendingPrompts: bridge.getPendingPrompts(sessionId, context),
  }));
  change('delete', '/pending-prompts/:promptId', ({ runtime, sessionId, context, params }) =>
    runtime.bridge.removePendingPrompt(sessionId, params['promptId'] ?? '', context),
  );

  change('post', '/mid-turn-message', async ({ runtime, sessionId, body, context }) => {
    const { bridge } = runtime;
    const text = body['message'];
    if (typeof text !== 'string') throw new RequestError('`message` must be a string');
    const content =
      body['content'] === undefined ? undefined : readContentBlocks(body['content'], 'content');
    if (!text.trim() && !content) throw new RequestError('`message` must not be empty');
    const messageId = readOptionalText(body, 'messageId');
    await bridge.findCloseOutcome(sessionId);
    return bridge.enqueueMidTurnMessage(sessionId, { text, messageId, content }, context);
  });
  read('/mid-turn-messages', ({ runtime: { bridge }, sessionId, context }) =>
    bridge.getMidTurnMessages(sessionId, context),
  );
  change('delete', '/mid-turn-messages/:messageId', ({ runtime, sessionId, context, params }) =>
    runtime.bridge.removeMidTurnMessage(sessionId, params['messageId'] ?? '', context),
  );

  // The fixed name stands first, or it would be taken for the id of a prompt.
  read('/turns/current', async ({ runtime: { bridge }, sessionId, context }) =>
    bridge.getSessionTurnStatus(sessionId, context),
  );
  read('/turns/:promptId', async ({ runtime, sessionId, context, params }) => {
    const promptId = params['promptId'] ?? '';
    const status = await runtime.bridge.getSessionTurnStatus(sessionId, context, promptId);
    if (status) return status;
    throw new ServeError(`Prompt ${promptId} not found in session ${sessionId}`, {
      status: 404,
      code: 'prompt_not_found',
      fields: { sessionId, promptId },
    });
  });

  change('post', '/permission/:requestId', call => {
    const { runtime, sessionId, params, body, context } = call;
    const requestId = params['requestId'] ?? '';
    return answerVote(
      requestId,
      runtime.bridge.respondToSessionPermission(sessionId, requestId, body, context),
    );
  });
  // For clients that know only the question.
  app.post('/permission/:requestId', (request, response) => {
    const { requestId } = request.params;
    try {
      const context = {
        clientId: parseClientIdHeader(request),
        fromLoopback: isTrustedLoopbackCaller(request),
      };
      const isTaken = registry
        .listAll()
        .some(({ bridge }) => bridge.respondToPermission(requestId, request.body, context));
      response.json(answerVote(requestId, isTaken));
    } catch (error) {
      sendBridgeError(response, error, { route: 'POST /permission/:requestId' }, log);
    }
  });
}

function answerVote(requestId: string, isTaken: boolean): object {
  if (isTaken) return { accepted: true };
  throw new ServeError(`Permission request ${requestId} is unknown or already resolved.`, {
    status: 404,
    code: 'permission_not_found',
    fields: { requestId },
  });
}

function readContentBlocks(given: ParsedBody[string], name: string): unknown[] {
  if (Array.isArray(given) && given.length > 0 && given.every(isRecord)) return given;
  throw new RequestError(`\`${name}\` must be a non-empty list of content blocks`);
}
