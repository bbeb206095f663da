// Everything that a session needs to go on in a running process, from one way through its transcript.

import type { Content } from '../../engine/content/contentTypes.ts';
import type { GoalStateRecord } from '../../goals/goalState.ts';
import {
  type FileHistorySnapshot,
  SessionFileHistoryAccumulator,
} from '../fileHistory/snapshots.ts';
import type { SessionRestoreState } from '../recording/chatRecordingService.ts';
import { readSessionMetadata } from '../recording/sessionMetadata.ts';
import type { ChatRecord, HistoryGap } from '../records/chatRecord.ts';
import type { RecordSubtype } from '../records/recordKinds.ts';
import { SessionApiHistoryAccumulator } from '../resume/apiHistory.ts';
import { type ResumeTokenCounts, ResumeTokenCountsAccumulator } from '../resume/tokenCounts.ts';
import { type SessionTurnState, SessionTurnStateAccumulator } from '../resume/turnState.ts';
import type { SessionTitleInfo } from '../store/titleTail.ts';
import {
  type BackwardSelection,
  normalizeLimit,
  SESSION_TRANSCRIPT_MAX_PAGE_BYTES,
  selectBackwardPageUuids,
} from './pageSelection.ts';
import { forEachAggregatedRecord } from './recordReads.ts';
import { readGoalStatePayloadBeforePosition } from './sessionTranscriptReader.ts';
import { findGoalStates, type TranscriptIndex } from './transcriptIndex.ts';

/**
 * The limit goes through normalizeLimit: 100 when it is left out, and a RangeError outside 1 to
 * 500. Hiding inherited records changes what is shown, not what the session remembers.
 */
export type ReplayRequest = {
  /** Leaves out what the session took over from the one that it was forked from. */
  hideInheritedHistory?: boolean;
} & ({ kind: 'none' } | { kind: 'all' } | { kind: 'recent'; limit?: number });

export interface RestoreReplaySelection extends BackwardSelection {
  /** The positions count in this one. */
  index: TranscriptIndex;
  /**
   * Whether earlier records were left out of the selection. Hidden inherited ones don't count.
   */
  hasMore: boolean;
}

export interface LiveRestoreProjection {
  /** For the recorder. */
  restoreState: SessionRestoreState;
  history: Content[];
  tokenCounts?: ResumeTokenCounts;
  turnState: SessionTurnState;
  fileHistorySnapshots?: FileHistorySnapshot[];
  historyGaps: readonly HistoryGap[];
  /** What a client is shown. */
  replay?: Omit<RestoreReplaySelection, 'index' | 'uuids'> & {
    records: ChatRecord[];
    /** In force when the shown part begins. */
    goalState?: GoalStateRecord;
  };
}

/**
 * Goes once through the runtime records and feeds each to all four accumulators, while the records
 * with metadata and those to be shown are set aside. The accumulators are finished after the last
 * record, and the results are put together. Parts without a value are absent from the result
 * instead of being undefined.
 */
export async function readRestoreProjection(
  index: TranscriptIndex,
  request: ReplayRequest,
  titleInfo: SessionTitleInfo,
): Promise<LiveRestoreProjection> {
  // Has to come before the pass, which needs to know what to keep. A wrong limit also fails here,
  // before the records are read.
  const selection = selectRestoreReplayUuids(index, request);
  // Without a selection this is an empty set, so no record is kept for showing.
  const shown = new Set(selection?.uuids);
  const history = new SessionApiHistoryAccumulator();
  const tokenCounts = new ResumeTokenCountsAccumulator();
  const turns = new SessionTurnStateAccumulator(index.sessionId);
  const fileHistory = new SessionFileHistoryAccumulator();
  const about: ChatRecord[] = [];
  const records: ChatRecord[] = [];
  await forEachAggregatedRecord(index, index.runtimeUuids, record => {
    // Some of the results build on what came before, so the records must arrive in the order of
    // runtimeUuids.
    for (const accumulator of [history, tokenCounts, turns, fileHistory]) accumulator.add(record);
    if (METADATA.has(record.subtype ?? '')) about.push(record);
    if (shown.has(record.uuid)) records.push(record);
  });

  const turnState = turns.finish();
  const counts = tokenCounts.finish();
  const snapshots = fileHistory.finish();
  // nextPosition counts in the list of the selection, so that index has to be asked too. With two
  // inherited records hidden at the front, position 2 there is position 4 in the full index, and
  // the wrong list could give the goal of another moment.
  const goalState =
    selection &&
    (await readGoalStatePayloadBeforePosition(selection.index, selection.nextPosition));
  return {
    restoreState: {
      ...readSessionMetadata(about, titleInfo),
      lastCompletedUuid: index.runtimeUuids.at(-1) ?? null,
      turnParentUuids: turnState.turnParentUuids,
    },
    history: history.finish(),
    ...(counts && { tokenCounts: counts }),
    turnState,
    ...(snapshots && { fileHistorySnapshots: snapshots }),
    historyGaps: index.gaps,
    ...(selection && {
      replay: {
        records,
        hasMore: selection.hasMore,
        nextPosition: selection.nextPosition,
        ...(goalState && { goalState }),
      },
    }),
  };
}

/**
 * The type argument lets the compiler reject a misspelt subtype, while the wider type of the
 * constant allows a lookup with any string.
 */
const METADATA: ReadonlySet<string> = new Set<RecordSubtype>([
  'custom_title',
  'session_source',
  'parent_session',
  'session_model',
]);

/**
 * Returns the index it counted in along with the uuids, because hiding records moves the
 * positions.
 */
export function selectRestoreReplayUuids(
  index: TranscriptIndex,
  request: ReplayRequest,
): RestoreReplaySelection | undefined {
  if (request.kind === 'none') return undefined;
  const replayed = makeReplayIndex(index, request.hideInheritedHistory ?? false);
  if (request.kind === 'all') {
    // A copy, so that changing the selection leaves the list in the index alone.
    return { index: replayed, uuids: [...replayed.replayUuids], hasMore: false, nextPosition: 0 };
  }
  // Begins at the end of the list. Of 4 records with a limit of 2, those at 2 and 3 are chosen and
  // nextPosition is 2. The number can differ from the limit, since the byte budget may end the
  // page early and the start may move to keep a tool result with its call.
  const selected = selectBackwardPageUuids(
    replayed,
    replayed.replayUuids.length,
    normalizeLimit(request.limit),
    SESSION_TRANSCRIPT_MAX_PAGE_BYTES,
  );
  return { index: replayed, ...selected, hasMore: selected.nextPosition > 0 };
}

export function makeReplayIndex(
  index: TranscriptIndex,
  hideInheritedHistory: boolean,
): TranscriptIndex {
  // This is the caller's own index and not a copy, so the result must be treated as read-only.
  if (!hideInheritedHistory) return index;
  // A uuid without an entry counts as not inherited and stays.
  const replayUuids = index.replayUuids.filter(uuid => !index.byUuid.get(uuid)?.inherited);
  // Filtering moves the later records forward, so the positions of the goal states are worked out
  // again for the new list. Everything else is shared with the given index, including
  // runtimeUuids, which still holds the inherited records.
  return { ...index, replayUuids, goalStatePositions: findGoalStates(replayUuids, index.byUuid) };
}
