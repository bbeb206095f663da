/*
 * Sends the transcript of a stored session as a download in the format asked for. One route finds
 * the workspace by the session id alone, while the others have it named in the path and differ in
 * whether the session must be active or archived. All of them meet in `sendExport`, which checks
 * the format, then the session's state, and only then builds the document.
 */
import type { Request, Response } from 'express';
import { parseSessionExportFormat } from '../../../export/exportFormats.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { type ExportedSession, exportSessionTranscript } from '../../sessions/sessionExport.ts';
import { assertSessionArchived, assertSessionLoadable } from '../../sessions/sessionLocation.ts';
import { requireSessionRuntime } from '../../sessions/sessionOwner.ts';
import { storedSessions } from '../../sessions/storedSessions.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { answering, onNamedWorkspace } from './onNamedWorkspace.ts';

/** A conversation as a document of its own. */
export function registerSessionExport(routes: ServeRoutes): void {
  const { app, daemon } = routes;

  app.get(
    '/session/:id/export',
    answering(daemon, 'GET /session/:id/export', async (request, response) => {
      const sessionId = String(request.params['id']);
      // No workspace is named here, so the session's owner has to be found first.
      const runtime = await requireSessionRuntime(daemon.registry, sessionId);
      await sendExport(request, response, runtime, sessionId, 'active');
    }),
  );
  onNamedWorkspace(routes, 'get', '/session/:id/export', call =>
    sendExport(call.request, call.response, call.runtime, call.params['id'] ?? '', 'active'),
  );
  onNamedWorkspace(routes, 'get', '/session/:id/archive/export', call =>
    sendExport(call.request, call.response, call.runtime, call.params['id'] ?? '', 'archived'),
  );
}

async function sendExport(
  { query }: Request,
  response: Response,
  runtime: WorkspaceRuntime,
  sessionId: string,
  archiveState: 'active' | 'archived',
): Promise<void> {
  // A missing format means `html`. One given twice arrives as an array, finds no parser and is
  // refused like an unknown name.
  const given = query['format'] ?? 'html';
  const format = typeof given === 'string' ? parseSessionExportFormat(given) : undefined;
  if (!format) {
    throw new RequestError('`format` must be html, md, json, or jsonl', 'invalid_export_format');
  }
  const store = storedSessions(runtime);
  // The route decides which state is demanded, and the check runs before the transcript is read.
  await (archiveState === 'archived' ? assertSessionArchived : assertSessionLoadable)(
    store,
    sessionId,
  );
  // The whole document exists before the first header is set, so a failed export can still be
  // answered as an error.
  sendDocument(response, await exportSessionTranscript(store, sessionId, { format, archiveState }));
}

export function sendDocument(
  response: Response,
  { content, filename, mimeType }: ExportedSession,
): void {
  response.setHeader('Content-Type', `${mimeType}; charset=utf-8`);
  // The name goes between the quotes as it is, so callers must pass one without quotes or line
  // breaks.
  response.setHeader('Content-Disposition', `attachment; filename="${filename}"`);
  response.setHeader('X-Content-Type-Options', 'nosniff');
  // Ending the response marks its headers as sent, which keeps `answering` from adding JSON.
  response.end(content);
}
