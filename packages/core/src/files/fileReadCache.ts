import path from 'node:path';
import { keepForConfig } from '../config/sessionState.ts';

/** What the cache reads of a file status; inode numbers pass 2^53, so both forms are taken. */
export interface FileStatus {
  dev: number | bigint;
  ino: number | bigint;
  mtimeMs: number | bigint;
  size: number | bigint;
}

export interface FileReadEntry {
  /** The absolute path under which the file was last recorded. */
  realPath: string;
  mtimeMs: number;
  sizeBytes: number;
  /** The most recent recorded read or write. Entries without it are never evicted for age. */
  lastReadAt?: number;
  /** The model has seen the whole file, or wrote it. */
  wasReadWhole: boolean;
  /** A repeated read of the unchanged file may be answered with a sentence. */
  isCacheable: boolean;
  /** What the model has seen of it, piece by piece. */
  seenLines?: readonly LineRange[];
  /** What a read of the whole file has brought of a long one. It still stands in the history. */
  beginning?: Beginning | undefined;
}

export interface Beginning {
  lines: number;
  total: number;
}

/** Counted from 0; the last one is the first that doesn't belong to it. */
export type LineRange = readonly [start: number, end: number];

/** The lines of one read that came as they are, without those that were cut. */
export interface SeenLines {
  /** Of the whole file. */
  total: number;
  ranges: readonly LineRange[];
}

export interface ReadOptions {
  /** The whole file was returned. */
  full: boolean;
  /** The result may serve a later answer that the file is unchanged. */
  cacheable: boolean;
  seenLines?: SeenLines;
  /** The file before the agent changed it: no more of it has been seen than then. */
  changedFrom?: FileStatus;
  /** The read asked for the whole file. */
  isPlain?: boolean;
}

export type FileCheck =
  { state: 'unverifiable' | 'unknown' } | { state: 'stale' | 'fresh'; entry: FileReadEntry };

export const MAX_ENTRIES = 2_000;

/** What a second read of the same file is answered with. */
export const UNCHANGED_FILE =
  'The file has not changed since you last read it. The text from that read, earlier in this conversation, is still current. If you can no longer see it, repeat this call.';

export function describeKnownBeginning({ lines, total }: Beginning): string {
  return `The file has not changed since you last read its lines 1-${lines} of ${total}, earlier in this conversation. To go on, read with offset ${lines}. If you can no longer see them, repeat this call.`;
}

/**
 * Remembers which files the model has read or written in this session, and what they looked like.
 * Files are known by inode: a renamed file keeps its entry, a file replaced under the same path is
 * another one. Freshness is modification time and size, never content.
 */
export class FileReadCache {
  /** From least to most recently recorded. */
  private readonly entries = new Map<string, FileReadEntry>();
  /** Files that the calls of the current answer have read. The model sees their texts only afterwards. */
  private unseen: Set<string> | undefined;

  beginAnswer(): void {
    this.unseen = new Set();
  }

  endAnswer(): void {
    this.unseen = undefined;
  }

  isUnseen(status: FileStatus): boolean {
    return this.unseen?.has(inodeKey(status)) ?? false;
  }

  check(status: FileStatus): FileCheck {
    if (!hasIdentity(status)) return { state: 'unverifiable' };
    const entry = this.entries.get(inodeKey(status));
    if (!entry) return { state: 'unknown' };
    const unchanged =
      entry.mtimeMs === modificationTime(status) && entry.sizeBytes === Number(status.size);
    return { state: unchanged ? 'fresh' : 'stale', entry };
  }

  /** Also for a file that another one has replaced since, as `sed -i` and many formatters do. */
  hasSeenPath(absolutePath: string): boolean {
    return [...this.entries.values()].some(({ realPath }) => realPath === absolutePath);
  }

  upsert(realPath: string, status: FileStatus): FileReadEntry {
    const key = inodeKey(status);
    const known = this.entries.get(key);
    const entry: FileReadEntry = known ?? {
      realPath,
      mtimeMs: 0,
      sizeBytes: 0,
      wasReadWhole: false,
      isCacheable: false,
    };
    entry.realPath = realPath;
    entry.mtimeMs = modificationTime(status);
    entry.sizeBytes = Number(status.size);
    if (known) this.entries.delete(key);
    else this.evictLeastRecent();
    this.entries.set(key, entry);
    return entry;
  }

