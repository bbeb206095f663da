/*
 * Serves a session transcript in pages and lists the turns a client can jump to. A request first
 * settles which version of the file it means, taken from a signed cursor or snapshot or else from
 * the file as it stands. getIndex turns that version into an index, cached or newly built.
 * Positions are then chosen in index.replayUuids, and only after that are the chosen records read
 * from the file. Each page carries its version, so a follow-up request sees the same bytes even
 * when the transcript has grown meanwhile.
 */
import { Storage } from '../../config/storage/storage.ts';
import { type GoalStateRecord, parseGoalStateRecordPayloadV2 } from '../../goals/goalState.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ChatRecord, HistoryGap } from '../records/chatRecord.ts';
import { getSessionFilePath, isSessionFileName } from '../store/sessionPaths.ts';
import { getCachedIndex, putIndexInCache } from './indexCache.ts';
import {
  normalizeLimit,
  type PageSelection,
  SESSION_TRANSCRIPT_MAX_INDEX_BYTES,
  SESSION_TRANSCRIPT_MAX_PAGE_BYTES,
  selectAnchoredPageUuids,
  selectBackwardPageUuids,
  selectWholePageUuids,
} from './pageSelection.ts';
import {
  getNavigationKind,
  type NavigationKind,
  projectNavigationDetail,
  projectNavigationLabel,
} from './projections.ts';
import {
  SessionTranscriptNotFoundError,
  SessionTranscriptRecordNotFoundError,
  SessionTranscriptSnapshotUnavailableError,
  SessionTranscriptTooLargeError,
} from './readerErrors.ts';
import { forEachAggregatedRecord, readAggregatedRecords, readFileVersion } from './recordReads.ts';
import {
  type CursorState,
  decodeSessionTranscriptCursor,
  decodeSessionTranscriptSnapshot,
  encodeSessionTranscriptCursor,
  encodeSessionTranscriptSnapshot,
  type SessionTranscriptCursorCodec,
  type TranscriptVersion,
} from './transcriptCursor.ts';
import { buildTranscriptIndex, type TranscriptIndex } from './transcriptIndex.ts';

export interface PageOptions {
  /** Goes on where an earlier page ended, in the same version of the transcript. */
  cursor?: string;
  /** From the end towards the beginning. */
  direction?: 'backward';
  /** The page that shows this record. */
  atRecordId?: string;
  /** The page that ends before this record. */
  beforeRecordId?: string;
  /** The version to read. */
  snapshot?: string;
  limit?: number;
  /**
   * Byte budget for choosing the records of a page. Without it SESSION_TRANSCRIPT_MAX_PAGE_BYTES
   * applies.
   */
  maxBytes?: number;
}

export interface TranscriptPage {
  /** Oldest first, in either direction. */
  records: ChatRecord[];
  /**
   * Index of the first record of the page in the index's replayUuids.
   */
  startPosition: number;
  /**
   * More in the direction of reading: for a backward page this means older records. The newest
   * page of a backward read can therefore have both hasMore and isLast set.
   */
  hasMore: boolean;
  /** The conversation ends on this page. */
  isLast: boolean;
  /**
   * Those of the whole shown conversation, not just of this page.
   */
  gaps: readonly HistoryGap[];
  /** What the page before this one has left in its cursor. */
  replay?: object;
  /**
   * Unsigned; it becomes a cursor text through encodeCursor. It holds no replay, so whoever needs
   * one on the next page has to add it before encoding.
   */
  nextCursorState?: CursorState;
  version: TranscriptVersion;
}

export interface NavigationTurn {
  recordId: string;
  kind: NavigationKind;
  label: string;
  detail?: string;
  timestamp: string;
  position: number;
}

export interface TurnIndexPage {
  turns: NavigationTurn[];
  /**
   * Counts turns, not records: the offset into the list of openings, whereas a turn's position
   * counts in replayUuids.
   */
  start: number;
  total: number;
  snapshot: string;
}

/** Reads a transcript in pieces, for clients that must not load it as a whole. */
export class SessionTranscriptReader {
  private readonly storage: Storage;
  /**
   * When undefined, texts are signed with the key kept in the workspace's storage.
   */
  private readonly codec: SessionTranscriptCursorCodec | undefined;

  constructor(workspaceCwd: string, codec?: SessionTranscriptCursorCodec, runtimeBaseDir?: string) {
    this.storage = new Storage(workspaceCwd, runtimeBaseDir);
    this.codec = codec;
  }

  /**
   * The id becomes part of a path, so it has to pass as a session file name first. A malformed id
   * gets the same error as a session that does not exist.
   */
  getSessionFilePath(sessionId: string): string {
    if (isSessionFileName(`${sessionId}.jsonl`)) return getSessionFilePath(this.storage, sessionId);
    logger.debug(`invalid session id for transcript read: ${sessionId}`);
    throw new SessionTranscriptNotFoundError(sessionId);
  }

