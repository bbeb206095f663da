import { totalmem } from 'node:os';

const MIB = 1_048_576;

/**
 * The heap in MiB that a process of the agent should get: half of the memory it may use. In a
 * container that is less than the machine has, and a larger heap would only bring the killer.
 */
export function getHeapTargetMb(
  totalMemory: number = totalmem(),
  constrainedMemory: number | undefined = process.constrainedMemory?.(),
): number {
  return Math.floor(getUsableMemory(totalMemory, constrainedMemory).bytes / MIB / 2);
}

/** For a program that gets such a heap. */
export function getHeapOptions(heapMb: number): string[] {
  return [`--max-old-space-size=${heapMb}`, `--initial-old-space-size=${FIRST_CLEANUP_MB}`];
}

/**
 * Each small collection lowers the limit at which V8 cleans up the whole heap for the first time. Without one of
 * our own, that comes in the middle of a start, when next to nothing can go yet.
 */
const FIRST_CLEANUP_MB = 64;

export function getUsableMemory(
  totalMemory: number = totalmem(),
  constrainedMemory: number | undefined = process.constrainedMemory?.(),
): { bytes: number; source: 'cgroup' | 'system' } {
  // Without a limit the system reports none, zero or an absurdly large number.
  return constrainedMemory && constrainedMemory < totalMemory
    ? { bytes: constrainedMemory, source: 'cgroup' }
    : { bytes: totalMemory, source: 'system' };
}
