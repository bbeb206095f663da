/*
 * Small hand-written process tables go through readTree into walkDescendants, and numbers that
 * can't be a process go to listDescendantPids.
 */
import { expect, test } from 'vitest';
import {
  listDescendantPids,
  MAX_DEPTH,
  MAX_DESCENDANTS,
  readTree,
  walkDescendants,
} from './mcpProcessTree.ts';

test('nearest first, each once, and neither too deep nor too many', () => {
  const rows = (lines: string[]) => readTree(lines.join('\n'), /^(\d+)\s+(\d+)$/);
  // The header row is skipped, 9 hangs on the unrelated 8, and the row that puts 1 under 4 must
  // not list the root itself.
  expect(walkDescendants(rows(['PID PPID', '2 1', ' 4  2', '3 1', '1 4', '9 8']), 1)).toEqual([
    2, 3, 4,
  ]);
  const chain = rows(Array.from({ length: 40 }, (_, index) => `${index + 2} ${index + 1}`));
  expect(walkDescendants(chain, 1)).toHaveLength(MAX_DEPTH);
  const wide = rows(Array.from({ length: 400 }, (_, index) => `${index + 2} 1`));
  expect(walkDescendants(wide, 1)).toHaveLength(MAX_DESCENDANTS);
});

test.each([0, -1, 1.5])('%s is no process', async pid => {
  expect(await listDescendantPids(pid)).toEqual([]);
});
