/** Stored conversations as clients are shown them, page by page. */
import type {
  PageOptions,
  SessionTranscriptReader,
  TranscriptPage,
} from '../reader/sessionTranscriptReader.ts';
import { observeAcpToolResultProjection } from '../updates/boundaryObservation.ts';
import { RECORD_ID_META_KEY } from '../updates/recordIdKey.ts';
import type { SessionUpdate } from '../updates/sessionUpdate.ts';
import { replayTranscript } from './replayDriver.ts';
import type { ReplayEmission } from './replayMachine.ts';
import type { ReplayPresentation } from './replayPresentation.ts';

export interface ClientPage {
  sessionId: string;
  startPosition: number;
  hasMore: boolean;
  updates: SessionUpdate[];
  nextCursor?: string;
  snapshot: string;
}

export interface PageSurroundings {
  /** A turn of the session is running, so its last calls may still get their results. */
  isBusy: () => boolean;
  /** Only a session that is open knows its tools. */
  presentation?: ReplayPresentation | undefined;
}

export async function readClientPage(
  reader: SessionTranscriptReader,
  sessionId: string,
  options: PageOptions,
  { isBusy, presentation }: PageSurroundings,
): Promise<ClientPage> {
  const page = await reader.readPage(sessionId, options);
  const { hasMore, nextCursorState: next, startPosition, version } = page;
  // Calls may have their results on the page after this one.
  const leadsOn = next !== undefined && next.direction === undefined;
  const isUnfinished = leadsOn || (page.isLast && isBusy());
  const { updates, replay } = replayPage(sessionId, page, isUnfinished, presentation);
  return {
    sessionId,
    startPosition,
    hasMore,
    updates,
    ...(next && {
      nextCursor: await reader.encodeCursor({ ...next, ...(leadsOn && { replay }) }),
    }),
    snapshot: await reader.encodeSnapshot(version),
  };
}

function replayPage(
  sessionId: string,
  { records, gaps, startPosition, replay: initialState }: TranscriptPage,
  isUnfinished: boolean,
  presentation: ReplayPresentation | undefined,
): { updates: SessionUpdate[]; replay: object } {
  const emissions = replayTranscript(records, {
    segmentPrefix: `page-${startPosition}`,
    gaps,
    initialState,
    isUnfinished,
    ...(presentation && { presentation }),
  });
  const updates: SessionUpdate[] = [];
  for (;;) {
    const { done, value } = emissions.next();
    if (done) return { updates, replay: value };
    updates.push(toClientUpdate(sessionId, value));
  }
}

/** Names the record, by which a client asks for what was before. */
export function toClientUpdate(
  sessionId: string,
  { sourceRecordId, update }: ReplayEmission,
): SessionUpdate {
  const _meta = { ...update._meta, [RECORD_ID_META_KEY]: sourceRecordId };
  const sent = { ...update, _meta };
  observeAcpToolResultProjection(update, sent, sessionId);
  return sent;
}
