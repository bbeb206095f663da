/*
 * Checks the insights without asking a model: how streaks are counted, which parts of an answer
 * enter the totals, what the head of an empty session looks like, and whether the installed
 * libraries are those that the page names.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { toLocalDate } from '@tarn-code/core/telemetry/usage/usageDays';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { aggregateFacetsData } from './facets.ts';
import { LIBRARIES } from './insightPage.ts';
import { calculateStreaks } from './insightStreaks.ts';
import { formatRecordsForAnalysis } from './sessionDigest.ts';

/**
 * Month 2 is March. Noon keeps the date right when the clocks shift by an hour.
 */
const TODAY = new Date(2026, 2, 30, 12);
const ago = (days: number) => toLocalDate(new Date(2026, 2, 30 - days, 12));

// The clocks of many places change on 29 March 2026, and of others on 8 March.
test.each([
  [[], 0, 0],
  [[0, 1, 2], 3, 3],
  [[2, 1, 1, 3], 3, 3],
  [[2, 3], 0, 2],
  [[1, 4], 1, 1],
  [[2, 5], 0, 1],
  [[20, 21, 22, 23, 0], 1, 4],
])('days %j ago: %i in a row now, %i at most', (days, currentStreak, longestStreak) => {
  const dates = days.map(ago);
  // The row 2, 1, 1, 3 has a day twice: a gap of 0 neither lengthens nor breaks the run. The dates
  // must come back in the order given.
  expect(calculateStreaks(dates, TODAY)).toEqual({ currentStreak, longestStreak, dates });
});

test('only what makes sense in the answers of a model is counted', () => {
  // JSON.parse makes __proto__ an ordinary key, while in a literal it would set the prototype.
  const facets = [
    {
      outcome: ' DONE ',
      primary_success: 'none',
      friction_counts: ['slow'],
      goal_categories: JSON.parse('{"__proto__":1,"fix":2,"tests":0,"review":-1,"data":"3"}'),
    },
    { outcome: 'great', primary_success: 'Good_Plan', goal_categories: { fix: 1 } },
  ];
  const totals = aggregateFacetsData(facets);
  // 2 + 1 gives fix 3. Zero, the negative number and the text "3" are dropped. Comparing entries
  // checks the order, too.
  expect(Object.entries(totals.topGoals)).toEqual([
    ['fix', 3],
    ['__proto__', 1],
  ]);
  // "great" is no known outcome and falls back to unclear, while " DONE " matches despite its
  // spaces and capitals.
  expect(totals).toMatchObject({
    friction: {},
    satisfaction: {},
    primarySuccess: { good_plan: 1 },
    outcomes: { done: 1, unclear: 1 },
  });
});

test('a session without records has a head all the same', () => {
  expect(formatRecordsForAnalysis([])).toMatch(
    /^Session: unknown\nDate: \d{4}-\d\d-\d\dT[\d:.]+Z\nDuration: 0 turns\n$/,
  );
});

test.each(LIBRARIES)('a browser takes $file', ({ file, digest }) => {
  const [, name = '', version, path = ''] = /^([^@]+)@([^/]+)\/(.*)$/.exec(file) ?? [];
  const read = (part: string) => readFileSync(join(projectFolder, 'node_modules', name, part));
  // Read from node_modules, so a library updated there fails here until LIBRARIES names its
  // version and digest.
  expect(JSON.parse(read('package.json').toString()).version).toBe(version);
  expect(`sha384-${createHash('sha384').update(read(path)).digest('base64')}`).toBe(digest);
});