  /**
   * The cursor outranks the other ways to choose a place: with one, direction, atRecordId,
   * beforeRecordId and snapshot are ignored. Without one, a backward request outranks atRecordId.
   */
  async readPage(sessionId: string, options: PageOptions = {}): Promise<TranscriptPage> {
    const limit = normalizeLimit(options.limit);
    const maxBytes = options.maxBytes ?? SESSION_TRANSCRIPT_MAX_PAGE_BYTES;
    const { cursor, snapshot } = options;
    const state = cursor === undefined ? undefined : await this.decodeCursor(cursor);
    const version =
      state ?? (snapshot === undefined ? undefined : await this.decodeSnapshot(snapshot));
    const index = await this.getIndex(sessionId, version);

    const backwardFrom = getBackwardEnd(index, options, state);
    // Compared with undefined because 0 is a real end: beforeRecordId may name the very first
    // record, and that must not fall through to a forward read.
    if (backwardFrom !== undefined) {
      // Selection runs towards older records, and nextPosition is both where this page starts and
      // where the next one ends. Starting from 250 with nextPosition 150, the page covers 150 to
      // 249 and the next cursor holds 150. At 0 nothing is left.
      const { uuids, nextPosition } = selectBackwardPageUuids(index, backwardFrom, limit, maxBytes);
      const selection = { uuids, startPosition: nextPosition };
      return this.createPage(index, selection, nextPosition, nextPosition > 0, 'backward');
    }
    const selection = selectForward(index, options, state, limit, maxBytes);
    // Counted from the start that was selected, not the one asked for, since an anchored page
    // chooses its own. Start 40 with 25 records gives 65, the position of the next page.
    const end = selection.startPosition + selection.uuids.length;
    const page = await this.createPage(index, selection, end, end < index.replayUuids.length);
    return { ...page, ...(state?.replay && { replay: state.replay }) };
  }

  /** Where the turns of a session begin, to jump to them. */
  async readTurnIndex(
    sessionId: string,
    {
      snapshot,
      start = 0,
      limit,
    }: Pick<PageOptions, 'snapshot' | 'limit'> & { start?: number } = {},
  ): Promise<TurnIndexPage> {
    const count = normalizeLimit(limit);
    const version = snapshot === undefined ? undefined : await this.decodeSnapshot(snapshot);
    const index = await this.getIndex(sessionId, version);
    // Goes through the whole conversation using index entries alone, so no record is read until
    // the slice is known. With openings at 0, 7 and 12, a start of 1 and a count of 1 yield the
    // turn at position 7 and a total of 3.
    const openings = index.replayUuids.flatMap((uuid, position) => {
      const entry = index.byUuid.get(uuid);
      const kind = entry && getNavigationKind(entry);
      return kind ? { uuid, position, kind } : [];
    });
    const wanted = new Map(openings.slice(start, start + count).map(it => [it.uuid, it]));
    const turns: NavigationTurn[] = [];
    await forEachAggregatedRecord(index, [...wanted.keys()], record => {
      // Cannot be missing, as only the keys of this map were asked for.
      const { kind, position } = wanted.get(record.uuid)!;
      const detail = projectNavigationDetail(record);
      turns.push({
        recordId: record.uuid,
        kind,
        label: projectNavigationLabel(record, kind),
        ...(detail && { detail }),
        timestamp: record.timestamp,
        position,
      });
    });
    return { turns, start, total: openings.length, snapshot: await this.encodeSnapshot(index) };
  }

  encodeCursor(state: CursorState): Promise<string> {
    return this.codec
      ? Promise.resolve(this.codec.encode(state))
      : encodeSessionTranscriptCursor(state, this.storage);
  }

  async decodeCursor(text: string): Promise<CursorState> {
    // A codec's decode throws on a bad text and never returns undefined, so the workspace key is
    // tried only when there is no codec.
    return this.codec?.decode(text) ?? (await decodeSessionTranscriptCursor(text, this.storage));
  }

  /**
   * An index may be passed as the version: the codec picks out the version's fields, and the maps
   * and lists stay out of the text.
   */
  encodeSnapshot(version: TranscriptVersion): Promise<string> {
    return this.codec
      ? Promise.resolve(this.codec.encodeSnapshot(version))
      : encodeSessionTranscriptSnapshot(version, this.storage);
  }

  async decodeSnapshot(text: string): Promise<TranscriptVersion> {
    return (
      this.codec?.decodeSnapshot(text) ??
      (await decodeSessionTranscriptSnapshot(text, this.storage))
    );
  }

