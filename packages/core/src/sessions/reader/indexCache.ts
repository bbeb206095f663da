// Clients ask for one page of a transcript after the other. The index that all of them need is kept
// for a while.
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { TranscriptIndex } from './transcriptIndex.ts';

const INDEX_CACHE_MAX_ENTRIES = 8;
const INDEX_CACHE_MAX_BYTES = 64 * 1024 * 1024;
const INDEX_CACHE_TTL_MS = 10 * 60 * 1000;

interface CacheEntry {
  value: TranscriptIndex;
  /** How much memory it takes, by estimate. */
  byteSize: number;
  expiresAt: number;
}

/** Least recently used first. */
const cache = new Map<string, CacheEntry>();

export type CachedVersion = Pick<
  TranscriptIndex,
  'filePath' | 'fileIdentity' | 'snapshotSize' | 'lastUpdated'
>;

export function getCachedIndex(version: CachedVersion): TranscriptIndex | undefined {
  pruneCache();
  const key = makeCacheKey(version);
  const entry = cache.get(key);
  if (!entry) return undefined;
  cache.delete(key);
  cache.set(key, entry);
  return entry.value;
}

/** Keeps the index of a transcript that is being paged through. The longest unused ones go for it. */
export function putIndexInCache(index: TranscriptIndex): void {
  const byteSize = estimateIndexCacheBytes(index);
  if (byteSize > INDEX_CACHE_MAX_BYTES) return;
  cache.set(makeCacheKey(index), createEntry(index, byteSize));
  pruneCache();
}

/** Keeps an index that may not be needed again, if there is room. No other index has to go for it. */
export function offerFreshIndexToCache(index: TranscriptIndex): void {
  pruneCache();
  const key = makeCacheKey(index);
  if (cache.has(key)) return;
  const byteSize = estimateIndexCacheBytes(index);
  const hasRoom =
    getCachedBytes() + byteSize <= INDEX_CACHE_MAX_BYTES && cache.size < INDEX_CACHE_MAX_ENTRIES;
  if (!hasRoom) {
    logger.debug(`fresh index cache offer skipped ${key} byteSize=${byteSize}`);
    return;
  }
  cache.set(key, createEntry(index, byteSize));
}

function createEntry(value: TranscriptIndex, byteSize: number): CacheEntry {
  return { value, byteSize, expiresAt: Date.now() + INDEX_CACHE_TTL_MS };
}

export function pruneCache(now: number = Date.now()): void {
  for (const [key, { expiresAt }] of cache) {
    if (expiresAt <= now) remove(key, 'expired');
  }
  while (cache.size > INDEX_CACHE_MAX_ENTRIES) removeOldest('evicted LRU');
  while (getCachedBytes() > INDEX_CACHE_MAX_BYTES) removeOldest('evicted by byte budget');
}

function removeOldest(reason: string): void {
  const [oldest] = cache.keys();
  if (oldest !== undefined) remove(oldest, reason);
}

function remove(key: string, reason: string): void {
  cache.delete(key);
  logger.debug(`index cache ${reason} ${key}`);
}

function makeCacheKey(version: CachedVersion): string {
  const { filePath, fileIdentity, snapshotSize, lastUpdated } = version;
  return `${filePath}|${fileIdentity.dev}:${fileIdentity.ino}|${snapshotSize}|${lastUpdated}`;
}

function getCachedBytes(): number {
  return [...cache.values()].reduce((sum, { byteSize }) => sum + byteSize, 0);
}

function estimateIndexCacheBytes({ byUuid, replayUuids }: TranscriptIndex): number {
  return byUuid.size * ENTRY_BYTES + replayUuids.length * POINTER_BYTES;
}

/** Two ids, an object with its members, a segment and a place in the map. */
const ENTRY_BYTES = 400;
const POINTER_BYTES = 8;

const logger = createDebugLogger('TRANSCRIPT_READER');
