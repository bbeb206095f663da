/*
 * Stores the files a client uploads into a session, lists them, gives them back and removes them.
 * An upload is read through the daemon's upload helper, which gets the size check and a callback
 * that hands the bytes to the bridge. Errors of the store are translated before they are thrown,
 * so that a client sees what was wrong with its file.
 */
import { assertSize } from '@tarn-code/acp-bridge/attachments/sessionAttachmentStore';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { uploads } from '../../http/uploads.ts';
import type { SessionCall } from '../../sessions/sessionGuards.ts';
import { onSession } from './onSession.ts';

/** Files that clients send into a session before they speak of them. */
export function registerSessionAttachments(routes: ServeRoutes): void {
  const { read, change } = onSession(routes);

  change('post', '/attachments', async call => {
    const { request, response, runtime, sessionId } = call;
    // Only the bare type is kept: `Text/Plain; charset=utf-8` becomes `text/plain`. A missing or
    // blank header gives a falsy value, which is refused below.
    const mimeType = request.headers['content-type']?.split(';')[0]?.trim().toLowerCase();
    const { name } = request.query;
    // A `name` given twice arrives as an array and is refused like a missing one.
    if (typeof name !== 'string' || !mimeType) {
      throw new RequestError('request body, Content-Type, and name query parameter are required');
    }
    const { context } = call;
    try {
      const reference = await uploads(routes.daemon).take(request, assertSize, bytes =>
        runtime.bridge.storeSessionAttachment(sessionId, { bytes, mimeType, name }, context),
      );
      // Set only after the bytes are stored, so a failed upload never carries a 201.
      response.status(201);
      return reference;
    } catch (error) {
      // The client has gone in the middle of it.
      if (request.destroyed && !request.complete) return undefined;
      throw translateStoreError(error);
    }
  });

  read('/attachments', async ({ runtime, sessionId, context }) => ({
    attachments: await runtime.bridge.listSessionAttachments(sessionId, context),
  }));

  read('/attachments/:attachmentId', async call => {
    const { runtime, sessionId, context, response } = call;
    const attachmentId = requireAttachmentId(call);
    const found = await runtime.bridge.readSessionAttachment(sessionId, attachmentId, context);
    // Checked before the headers are set, so the 404 doesn't carry those of a file.
    if (!found) {
      throw new ServeError('session attachment not found', {
        status: 404,
        code: 'attachment_not_found',
      });
    }
    // A stranger may have sent it, so no browser is to show it as a page.
    response.setHeader('Content-Type', found.mimeType);
    response.setHeader('Content-Length', found.data.length);
    response.setHeader('Cache-Control', 'private, max-age=300');
    response.setHeader('Content-Disposition', 'attachment');
    response.setHeader('X-Content-Type-Options', 'nosniff');
    // The bytes are written here and nothing is returned, because a returned value would be meant
    // as JSON.
    response.end(found.data);
  });

  change('delete', '/attachments/:attachmentId', async call => {
    const { runtime, sessionId, context } = call;
    const id = requireAttachmentId(call);
    return { removed: await runtime.bridge.removeSessionAttachment(sessionId, id, context) };
  });
}

function requireAttachmentId({ params }: SessionCall): string {
  const { attachmentId } = params;
  // An empty id counts as a missing one.
  if (attachmentId) return attachmentId;
  throw new RequestError('`attachmentId` is required');
}

/**
 * Returns the error instead of throwing it, so the caller must throw the result. A `RangeError`
 * becomes a 413, a `TypeError` becomes a request error with the code `invalid_attachment`, and
 * anything else comes back as it was.
 */
function translateStoreError(error: unknown): unknown {
  if (error instanceof RangeError) {
    return new ServeError(error.message, { status: 413, code: 'attachment_too_large' });
  }
  return error instanceof TypeError ? new RequestError(error.message, 'invalid_attachment') : error;
}
