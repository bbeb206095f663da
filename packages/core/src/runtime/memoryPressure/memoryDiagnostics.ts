/** What this process keeps in its memory, read piece by piece: a part that fails spoils no other. */
import { setTimeout as sleep } from 'node:timers/promises';
import { getHeapSpaceStatistics, getHeapStatistics } from 'node:v8';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getProcessInternalCount, type HeapStats, mapHeapStats } from './memoryProbes.ts';

export interface MemoryDiagnostics {
  /** ISO 8601. */
  generatedAt: string;
  process: {
    pid: number;
    runtimeVersion: string;
    platform: string;
    arch: string;
    uptimeSeconds: number;
  };
  /** Bytes, like everything below. */
  memory: NodeJS.MemoryUsage;
  /**
   * Left out altogether, not set to undefined, when the read fails.
   */
  heapStatistics?: HeapStats;
  heapSpaces: HeapSpace[];
  /** The statistics could not be read. */
  unavailable: boolean;
  activeHandles: InternalCount;
  activeRequests: InternalCount;
}

export interface HeapSpace {
  name: string;
  used: number;
  size: number;
}

/**
 * A count means something only while `unavailable` is false.
 */
export interface InternalCount {
  count: number;
  unavailable: boolean;
}

export interface MemorySample extends NodeJS.MemoryUsage {
  /** From 1 on. */
  index: number;
  /** ISO 8601. */
  timestamp: string;
}

export function getMemoryDiagnostics(): MemoryDiagnostics {
  // Read once, ahead of the object, so that the optional field and `unavailable` describe the same
  // attempt.
  const heapStatistics = readOr(() => mapHeapStats(getHeapStatistics()), undefined);
  return {
    generatedAt: new Date().toISOString(),
    process: {
      pid: process.pid,
      runtimeVersion: process.version,
      platform: process.platform,
      arch: process.arch,
      uptimeSeconds: Math.round(process.uptime()),
    },
    memory: readOr(() => process.memoryUsage(), NO_MEMORY),
    ...(heapStatistics && { heapStatistics }),
    heapSpaces: readOr(readHeapSpaces, []),
    unavailable: heapStatistics === undefined,
    activeHandles: countProcessInternals('_getActiveHandles'),
    activeRequests: countProcessInternals('_getActiveRequests'),
  };
}

export function countProcessInternals(
  accessor: '_getActiveHandles' | '_getActiveRequests',
): InternalCount {
  let isKnown = true;
  // The probe reports trouble through the callback and still returns a number, so the flag has to
  // travel with the count.
  const count = getProcessInternalCount(accessor, accessor, undefined, () => {
    isKnown = false;
  });
  return { count, unavailable: !isKnown };
}

/**
 * The clock, the memory reader and the wait can be replaced, which lets a caller take samples
 * without real delays.
 */
export interface SampleOptions {
  sampleCount?: number;
  intervalMs?: number;
  signal?: AbortSignal;
  now?: () => Date;
  readMemory?: () => NodeJS.MemoryUsage;
  wait?: (ms: number, signal?: AbortSignal) => Promise<unknown>;
}

/** Fewer than asked for when the signal ends it. */
export async function collectMemoryPressureSamples({
  sampleCount = 3,
  intervalMs = 1_000,
  signal,
  now = () => new Date(),
  readMemory = () => process.memoryUsage(),
  wait = waitUntilAborted,
}: SampleOptions = {}): Promise<MemorySample[]> {
  // Whole numbers from 1 to 20: 2.7 gives 2, 50 gives 20, and 0, NaN or a negative number gives 1.
  const count = Math.min(MAX_SAMPLES, Math.max(1, Math.trunc(sampleCount) || 1));
  const samples: MemorySample[] = [];
  // A signal that is already aborted yields an empty list, even though the count is at least 1.
  for (let index = 1; index <= count && !signal?.aborted; index++) {
    samples.push({ ...readMemory(), index, timestamp: now().toISOString() });
    // No wait follows the last sample, so three samples at 1,000 ms take about two seconds. The
    // signal is checked again because it may have been aborted while the sample was taken.
    if (index < count && !signal?.aborted) await wait(intervalMs, signal);
  }
  return samples;
}

export const MAX_SAMPLES = 20;

async function waitUntilAborted(ms: number, signal?: AbortSignal): Promise<void> {
  // An abort rejects the sleep. Swallowing that lets the loop see the aborted signal and return
  // the samples it already has.
  await sleep(ms, undefined, signal ? { signal } : {}).catch(() => {});
}

/** The latest measurements of a session. */
export class RuntimeSamples {
  /**
   * Replaced as a whole and never changed in place, so a list handed out by `get` stays as it was.
   */
  private samples: readonly MemorySample[] = [];

  get(): readonly MemorySample[] {
    return this.samples;
  }

  add(): void {
    const usage = readOr(() => process.memoryUsage(), undefined);
    // A failed read adds nothing: a sample of zeros would look like a sudden drop in memory.
    if (!usage) return;
    const sample = { ...usage, index: 0, timestamp: new Date().toISOString() };
    // With 20 samples held, the new one makes 21 and the slice drops the oldest.
    const latest = [...this.samples, sample].slice(-MAX_SAMPLES);
    // Numbers are given anew after each addition, so the index is a place in the present list and
    // no lasting identity: what was 2 becomes 1 once the oldest has gone. The 0 set above never
    // gets out.
    this.samples = latest.map((each, place) => ({ ...each, index: place + 1 }));
  }

  reset(): void {
    this.samples = [];
  }
}

/** Writes down what a process held whose memory runs out. */
export class MemoryDiagnosticsDumper {
  private dumpedAt: number | undefined;

  /** One record now and then: a process in need has no room for more. */
  dump(now = Date.now()): boolean {
    // The first call always writes, since undefined means that nothing has been written yet. After
    // that, a call within 600,000 ms returns false and leaves the time as it was, so refused calls
    // don't prolong the pause.
    if (this.dumpedAt !== undefined && now - this.dumpedAt < DUMP_INTERVAL_MS) return false;
    this.dumpedAt = now;
    debugLogger.warn('Memory is running out:', JSON.stringify(getMemoryDiagnostics()));
    return true;
  }

  /**
   * Lets the next call write at once, whatever is left of the interval.
   */
  reset(): void {
    this.dumpedAt = undefined;
  }
}

const DUMP_INTERVAL_MS = 10 * 60 * 1_000;

function readHeapSpaces(): HeapSpace[] {
  return getHeapSpaceStatistics().map(space => ({
    name: space.space_name,
    used: space.space_used_size,
    size: space.space_size,
  }));
}

/**
 * The fallback is returned as it is, so callers choose one that readers can tell from a
 * measurement or can do without.
 */
function readOr<Value>(read: () => Value, otherwise: Value): Value {
  try {
    return read();
  } catch (error) {
    debugLogger.debug('A memory probe failed:', error);
    return otherwise;
  }
}

/**
 * Stands in for a failed read, because `memory` is a required field.
 */
const NO_MEMORY = { rss: 0, heapTotal: 0, heapUsed: 0, external: 0, arrayBuffers: 0 };
const debugLogger = createDebugLogger('MEMORY_PRESSURE');
