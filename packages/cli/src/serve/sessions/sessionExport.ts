/*
 * Turns one stored session into a downloadable document. The session is loaded from the active or
 * the archived store, its recorded tools are prepared, and the collected data becomes a document
 * that the chosen format renders to text.
 */
import { SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { SESSION_TRANSCRIPT_MAX_INDEX_BYTES } from '@tarn-code/core/sessions/reader/pageSelection';
import type { ArchiveState } from '@tarn-code/core/sessions/store/sessionPaths';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import {
  EXPORT_FORMATS,
  generateExportFilename,
  type SessionExportFormat,
} from '../../export/exportFormats.ts';
import { RecordedTools } from './recordedTools.ts';

export interface ExportedSession {
  format: SessionExportFormat;
  filename: string;
  mimeType: string;
  content: string;
}

/** The same document that `/export` writes in a terminal. */
export async function exportSessionTranscript(
  store: SessionService,
  sessionId: string,
  { format, archiveState }: { format: SessionExportFormat; archiveState: ArchiveState },
): Promise<ExportedSession> {
  // Loading an archived session is given a byte limit here; loading an active one is not.
  const session =
    archiveState === 'archived'
      ? await store.loadArchivedSession(sessionId, { maxBytes: SESSION_TRANSCRIPT_MAX_INDEX_BYTES })
      : await store.loadSession(sessionId);
  if (!session) throw new SessionNotFoundError(sessionId);
  // Imported on demand, so that a request for an unknown session ends before this.
  const [{ collectSessionData }, { createExportTranscriptDocumentV1 }] = await Promise.all([
    import('../../export/collectSessionData.ts'),
    import('../../export/document/buildDocument.ts'),
  ]);
  const { conversation, historyGaps } = session;
  const tools = new RecordedTools();
  // Has to finish before collectSessionData, which is handed these tools.
  await tools.loadFor(conversation.messages);
  const data = await collectSessionData(conversation, tools, historyGaps);
  const document = await createExportTranscriptDocumentV1(data, conversation.messages);
  const { mimeType, render } = EXPORT_FORMATS[format];
  return {
    format,
    filename: generateExportFilename(format),
    mimeType,
    content: await render(document),
  };
}
