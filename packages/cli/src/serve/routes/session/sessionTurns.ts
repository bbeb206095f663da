import { randomUUID } from 'node:crypto';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { admitPromptMeta } from '../../channels/workers/channelWorkerPromptAuthorization.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { RequestError, safeBody } from '../../http/requestParsing.ts';
import type { DaemonLog } from '../../log/daemonLog.ts';
import { waitForFirstRecord } from '../../sessions/firstRecord.ts';
import { admitPrompt } from '../../sessions/promptAdmission.ts';
import { readCaller, type SessionCall } from '../../sessions/sessionGuards.ts';
import {
  describePromptTurnFailure,
  parseMediaBlocks,
  parseOptionalText,
  parsePromptBlocks,
} from '../../sessions/sessionRequestParsing.ts';
import { onSession } from './onSession.ts';

/** What is said in a session, what waits, and how it has ended. */
export function registerSessionTurns(routes: ServeRoutes): void {
  const { app, daemon } = routes;
  const { registry, log } = daemon;
  const { read, change } = onSession(routes);

  change('post', '/prompt', call => answerPrompt(call, log));

  change('post', '/cancel', ({ runtime: { bridge }, sessionId, context, response }) => {
    bridge.cancelSession(sessionId, context);
    log.info('cancel sent', { sessionId, clientId: context.clientId });
    response.status(204).end();
  });

  change('post', '/continue', async ({ runtime, sessionId, context }) => {
    const promptId = randomUUID();
    const result = await admitPrompt(runtime, sessionId, () =>
      runtime.bridge.continueSession(sessionId, { ...context, promptId }),
    );
    if (readMember(result, 'accepted') === true) {
      log.info('continuation enqueued', { sessionId, promptId, clientId: context.clientId });
    }
    return result;
  });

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
      body['content'] === undefined ? undefined : parseMediaBlocks(body['content'], 'content');
    if (!text.trim() && !content?.length) throw new RequestError('`message` must not be empty');
    const messageId = parseOptionalText(body, 'messageId');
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
      const context = readCaller(request);
      const isTaken = registry
        .listAll()
        .some(({ bridge }) => bridge.respondToPermission(requestId, safeBody(request), context));
      response.json(answerVote(requestId, isTaken));
    } catch (error) {
      sendBridgeError(response, error, { route: 'POST /permission/:requestId' }, log);
    }
  });
}

/**
 * Answered when the prompt runs or waits. Whoever waits for its end follows the events from the place that
 * is given.
 */
function answerPrompt(
  { runtime, sessionId, body, context: { clientId }, response }: SessionCall,
  log: DaemonLog,
): Promise<object> {
  const { bridge } = runtime;
  const prompt = parsePromptBlocks(body['prompt']);
  const _meta = admitPromptMeta(body['_meta'], runtime.workspaceCwd);
  const promptId = parseOptionalText(body, 'promptId') ?? randomUUID();
  // Before the prompt is sent: a quick turn may have ended when the client gets its answer.
  const lastEventId = bridge.getSessionLastEventId(sessionId);
  const eventEpoch = bridge.getSessionEventEpoch(sessionId);
  return new Promise((resolve, reject) => {
    let isAdmitted = false;
    const end = new AbortController();
    const onPromptAdmitted = () => {
      isAdmitted = true;
      log.info('prompt accepted', { sessionId, promptId, clientId });
      response.status(202);
      const answer = { promptId, lastEventId, eventEpoch };
      waitForFirstRecord(runtime, sessionId, end.signal).then(() => resolve(answer), reject);
    };
    const request = { prompt, _meta };
    admitPrompt(runtime, sessionId, () =>
      bridge.sendPrompt(sessionId, request, undefined, { clientId, promptId, onPromptAdmitted }),
    )
      .catch(error => {
        if (!isAdmitted) return reject(error);
        // Clients have learned of it by an event.
        const failure = describePromptTurnFailure(error);
        log.info(`prompt turn failed: ${failure}`, { sessionId, promptId });
      })
      .finally(() => end.abort());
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
