/*
 * Feeds hand-written listings to the parser, to the walk from parents to children, and to the
 * memory of groups that rests on that walk. No real process is queried. The last test gives one
 * `KnownGroups` several tables in a row, and each result depends on what the look before it has
 * kept.
 */
import { expect, test } from 'vitest';
import { KnownGroups } from './knownGroups.ts';
import { collectOwnership, type ProcessTable, parseProcessTable } from './processTable.ts';

// On Linux a `Z` counts as ended only with exactly one thread; with 3, or with no count, it is
// taken as living. Elsewhere `Z` alone is enough.
test.each([
  ['linux', '5 1 5 Z 1', true],
  ['linux', '5 1 5 Z 3', false],
  ['linux', '5 1 5 Z', false],
  ['darwin', '5 1 5 Z+', true],
  ['darwin', '5 1 5 Ss', false],
  ['linux', '  5   1 5 X', true],
  ['linux', '5 1 5', false],
] as const)('%s: "%s" has ended: %s', (platform, line, terminal) => {
  // The heading doesn't match the pattern and process 0 is refused, so only process 5 is left.
  const { rowsByPid } = parseProcessTable(`PID PPID PGID STAT\n${line}\n0 0 0 S\n`, platform);
  expect([...rowsByPid]).toEqual([[5, { pgid: 5, terminal }]]);
});

test('a listing without processes is no table', () => {
  expect(() => parseProcessTable('PID PPID\n')).toThrow(
    'process-table query returned no parseable rows',
  );
});

test('the walk follows children into their own groups, and ends somewhere', () => {
  // 11 stays in the group of 10, while 12 and 13 lead their own. 20 descends from none of them.
  const table = parseProcessTable('10 1 10 S\n11 10 10 S\n12 11 12 S\n13 12 13 S\n20 1 20 S');
  expect(collectOwnership(table, 10)).toEqual({
    groups: new Set([10, 12, 13]),
    rootIsGroupLeader: true,
    rootSeen: true,
    truncated: false,
  });
  expect(collectOwnership(table, 11)).toMatchObject({ rootIsGroupLeader: false });
  // Processes 2 to 71, each started by the one before. At depth 64 the walk stands at 66, which
  // still has a child, so depth cuts it short long before the number of visits could.
  const chain = Array.from({ length: 70 }, (_, n) => `${n + 2} ${n + 1} 2 S`).join('\n');
  expect(collectOwnership(parseProcessTable(chain), 2).truncated).toBe(true);
});

/** Each row: process, parent, group, start. */
function createTable(...rows: Array<[number, number, number, number]>): ProcessTable {
  const childrenByParent = new Map<number, number[]>();
  for (const [pid, parent] of rows) {
    childrenByParent.set(parent, [...(childrenByParent.get(parent) ?? []), pid]);
  }
  const rowsByPid = new Map(
    rows.map(([pid, , pgid, startedAt]) => [pid, { pgid, terminal: false, startedAt }]),
  );
  return { rowsByPid, childrenByParent };
}

test('groups stay known without their parent, and are forgotten when others have their number', () => {
  const known = new KnownGroups(100);
  known.update(createTable([100, 1, 100, 5], [300, 100, 300, 6], [120, 300, 120, 7]));
  expect(known.inOrderOfEnd()).toEqual([300, 120, 100]);
  // The agent has ended, the one that it started has started another one.
  known.update(createTable([300, 1, 300, 6], [400, 300, 400, 20], [120, 1, 120, 7]), true);
  // 120 has lost its parent and is found only because its group was known; 400 is new, reached
  // through 300.
  expect(known.inOrderOfEnd()).toEqual([400, 300, 120]);
  // The numbers 300 and 100 were given to programs that have nothing to do with it.
  const strangers: Parameters<typeof createTable> = [
    [300, 1, 300, 30],
    [100, 1, 100, 31],
  ];
  // 300 now starts at 30, after the 6 that was remembered, so it is dropped. 100 was already
  // forgotten, and a child that has ended is no place to begin.
  known.update(createTable(...strangers, [400, 1, 400, 20], [120, 1, 120, 7]), true);
  expect(known.inOrderOfEnd()).toEqual([400, 120]);
  // This process itself is never among them.
  known.update(createTable([400, 1, process.pid, 20], [process.pid, 400, process.pid, 1]));
  expect(known.size).toBe(0);
});
