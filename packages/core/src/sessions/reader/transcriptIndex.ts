// Says where each record of a transcript lies in its file, so that a page needs no more than its own
// lines. An index describes the file up to a size, and never changes.
import type { FileHandle } from 'node:fs/promises';
import { parseLineTolerant } from '../../utils/files/jsonl.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import type { ChatRecord, HistoryGap, RecordType } from '../records/chatRecord.ts';
import { isTranscriptConversationRecord } from '../records/recordKinds.ts';
import { mendLinks, type RecordLink } from '../replay/brokenLinks.ts';
import { validateTranscriptRecord, walkTranscriptUuidChain } from '../replay/transcriptChain.ts';
import { readByteLines } from './byteLines.ts';
import { CooperativeReadScheduler } from './cooperativeReads.ts';
import type { TranscriptVersion } from './transcriptCursor.ts';

export interface TranscriptIndex extends TranscriptVersion {
  filePath: string;
  byUuid: ReadonlyMap<string, IndexEntry>;
  /** The conversation: what an engine that takes it up needs. */
  runtimeUuids: readonly string[];
  /** In the order in which they are shown. A position is an index into this list. */
  replayUuids: readonly string[];
  /** Ascending. */
  goalStatePositions: readonly number[];
  gaps: readonly HistoryGap[];
}

export interface IndexEntry {
  segments: readonly Segment[];
  type: RecordType;
  subtype?: string;
  /** Taken over from the session that this one was forked from. */
  inherited: boolean;
}

/** A line that holds a record, or a part of it. In bytes. */
export interface Segment {
  offset: number;
  length: number;
}

interface BuiltEntry extends IndexEntry, RecordLink {
  segments: Segment[];
}

export type IndexedFile = Pick<
  TranscriptIndex,
  'filePath' | 'sessionId' | 'fileIdentity' | 'snapshotSize' | 'lastUpdated'
>;

export async function buildTranscriptIndex(indexed: IndexedFile): Promise<TranscriptIndex> {
  const entries = new Map<string, BuiltEntry>();
  let leafUuid: string | null = null;
  const scheduler = new CooperativeReadScheduler();
  for (const { offset, bytes } of readByteLines(indexed.filePath, indexed.snapshotSize)) {
    for (const record of parseSegment(bytes, indexed.filePath)) {
      if (!isTranscriptConversationRecord(record)) continue;
      addToIndex(entries, record, { offset, length: bytes.length });
      leafUuid = record.uuid;
    }
    await scheduler.afterUnit(bytes.length);
  }

  const { parents, gaps } = mendLinks([...entries.values()]);
  const findLink = (uuid: string) => {
    const parentUuid = parents.get(uuid);
    return parentUuid === undefined ? undefined : { parentUuid };
  };
  const uuids = leafUuid === null ? [] : walkTranscriptUuidChain(leafUuid, findLink).uuids;
  const shown = new Set(uuids);
  return {
    ...indexed,
    leafUuid,
    startTime: await readStartTime(indexed.filePath, entries, uuids[0]),
    byUuid: entries,
    runtimeUuids: uuids,
    replayUuids: uuids,
    goalStatePositions: findGoalStates(uuids, entries),
    gaps: gaps.filter(({ childUuid }) => shown.has(childUuid)),
  };
}

export function findGoalStates(
  replayUuids: readonly string[],
  byUuid: ReadonlyMap<string, IndexEntry>,
): number[] {
  return replayUuids.flatMap((uuid, position) => {
    const entry = byUuid.get(uuid);
    return entry?.type === 'system' && entry.subtype === 'goal_state' ? position : [];
  });
}

/** The records that a line holds: one, unless a crash has joined several. */
export function parseSegment(bytes: Buffer, path: string): ChatRecord[] {
  const line = bytes.toString('utf8').trim();
  if (!line) return [];
  const records: unknown[] = parseLineTolerant(line, path);
  return records.filter(validateTranscriptRecord);
}

function addToIndex(entries: Map<string, BuiltEntry>, record: ChatRecord, segment: Segment): void {
  const known = entries.get(record.uuid);
  if (known) {
    if (known.segments.at(-1)?.offset !== segment.offset) known.segments.push(segment);
    return;
  }
  const uuid = copyText(record.uuid);
  entries.set(uuid, {
    uuid,
    segments: [segment],
    type: record.type,
    ...(record.subtype !== undefined && { subtype: intern(record.subtype) }),
    inherited: record.forkedFrom !== undefined,
    parentUuid: record.parentUuid ? copyText(record.parentUuid) : null,
  });
}

/** A piece of a long text keeps all of it in memory. */
function copyText(text: string): string {
  return Buffer.from(text).toString('utf8');
}

function intern(text: string): string {
  const known = subtypes.get(text);
  if (known !== undefined) return known;
  const copy = copyText(text);
  subtypes.set(copy, copy);
  return copy;
}

const subtypes = new Map<string, string>();

async function readStartTime(
  path: string,
  entries: ReadonlyMap<string, IndexEntry>,
  firstUuid: string | undefined,
): Promise<string> {
  const segment = firstUuid === undefined ? undefined : entries.get(firstUuid)?.segments[0];
  if (!segment) return '';
  const file = await openRegularFile(path);
  try {
    const records = parseSegment(await readSegment(file, segment), path);
    return records.find(({ uuid }) => uuid === firstUuid)?.timestamp ?? '';
  } finally {
    await file.close();
  }
}

/** Fewer bytes when the file has become shorter. */
export async function readSegment(file: FileHandle, { offset, length }: Segment): Promise<Buffer> {
  const bytes = Buffer.allocUnsafe(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await file.read(bytes, filled, length - filled, offset + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return bytes.subarray(0, filled);
}