  /** Of the transcript as it is, or as it was when a client began to read it. */
  async getIndex(
    sessionId: string,
    version?: TranscriptVersion,
    keep: (index: TranscriptIndex) => void = putIndexInCache,
  ): Promise<TranscriptIndex> {
    const filePath = this.getSessionFilePath(sessionId);
    const current = await readFileVersion(filePath);
    if (!current) {
      // A client that holds a version has seen the file, so its absence means a lost snapshot and
      // not an unknown session.
      if (version) throw new SessionTranscriptSnapshotUnavailableError(sessionId);
      throw new SessionTranscriptNotFoundError(sessionId);
    }
    // A transcript only grows. What has become shorter, or has another number, is another file.
    const isStillThere =
      version === undefined ||
      (version.sessionId === sessionId &&
        version.fileIdentity.dev === current.fileIdentity.dev &&
        version.fileIdentity.ino === current.fileIdentity.ino &&
        version.snapshotSize <= current.snapshotSize);
    if (!isStillThere) throw new SessionTranscriptSnapshotUnavailableError(sessionId);

    // The size comes from the version asked for, not from today's file. With a snapshot of 4096
    // bytes and a file of 9000, the index ends at 4096 and later lines do not shift any position.
    const { fileIdentity, snapshotSize, lastUpdated } = version ?? current;
    const wanted = { filePath, sessionId, fileIdentity, snapshotSize, lastUpdated };
    const cached = getCachedIndex(wanted);
    if (cached) return cached;
    // Measured on the snapshot, so an early version stays readable after the file has outgrown the
    // limit.
    if (snapshotSize > SESSION_TRANSCRIPT_MAX_INDEX_BYTES) {
      throw new SessionTranscriptTooLargeError(
        sessionId,
        snapshotSize,
        SESSION_TRANSCRIPT_MAX_INDEX_BYTES,
      );
    }
    const index = await buildTranscriptIndex(wanted);
    // Identity and size also fit a file rewritten in place. A different last record shows that the
    // content is no longer what the client saw.
    if (version && index.leafUuid !== version.leafUuid) {
      throw new SessionTranscriptSnapshotUnavailableError(sessionId);
    }
    // Reached only by a newly built index that has passed the checks. An index that came from the
    // cache is not handed to keep.
    keep(index);
    return index;
  }

  private async createPage(
    index: TranscriptIndex,
    { uuids, startPosition }: PageSelection,
    position: number,
    hasMore: boolean,
    direction?: 'backward',
  ): Promise<TranscriptPage> {
    const { sessionId, fileIdentity, snapshotSize, leafUuid, startTime, lastUpdated } = index;
    // Copied field by field, so that a page or cursor does not carry the index's path, maps and
    // lists along.
    const version = { sessionId, fileIdentity, snapshotSize, leafUuid, startTime, lastUpdated };
    return {
      records: await readAggregatedRecords(index, uuids),
      startPosition,
      hasMore,
      gaps: index.gaps,
      isLast: startPosition + uuids.length >= index.replayUuids.length,
      ...(hasMore && {
        nextCursorState: { ...version, position, ...(direction && { direction }) },
      }),
      version,
    };
  }
}

/** Where a page that is read backwards ends; nothing for a page that is read forwards. */
function getBackwardEnd(
  index: TranscriptIndex,
  { direction, beforeRecordId }: PageOptions,
  state: CursorState | undefined,
): number | undefined {
  if (state) return state.direction === 'backward' ? state.position : undefined;
  if (beforeRecordId !== undefined) return findPosition(index, beforeRecordId);
  return direction === 'backward' ? index.replayUuids.length : undefined;
}

/**
 * Starts at the cursor's position, or at 0 when neither cursor nor atRecordId is given. Only an
 * anchored page can start somewhere other than the position looked up.
 */
function selectForward(
  index: TranscriptIndex,
  { atRecordId }: PageOptions,
  state: CursorState | undefined,
  limit: number,
  maxBytes: number,
): PageSelection {
  if (state || atRecordId === undefined) {
    const startPosition = state?.position ?? 0;
    return { uuids: selectWholePageUuids(index, startPosition, limit, maxBytes), startPosition };
  }
  const target = findPosition(index, atRecordId);
  return selectAnchoredPageUuids(index, target, limit, maxBytes, uuid =>
    logger.debug(
      `anchored boundary expansion skipped session=${index.sessionId} target=${uuid} reason=byte-budget`,
    ),
  );
}

/**
 * Searches the shown conversation only. A record that is in the file but on an abandoned branch is
 * in byUuid, yet has no position and counts as not found.
 */
function findPosition(index: TranscriptIndex, recordId: string): number {
  const position = index.replayUuids.indexOf(recordId);
  if (position >= 0) return position;
  throw new SessionTranscriptRecordNotFoundError(index.sessionId, recordId);
}

/** The goal that was in force when a page begins. */
export async function readGoalStatePayloadBeforePosition(
  index: TranscriptIndex,
  position: number,
): Promise<GoalStateRecord | undefined> {
  // Strictly before: a goal record at the position itself belongs to the page. With goals at 3, 9
  // and 20, position 9 finds 3, position 10 finds 9, and position 2 finds none.
  const found = index.goalStatePositions.findLast(it => it < position);
  const uuid = found === undefined ? undefined : index.replayUuids[found];
  if (uuid === undefined) return undefined;
  const [record] = await readAggregatedRecords(index, [uuid]);
  return parseGoalStateRecordPayloadV2(record?.systemPayload);
}

const logger = createDebugLogger('TRANSCRIPT_READER');
