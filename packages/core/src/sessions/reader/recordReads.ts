/*
 * Turns uuids of an indexed transcript back into whole records, and reads the identity and version
 * of a transcript file. For one request the file is opened once; each uuid leads through its
 * segments in the index to byte ranges, which are cut from a buffered window, parsed, filtered and
 * joined into one record. Window, parsed lines and scheduler live in a context that belongs to
 * that request and ends with it.
 */
import { type FileHandle, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import { aggregateTranscriptRecordFragments } from '../replay/transcriptChain.ts';
import { CooperativeReadScheduler } from './cooperativeReads.ts';
import type { CachedVersion } from './indexCache.ts';
import { SessionTranscriptSnapshotUnavailableError } from './readerErrors.ts';
import {
  parseSegment,
  readSegment,
  type Segment,
  type TranscriptIndex,
} from './transcriptIndex.ts';

/** One open transcript for one read. */
interface ReadContext {
  handle: FileHandle;
  scheduler: CooperativeReadScheduler;
  /** Lines that hold more than one record. */
  lineCache: Map<number, ChatRecord[]>;
  /** What was read last. Most records are wanted together with those behind them. */
  window: { offset: number; bytes: Buffer };
}

/**
 * The least that is read at once; a longer segment is read in its full length. After a read at
 * offset 1000, a segment at 5000 with 200 bytes is taken from place 4000 of the window without
 * touching the file.
 */
const WINDOW_BYTES = 256 * 1024;

/**
 * Keeps the order of the uuids. One that the index doesn't know, or whose segments yield nothing,
 * is left out, so the result can be shorter than the request.
 */
export async function readAggregatedRecords(
  index: TranscriptIndex,
  uuids: readonly string[],
): Promise<ChatRecord[]> {
  const records: ChatRecord[] = [];
  await forEachAggregatedRecord(index, uuids, record => records.push(record));
  return records;
}

/** Hands out whole records, one after the other, so that they need not all be in memory. */
export async function forEachAggregatedRecord(
  index: TranscriptIndex,
  uuids: readonly string[],
  callback: (record: ChatRecord) => unknown,
): Promise<void> {
  await withAggregatedRecordReadContext(index, async context => {
    for (const uuid of uuids) {
      const { segments } = index.byUuid.get(uuid) ?? { segments: [] };
      const fragments: ChatRecord[] = [];
      let bytes = 0;
      for (const segment of segments) {
        fragments.push(...(await readSegmentRecords(index, context, segment, uuid)));
        bytes += segment.length;
      }
      // The next record is read only after the callback has finished, so a slow consumer holds up
      // the reading instead of piling up records.
      if (fragments.length > 0) await callback(aggregateTranscriptRecordFragments(fragments));
      await context.scheduler.afterUnit(bytes);
    }
  });
}

/**
 * Closes the file even when the callback throws. The context must not be used after that.
 */
async function withAggregatedRecordReadContext(
  { filePath }: TranscriptIndex,
  callback: (context: ReadContext) => Promise<void>,
): Promise<void> {
  let handle: FileHandle;
  try {
    handle = await openRegularFile(filePath);
  } catch (error) {
    // The index can outlive its file. A file deleted in the meantime is reported as a lost
    // version; other failures to open it pass through unchanged.
    if (!hasErrorCode(error, 'ENOENT')) throw error;
    throw new SessionTranscriptSnapshotUnavailableError(basename(filePath, '.jsonl'));
  }
  try {
    await callback({
      handle,
      scheduler: new CooperativeReadScheduler(),
      lineCache: new Map(),
      window: { offset: 0, bytes: Buffer.alloc(0) },
    });
  } finally {
    await handle.close();
  }
}

async function readSegmentRecords(
  { filePath }: TranscriptIndex,
  context: ReadContext,
  segment: Segment,
  uuid: string,
): Promise<ChatRecord[]> {
  const { lineCache } = context;
  let records = lineCache.get(segment.offset);
  if (!records) {
    records = parseSegment(await readThroughWindow(context, segment), filePath);
    // Several uuids can point to a line with more than one record, which would otherwise be parsed
    // again for each. Lines with a single record are not kept, which saves memory.
    if (records.length > 1) lineCache.set(segment.offset, records);
  }
  // A line can hold records with other uuids too, and those must not end up among the fragments of
  // this one.
  return records.filter(record => record.uuid === uuid);
}

async function readThroughWindow(
  context: ReadContext,
  { offset, length }: Segment,
): Promise<Buffer> {
  const { window } = context;
  // Goes by the bytes that were really read, not by WINDOW_BYTES. A segment that is only partly
  // inside causes a new read from its own beginning, as does a step back before the window.
  const isInside =
    offset >= window.offset && offset + length <= window.offset + window.bytes.length;
  if (!isInside) {
    const wanted = { offset, length: Math.max(length, WINDOW_BYTES) };
    context.window = { offset, bytes: await readSegment(context.handle, wanted) };
  }
  const start = offset - context.window.offset;
  // A view into the window, not a copy.
  return context.window.bytes.subarray(start, start + length);
}

/** Nothing when there is no such file. */
export async function readFileVersion(filePath: string): Promise<CachedVersion | undefined> {
  try {
    // As plain numbers, large device and inode ids could lose digits and two files could look the
    // same. They are therefore read as bigint and kept as strings.
    const { dev, ino, size, mtime } = await stat(filePath, { bigint: true });
    return {
      filePath,
      fileIdentity: { dev: String(dev), ino: String(ino) },
      snapshotSize: Number(size),
      lastUpdated: mtime.toISOString(),
    };
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}
