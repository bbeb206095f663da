import { getHeapTargetMb } from '@tarn-code/core/runtime/heapLimit';
import { afterEach, expect, test, vi } from 'vitest';
import { getHeapRelaunchArgs } from './relaunch.ts';

const GIB = 2 ** 30;

afterEach(() => vi.unstubAllEnvs());

test.each([
  ['a plain machine', 8, undefined, 2, '--max-old-space-size=4096'],
  ['no limit, told as zero', 8, 0, 2, '--max-old-space-size=4096'],
  ['no limit, told as a huge number', 8, 2 ** 34, 2, '--max-old-space-size=4096'],
  ['a small container on a large machine', 64, 2, 2, undefined],
  ['a container with some room', 64, 12, 4, '--max-old-space-size=6144'],
  ['enough heap already', 8, undefined, 4, undefined],
])('%s', (_name, total, constrained, heap, expected) => {
  const target = getHeapTargetMb(total * GIB, constrained && constrained * GIB);
  expect(getHeapRelaunchArgs(false, heap * GIB, target)[0]).toBe(expected);
  vi.stubEnv('TARN_CODE_NO_RELAUNCH', '1');
  expect(getHeapRelaunchArgs(false, heap * GIB, target)).toEqual([]);
});
