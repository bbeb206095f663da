import { statfsSync, statSync } from 'node:fs';
import { formatByteSize } from '../../files/content/downloadedContent.ts';

/**
 * Looks each second whether a command in the background, which may never end writing, is about to fill
 * the disk. Then calls `stop`, again and again until the watch is ended by the function that it gives.
 */
export function watchOutputSize(
  outputPath: string,
  stop: (reason: Error) => void,
  maxBytes: number = MAX_OUTPUT_BYTES,
): () => void {
  const watch = setInterval(() => {
    const size = statSync(outputPath, { throwIfNoEntry: false })?.size ?? 0;
    const reason = judgeOutputSize(size, readFreeBytes(outputPath), maxBytes);
    if (reason) stop(new Error(reason));
  }, 1_000).unref();
  return () => clearInterval(watch);
}

/** Why the command has to end, if it has to. */
export function judgeOutputSize(
  size: number,
  freeBytes: number,
  maxBytes: number = MAX_OUTPUT_BYTES,
): string | undefined {
  if (size > maxBytes) {
    return `Ended because its output has grown over ${formatByteSize(maxBytes)}`;
  }
  // A command that has written little is not the one that fills the disk.
  if (size < HARMLESS_BYTES || freeBytes >= Math.min(size, KEPT_FREE_BYTES)) return undefined;
  return `Ended because its output of ${formatByteSize(size)} was filling the disk, which has ${formatByteSize(freeBytes)} left`;
}

function readFreeBytes(path: string): number {
  try {
    const { bavail, bsize } = statfsSync(path);
    return bavail * bsize;
  } catch {
    // Some file systems don't tell. The size is limited there all the same.
    return Number.POSITIVE_INFINITY;
  }
}

const MAX_OUTPUT_BYTES = 5 * 1024 ** 3;
const KEPT_FREE_BYTES = 1024 ** 3;
const HARMLESS_BYTES = 16 * 1024 ** 2;