  recordRead(realPath: string, status: FileStatus, options: ReadOptions): void {
    if (!hasIdentity(status)) return;
    const before = this.check(status);
    const entry = this.upsert(realPath, status);
    // A window read after the whole file was seen takes nothing away, as long as the file is the same.
    const knewWhole = before.state === 'fresh' && before.entry.wasReadWhole;
    const { changedFrom } = options;
    if (changedFrom ? this.isUnseen(changedFrom) : !knewWhole) this.unseen?.add(inodeKey(status));
    const { total, ranges = [] } = options.seenLines ?? {};
    const earlier = before.state === 'fresh' ? (entry.seenLines ?? []) : [];
    entry.seenLines = joinRanges([...earlier, ...ranges]);
    // Long files, and long lines, can only be read in pieces.
    const sawAll = entry.seenLines.some(([start, end]) => start === 0 && end === total);
    entry.wasReadWhole = options.full || knewWhole || sawAll;
    entry.isCacheable = options.cacheable || (before.state === 'fresh' && entry.isCacheable);
    entry.beginning =
      findBeginning(options) ?? (before.state === 'fresh' ? entry.beginning : undefined);
    entry.lastReadAt = Date.now();
  }

  /** The agent wrote the whole file, so it knows the content; but no read result stands in the history. */
  recordWrite(realPath: string, status: FileStatus): void {
    if (!hasIdentity(status)) return;
    const entry = this.upsert(realPath, status);
    this.unseen?.delete(inodeKey(status));
    entry.wasReadWhole = true;
    forgetResult(entry);
    entry.lastReadAt = Date.now();
  }

  invalidate(status: FileStatus): void {
    this.entries.delete(inodeKey(status));
  }

  /** For callers without a file status: the file is gone or was replaced. */
  invalidateByPath(absolutePath: string): boolean {
    const wanted = path.resolve(absolutePath);
    let removed = false;
    for (const [key, entry] of this.entries) {
      if (entry.realPath !== absolutePath && path.resolve(entry.realPath) !== wanted) continue;
      this.entries.delete(key);
      removed = true;
    }
    return removed;
  }

  /** The read's result has left the history, so it can't be pointed to any more. */
  markReadEvictedFromHistory(status: FileStatus): void {
    const entry = this.entries.get(inodeKey(status));
    if (entry) forgetResult(entry);
  }

  /** Only a part of the read's result has come into the history. */
  markReadCut(status: FileStatus): void {
    const entry = this.entries.get(inodeKey(status));
    if (!entry) return;
    entry.wasReadWhole = false;
    forgetResult(entry);
    entry.seenLines = [];
  }

  /** A summary has taken the place of the history. */
  markAllReadsEvictedFromHistory(): void {
    for (const entry of this.entries.values()) forgetResult(entry);
  }

  evictNotAccessedSince(minutes: number): number {
    if (!Number.isFinite(minutes) || minutes < 1) return 0;
    const threshold = Date.now() - minutes * 60_000;
    let evicted = 0;
    for (const [key, entry] of this.entries) {
      if (entry.lastReadAt === undefined || entry.lastReadAt >= threshold) continue;
      this.entries.delete(key);
      evicted++;
    }
    return evicted;
  }

  /** What another one knows counts here too, from now on for each by itself. */
  takeOver(other: FileReadCache): void {
    for (const [key, entry] of other.entries) {
      this.entries.delete(key);
      this.evictLeastRecent();
      this.entries.set(key, { ...entry });
    }
  }

  clear(): void {
    this.entries.clear();
  }

  private evictLeastRecent(): void {
    if (this.entries.size < MAX_ENTRIES) return;
    const oldest = this.entries.keys().next();
    if (!oldest.done) this.entries.delete(oldest.value);
  }
}

function forgetResult(entry: FileReadEntry): void {
  entry.isCacheable = false;
  entry.beginning = undefined;
}

function findBeginning({ full, isPlain, seenLines }: ReadOptions): Beginning | undefined {
  if (full || !isPlain || !seenLines) return undefined;
  const [[start, end] = [0, 0], ...others] = joinRanges(seenLines.ranges);
  // Of a line that was cut, the model may want the rest.
  return start === 0 && end > 0 && others.length === 0
    ? { lines: end, total: seenLines.total }
    : undefined;
}

function joinRanges(ranges: readonly LineRange[]): LineRange[] {
  const joined: LineRange[] = [];
  for (const [start, end] of ranges.toSorted((one, other) => one[0] - other[0])) {
    const last = joined.at(-1);
    if (last && start <= last[1]) joined[joined.length - 1] = [last[0], Math.max(last[1], end)];
    else joined.push([start, end]);
  }
  return joined;
}

function hasIdentity(status: FileStatus): boolean {
  return BigInt(status.ino) !== 0n;
}

/** A status in numbers has fractions of a millisecond, one in `bigint` hasn't. */
function modificationTime(status: FileStatus): number {
  return Math.floor(Number(status.mtimeMs));
}

function inodeKey(status: FileStatus): string {
  return `${status.dev}:${status.ino}`;
}

/** A subagent has its own: it has not seen what the session has read. */
export const getFileReadCache = keepForConfig(() => new FileReadCache());
