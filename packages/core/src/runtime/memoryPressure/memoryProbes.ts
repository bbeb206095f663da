/*
 * Gathers numbers for memory diagnostics: V8's heap figures, counts of active handles or requests,
 * and the resident memory of this process with its descendants. The counts turn failures into 0
 * and a debug line, whereas the tree probe rejects and leaves the failure to its caller. The tree
 * comes from one `ps` listing that is parsed into rows and then walked from the root process down.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { HeapInfo } from 'node:v8';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';

/** Bytes, but for the two numbers of contexts. */
export interface HeapStats {
  heapSizeLimit: number;
  totalHeapSize: number;
  usedHeapSize: number;
  mallocedMemory: number;
  peakMallocedMemory: number;
  detachedContexts: number;
  nativeContexts: number;
}

export function mapHeapStats(heap: HeapInfo): HeapStats {
  return {
    heapSizeLimit: heap.heap_size_limit,
    totalHeapSize: heap.total_heap_size,
    usedHeapSize: heap.used_heap_size,
    mallocedMemory: heap.malloced_memory,
    peakMallocedMemory: heap.peak_malloced_memory,
    detachedContexts: heap.number_of_detached_contexts,
    nativeContexts: heap.number_of_native_contexts,
  };
}

/** Counts what the runtime keeps alive, by one of its undocumented calls. */
export function getProcessInternalCount(
  probe: string,
  callName: '_getActiveHandles' | '_getActiveRequests',
  replacement?: () => number,
  onFailure?: () => void,
): number {
  // The 0 looks like a true count of none, so `onFailure` is how a caller can tell them apart.
  const fail = (reason: string) => {
    onFailure?.();
    debugLogger.debug(`Memory probe "${probe}" failed: ${reason}`);
    return 0;
  };
  try {
    if (replacement) return replacement();
    const call: unknown = Reflect.get(process, callName);
    if (typeof call !== 'function') return fail(`${callName} is unavailable`);
    const items: unknown = call.call(process);
    if (Array.isArray(items)) return items.length;
    return fail(`${callName} returned a non-array result`);
  } catch (error) {
    return fail(getErrorMessage(error));
  }
}

/** Resident memory in bytes. */
export interface ProcessTreeMemoryUsage {
  rootPid: number;
  processCount: number;
  rootRSS: number;
  treeRSS: number;
}

export async function collectProcessTreeMemoryUsage(
  platform: string = process.platform,
): Promise<ProcessTreeMemoryUsage> {
  // In an async function this becomes a rejection, before any process is started.
  if (platform === 'win32') throw new Error('process tree RSS probe is unavailable on win32');
  // The `=` after each column name suppresses the header line. `ps` gives RSS in KiB.
  const { stdout } = await promisify(execFile)('ps', ['-axo', 'pid=,ppid=,rss='], {
    maxBuffer: 1024 * 1024,
    timeout: 5_000,
  });
  return sumProcessTree(parsePsRows(stdout), process.pid);
}

interface PsRow {
  pid: number;
  parent: number;
  kibibytes: number;
}

export function parsePsRows(output: string): PsRow[] {
  return output.split('\n').flatMap(line => {
    // Lines that are not three whole numbers are dropped, such as the empty one after the last
    // line break.
    const match = /^\s*(\d+)\s+(\d+)\s+(\d+)\s*$/.exec(line);
    if (!match) return [];
    return [{ pid: Number(match[1]), parent: Number(match[2]), kibibytes: Number(match[3]) }];
  });
}

export function sumProcessTree(rows: readonly PsRow[], rootPid: number): ProcessTreeMemoryUsage {
  // If a process is listed twice, its last row wins and it is counted once.
  const byPid = new Map(rows.map(row => [row.pid, row]));
  const children = new Map<number, number[]>();
  for (const { pid, parent } of byPid.values()) {
    children.set(parent, [...(children.get(parent) ?? []), pid]);
  }
  const usage = { rootPid, processCount: 0, rootRSS: 0, treeRSS: 0 };
  // A set also ends the walk when the rows form a circle of parents. If the root has no row, its
  // own share stays 0 but its children are still summed.
  const reached = new Set([rootPid]);
  for (const pid of reached) {
    const row = byPid.get(pid);
    if (row) {
      usage.processCount++;
      usage.treeRSS += row.kibibytes * 1024;
      if (pid === rootPid) usage.rootRSS = row.kibibytes * 1024;
    }
    // A set that grows while it is walked gives the new members too, each once.
    for (const child of children.get(pid) ?? []) reached.add(child);
  }
  return usage;
}

const debugLogger = createDebugLogger('MEMORY_PRESSURE');
