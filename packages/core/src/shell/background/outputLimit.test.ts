/*
 * Judges pairs of written bytes and free bytes without touching a disk; a row without a reason
 * expects that the command may go on.
 */
import { expect, test } from 'vitest';
import { judgeOutputSize } from './outputLimit.ts';

const MB = 1024 ** 2;
const GB = 1024 ** 3;

test.each([
  ['much room', 4 * GB, 60 * GB, undefined],
  ['too much for any disk', 6 * GB, 60 * GB, 'grown over 5GB'],
  ['more written than is left', 31 * MB, 29 * MB, 'its output of 31MB was filling the disk'],
  ['as much left as was written', 30 * MB, 30 * MB, undefined],
  ['more written than is left, but enough', 4 * GB, 2 * GB, undefined],
  ['a disk that something else has filled', 3 * MB, 0, undefined],
])('%s', (_, size, freeBytes, reason) => {
  // 4 GB written with 2 GB free passes, since the bar is min(4 GB, 1 GB).
  const verdict = judgeOutputSize(size, freeBytes);
  if (reason) expect(verdict).toContain(reason);
  else expect(verdict).toBeUndefined();
});
