/*
 * Checks, for made-up machines, which heap option a child gets beside the heap its parent already
 * has. Memory and the parent's heap are given in GiB, the limit in bytes.
 */
import { getHeapTargetMb } from '@tarn-code/core/runtime/heapLimit';
import { expect, test } from 'vitest';
import { chooseMemoryArgs } from './childLaunch.ts';

const GIB = 2 ** 30;

test.each([
  ['a phone without a limit', 8, 2 ** 64, 2, '--max-old-space-size=4096'],
  ['a large machine', 64, undefined, 2, '--max-old-space-size=16384'],
  ['a container', 64, 4 * GIB, 1, '--max-old-space-size=2048'],
  ['a parent with more', 64, 4 * GIB, 4, '--expose-gc'],
])('%s', (_name, memory, limit, ownHeap, expected) => {
  const memoryArguments = chooseMemoryArgs(getHeapTargetMb(memory * GIB, limit), ownHeap * GIB);
  expect(memoryArguments[0]).toBe(expected);
  // For the parent with more this is also the first argument: 2048 MB is not above its own 4096,
  // so no heap option is added.
  expect(memoryArguments.at(-1)).toBe('--expose-gc');
});
