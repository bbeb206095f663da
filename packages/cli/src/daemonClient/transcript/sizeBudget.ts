/*
 * Estimates the bytes that a block holds by walking through its value, as a rough figure for a
 * running total and not as an exact heap size.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { DaemonTranscriptBlock } from './transcriptState.ts';

/** About how much memory a block takes. */
export function estimateDaemonTranscriptBlockBytes(block: DaemonTranscriptBlock): number {
  return estimateRetainedBytes(block);
}

/**
 * A string counts two bytes per UTF-16 unit, and a record 64 plus its names and members: { a: 'xy'
 * } gives 64 + 2 + 4 = 70.
 */
export function estimateRetainedBytes(value: unknown, depth = 0): number {
  // Deeper levels count as nothing, which also ends the walk on a cycle.
  if (depth > MAX_CLONE_DEPTH) return 0;
  if (typeof value === 'string') return 2 * value.length;
  if (typeof value === 'number' || typeof value === 'boolean') return 16;
  if (value instanceof Blob) return value.size;
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value.byteLength;
  if (Array.isArray(value)) {
    return value.reduce((sum, each) => sum + estimateRetainedBytes(each, depth + 1), 32);
  }
  if (!isRecord(value)) return 0;
  let sum = 64;
  for (const [name, member] of Object.entries(value)) {
    sum += 2 * name.length + estimateRetainedBytes(member, depth + 1);
  }
  return sum;
}

export const MAX_TEXT_BLOCK_LENGTH = 200_000;
const MAX_CLONE_DEPTH = 12;
