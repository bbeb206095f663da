/*
 * Looks up the recorded result of a turn by reading a session's transcript from its end, page by
 * page, until one matches, the records run out or the page limit is reached.
 */
import { SESSION_TRANSCRIPT_MAX_PAGE_BYTES } from '@tarn-code/core/sessions/reader/pageSelection';
import type { SessionTranscriptReader } from '@tarn-code/core/sessions/reader/sessionTranscriptReader';
import { isTurnResultRecordPayload } from '@tarn-code/core/sessions/recording/turnResult';
import type { TurnResultPayload } from '@tarn-code/core/sessions/records/recordKinds';

/** How a prompt has ended, or the last one if none is named. Old ones are not looked for. */
export async function findSettledTurnResult(
  reader: SessionTranscriptReader,
  sessionId: string,
  promptId?: string,
): Promise<TurnResultPayload | undefined> {
  let cursor: string | undefined;
  for (let page = 0; page < TURN_STATUS_SCAN_MAX_PAGES; page++) {
    // The direction is given for the first page only; later ones are asked for by cursor alone.
    const { records, hasMore, nextCursorState } = await reader.readPage(sessionId, {
      ...(cursor === undefined ? { direction: 'backward' } : { cursor }),
      limit: TURN_STATUS_SCAN_PAGE_LIMIT,
      maxBytes: SESSION_TRANSCRIPT_MAX_PAGE_BYTES,
    });
    // Goes through the page from its last record to its first, so that without a `promptId` the
    // newest result is returned.
    for (const { type, subtype, systemPayload } of records.toReversed()) {
      if (type !== 'system' || subtype !== 'turn_result') continue;
      if (!isTurnResultRecordPayload(systemPayload)) continue;
      if (promptId === undefined || systemPayload.promptId === promptId) return systemPayload;
    }
    if (!hasMore || !nextCursorState) return undefined;
    cursor = await reader.encodeCursor(nextCursorState);
  }
  return undefined;
}

/**
 * Together with the page size this bounds the search to 20 × 200 = 4,000 records. An older result
 * comes back as undefined, just like one that was never recorded.
 */
const TURN_STATUS_SCAN_MAX_PAGES = 20;
const TURN_STATUS_SCAN_PAGE_LIMIT = 200;
