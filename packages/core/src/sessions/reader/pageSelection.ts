// Which records make a page. What belongs together is not torn apart: the result of a tool says
// nothing without the call before it.
import type { IndexEntry, TranscriptIndex } from './transcriptIndex.ts';

export const SESSION_TRANSCRIPT_DEFAULT_LIMIT = 100;
export const SESSION_TRANSCRIPT_MAX_LIMIT = 500;
export const SESSION_TRANSCRIPT_MAX_PAGE_BYTES = 4 * 1024 * 1024;
export const SESSION_TRANSCRIPT_MAX_INDEX_BYTES = 256 * 1024 * 1024;

/** For a page that begins earlier than was asked for. */
export function getExpandedPageBytes(): number {
  return 8 * 1024 * 1024;
}

export type PagedIndex = Pick<TranscriptIndex, 'replayUuids' | 'byUuid'>;

export interface PageSelection {
  uuids: string[];
  startPosition: number;
}

export interface BackwardSelection {
  uuids: string[];
  /** Where the page before it ends; 0 when nothing is left. */
  nextPosition: number;
}

export function normalizeLimit(limit: number = SESSION_TRANSCRIPT_DEFAULT_LIMIT): number {
  if (Number.isSafeInteger(limit) && limit >= 1 && limit <= SESSION_TRANSCRIPT_MAX_LIMIT) {
    return limit;
  }
  throw new RangeError(
    `Transcript limit must be an integer from 1 to ${SESSION_TRANSCRIPT_MAX_LIMIT}`,
  );
}

/** Never empty while there are records. */
export function selectPageUuids(
  index: PagedIndex,
  position: number,
  limit: number,
  maxBytes: number = Infinity,
): string[] {
  const candidates = index.replayUuids.slice(position, position + limit);
  let bytes = 0;
  const end = candidates.findIndex((uuid, place) => {
    bytes += recordSegmentBytes(index, uuid);
    return place > 0 && bytes > maxBytes;
  });
  return end < 0 ? candidates : candidates.slice(0, end);
}

/** A forward page, cut so that the next one doesn't begin in the middle of something. */
export function selectWholePageUuids(
  index: PagedIndex,
  position: number,
  limit: number,
  maxBytes?: number,
): string[] {
  const selected = selectPageUuids(index, position, limit, maxBytes);
  const end = position + selected.length;
  return index.replayUuids.slice(position, findCut(index, position, end, limit));
}

/**
 * A page that begins at a record, or where its turn begins if that is near. `onSkipped` hears when the
 * turn is too long for that.
 */
export function selectAnchoredPageUuids(
  index: PagedIndex,
  targetPosition: number,
  limit: number,
  maxBytes?: number,
  onSkipped?: (targetUuid: string | undefined) => void,
): PageSelection {
  const base = selectPageUuids(index, targetPosition, limit, maxBytes);
  const atTarget = { uuids: base, startPosition: targetPosition };
  const floor = Math.max(0, targetPosition - limit);
  const startPosition = findReplayBoundaryAtOrBefore(index, targetPosition, floor);
  if (startPosition === targetPosition || !isReplayPageStart(getEntry(index, startPosition))) {
    return atTarget;
  }
  const uuids = [...index.replayUuids.slice(startPosition, targetPosition), ...base];
  const budget =
    maxBytes === undefined
      ? getExpandedPageBytes()
      : Math.min(2 * maxBytes, getExpandedPageBytes());
  if (sumBytes(index, uuids) <= budget) return { uuids, startPosition };
  onSkipped?.(index.replayUuids[targetPosition]);
  return atTarget;
}

/** The last records before a position. */
export function selectBackwardPageUuids(
  index: PagedIndex,
  endPosition: number,
  limit: number,
  maxBytes: number,
): BackwardSelection {
  let start = endPosition;
  let bytes = 0;
  while (start > 0 && endPosition - start < limit) {
    bytes += recordSegmentBytes(index, index.replayUuids[start - 1]!);
    if (start < endPosition && bytes > maxBytes) break;
    start--;
  }
  if (selectionOrphansToolResult(index, start, endPosition)) {
    start = findStart(index, start, endPosition, limit);
  }
  return { uuids: index.replayUuids.slice(start, endPosition), nextPosition: start };
}

/** Whether a range shows a result without the turn that asked for it. */
export function selectionOrphansToolResult(index: PagedIndex, start: number, end: number): boolean {
  for (let position = start; position < end; position++) {
    const entry = getEntry(index, position);
    if (entry?.type === 'tool_result') return true;
    if (isReplayPageStart(entry)) return false;
  }
  return false;
}

/** A prompt, or something else that the model is told between its answers. */
export function isReplayPageStart(entry: IndexEntry | undefined): boolean {
  return entry?.type === 'user' && entry.subtype !== 'mid_turn_user_message';
}

export function recordSegmentBytes({ byUuid }: PagedIndex, uuid: string): number {
  return (byUuid.get(uuid)?.segments ?? []).reduce((sum, { length }) => sum + length, 0);
}

/** The floor when no page start is found. */
function findReplayBoundaryAtOrBefore(index: PagedIndex, position: number, floor: number): number {
  let found = position;
  while (found > floor && !isReplayPageStart(getEntry(index, found))) found--;
  return found;
}

/** Where a backward page begins instead of at a place that would orphan a result. */
function findStart(index: PagedIndex, start: number, end: number, limit: number): number {
  const turnStart = findReplayBoundaryAtOrBefore(index, start, 0);
  let nextTurn = start;
  while (nextTurn < end && !isReplayPageStart(getEntry(index, nextTurn))) nextTurn++;
  // The turn fits on the page before this one.
  if (nextTurn < end && nextTurn - turnStart <= limit) return nextTurn;
  // It is longer than any page, and cut where the model speaks.
  for (let position = start; position < end; position++) {
    if (getEntry(index, position)?.type === 'assistant') return position;
  }
  // Not even so: the model has asked for more tools at once than a page can hold.
  const lowest = Math.max(0, start - limit);
  for (let position = start - 1; position >= lowest; position--) {
    if (getEntry(index, position)?.type === 'assistant') return position;
  }
  return start;
}

/** The same for the end of a forward page. */
function findCut(index: PagedIndex, start: number, end: number, limit: number): number {
  const { length } = index.replayUuids;
  if (end >= length || !selectionOrphansToolResult(index, end, length)) return end;
  const turnStart = findReplayBoundaryAtOrBefore(index, end, start);
  let nextTurn = end;
  while (nextTurn < length && !isReplayPageStart(getEntry(index, nextTurn))) nextTurn++;
  if (turnStart > start && nextTurn - turnStart <= limit) return turnStart;
  for (let position = end; position > start; position--) {
    if (getEntry(index, position)?.type === 'assistant') return position;
  }
  for (let position = end; position < Math.min(length, end + limit); position++) {
    if (getEntry(index, position)?.type !== 'tool_result') return position;
  }
  return end;
}

function getEntry({ replayUuids, byUuid }: PagedIndex, position: number): IndexEntry | undefined {
  return byUuid.get(replayUuids[position] ?? '');
}

function sumBytes(index: PagedIndex, uuids: readonly string[]): number {
  return uuids.reduce((sum, uuid) => sum + recordSegmentBytes(index, uuid), 0);
}
