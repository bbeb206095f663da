import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { createTranscriptDocument } from '@tarn-code/acp-bridge/replay/transcriptDocument';
import type { SessionTranscriptReader } from '@tarn-code/core/sessions/reader/sessionTranscriptReader';
import { readClientPage } from '@tarn-code/core/sessions/replay/replayPage';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import {
  parseTranscriptCursorQuery,
  parseTranscriptLimitQuery,
  parseTranscriptRecordBoundaryQuery,
  parseTranscriptSnapshotQuery,
  parseTranscriptStartQuery,
  parseTranscriptTurnAnchorQuery,
  serializeWorkspaceTranscriptResponse,
} from '../../sessions/sessionRequestParsing.ts';
import { storedSessions } from '../../sessions/storedSessions.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';

/** Stored conversations, read from the disk: no agent has to run for them. */
export function registerSessionTranscript(routes: ServeRoutes): void {
  const read = (path: string, answer: (call: TranscriptCall) => Promise<object>) =>
    onWorkspace(routes, 'get', `/session/:id/${path}`, { forms: 'qualified' }, async call => {
      const sessionId = call.params['id'] ?? '';
      const reader = storedSessions(call.runtime).transcriptReader;
      try {
        const page = await answer({ ...call, sessionId, reader });
        const text = serializeWorkspaceTranscriptResponse(page, sessionId);
        call.response.type('json').send(text);
      } catch (error) {
        throw translateReaderError(error);
      }
    });

  read('transcript', async ({ request: { query }, runtime, sessionId, reader }) => {
    const cursor = parseTranscriptCursorQuery(query['cursor']);
    const atRecordId = parseTranscriptTurnAnchorQuery(query['atRecordId']);
    const beforeRecordId = parseTranscriptRecordBoundaryQuery(query['beforeRecordId']);
    const snapshot = parseTranscriptSnapshotQuery(query['snapshot']);
    const limit = parseTranscriptLimitQuery(query['limit']);
    const page = await readClientPage(
      reader,
      sessionId,
      {
        ...(cursor !== undefined && { cursor }),
        ...(atRecordId !== undefined && { atRecordId }),
        ...(beforeRecordId !== undefined && { beforeRecordId }),
        ...(snapshot !== undefined && { snapshot }),
        ...(limit !== undefined && { limit }),
        ...(isBackward(query['direction']) && { direction: 'backward' }),
      },
      { isBusy: () => isBusy(runtime, sessionId) },
    );
    return createTranscriptDocument(page);
  });

  read('turn-index', async ({ request: { query }, sessionId, reader }) => {
    const snapshot = parseTranscriptSnapshotQuery(query['snapshot']);
    const start = parseTranscriptStartQuery(query['start']);
    const limit = parseTranscriptLimitQuery(query['limit']);
    const page = await reader.readTurnIndex(sessionId, {
      ...(snapshot !== undefined && { snapshot }),
      ...(start !== undefined && { start }),
      ...(limit !== undefined && { limit }),
    });
    return { v: STATUS_SCHEMA_VERSION, sessionId, ...page };
  });
}

interface TranscriptCall extends WorkspaceCall {
  sessionId: string;
  reader: SessionTranscriptReader;
}

function isBackward(direction: unknown): boolean {
  if (direction === undefined || direction === 'forward') return false;
  if (direction === 'backward') return true;
  throw new RequestError('`direction` must be `forward` or `backward`', 'invalid_direction');
}

function isBusy({ bridge }: WorkspaceRuntime, sessionId: string): boolean {
  return bridge.hasSession(sessionId) && bridge.getSessionSummary(sessionId).hasActivePrompt;
}

function translateReaderError(error: unknown): unknown {
  const known = error instanceof Error ? READER_ERRORS[error.name] : undefined;
  if (!known || !(error instanceof Error)) return error;
  const [status, code] = known;
  return new ServeError(error.message, { status, code, cause: error });
}

const READER_ERRORS: Readonly<Record<string, readonly [status: number, code: string]>> = {
  SessionTranscriptNotFoundError: [404, 'session_not_found'],
  SessionTranscriptRecordNotFoundError: [404, 'record_not_found'],
  SessionTranscriptCursorError: [400, 'invalid_transcript_cursor'],
  // The client begins again without its cursor.
  SessionTranscriptSnapshotUnavailableError: [409, 'transcript_snapshot_unavailable'],
  SessionTranscriptTooLargeError: [413, 'transcript_too_large'],
  SessionTranscriptPageTooLargeError: [413, 'transcript_page_too_large'],
};
