/*
 * Lets clients list, add and remove the artifacts of one session, each request going to the bridge
 * of the runtime that the session guard supplies. Listing passes straight through. Both changes
 * run inside `withClient`, which demands a client id first and turns a validation error into a 400
 * answer with a body of its own form.
 */
import {
  pickArtifactInput,
  SessionArtifactValidationError,
} from '@tarn-code/acp-bridge/artifacts/artifactNormalisation';
import type { Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import type { SessionCall, SessionHandler } from '../../sessions/sessionGuards.ts';
import { onSession } from './onSession.ts';

/** What a session has brought about: files, pages, and whatever clients add. */
export function registerSessionArtifacts(routes: ServeRoutes): void {
  const { read, change } = onSession(routes);

  read('/artifacts', ({ runtime, sessionId, context }) =>
    runtime.bridge.getSessionArtifacts(sessionId, context),
  );

  change(
    'post',
    '/artifacts',
    withClient(({ runtime, sessionId, context, body }) =>
      runtime.bridge.addSessionArtifact(sessionId, pickArtifactInput(body), context),
    ),
  );

  change(
    'delete',
    '/artifacts/:artifactId',
    withClient(({ runtime, sessionId, context, params }) =>
      runtime.bridge.removeSessionArtifact(sessionId, params['artifactId'] ?? '', context),
    ),
  );
}

/** An artifact belongs to the client that has added it, so one without a name can't change any. */
function withClient(handle: (call: SessionCall) => Promise<object>): SessionHandler {
  return async call => {
    if (call.context.clientId === undefined) {
      const message = 'The `X-Tarn-Client-Id` header is required';
      return sendArtifactError(call.response, { message, field: 'clientId' });
    }
    try {
      // The `await` keeps a rejected promise inside this `try`; returning the bare promise would
      // let its error slip past the `catch`.
      return await handle(call);
    } catch (error) {
      // Other errors are thrown on unchanged, so only faulty input is answered here.
      if (!(error instanceof SessionArtifactValidationError)) throw error;
      return sendArtifactError(call.response, error);
    }
  };
}

function sendArtifactError(
  response: Response,
  { message, field }: { message: string; field?: string | undefined },
): void {
  // Spreading `false` adds no key, so an error without a field is sent with just its code and
  // message.
  const error = { code: 'VALIDATION_FAILED', message, ...(field !== undefined && { field }) };
  response.status(400).json({ v: 1, error });
}
