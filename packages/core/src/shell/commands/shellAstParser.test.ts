/*
 * Checks that parsing survives a leaping wall clock when little processor time is spent.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { parseShellCommand } from './shellAstParser.ts';

test('only work counts, not the time for which a busy machine lets the process wait', async () => {
  let now = 0;
  // Readings of 1000, then 2000 pass the end at 1500.
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 1_000));
  onTestFinished(() => void vi.restoreAllMocks());
  const tree = await parseShellCommand('git add a; '.repeat(200));
  expect(tree.rootNode.namedChildCount).toBe(200);
  tree.delete();
});
