import { expect, test } from 'vitest';
import { laterActivityTimestamp, mergeSummaryPrs } from './sessionSummaries.ts';

const pr = (number: number, name: string, more: object = {}) => ({
  number,
  url: `https://git.example/a/${name}/pull/${number}`,
  ...more,
});

test.each([
  ['of two addresses the stored one stays', [pr(5, 'a')], [pr(5, 'b')], [pr(5, 'a')]],
  [
    'the twin that is live as well carries the number',
    [pr(5, 'a'), pr(5, 'b', { state: 'merged' })],
    [pr(5, 'b', { state: 'open' })],
    [pr(5, 'b', { state: 'merged' })],
  ],
  ['new ones follow', [pr(1, 'a')], [pr(2, 'a')], [pr(1, 'a'), pr(2, 'a')]],
])('pull requests: %s', (_name, persisted, live, merged) => {
  expect(mergeSummaryPrs(persisted, live)).toEqual(merged);
});

test('no list has more than 20, and a full one takes no new ones', () => {
  const full = Array.from({ length: 20 }, (_, n) => pr(n + 1, 'a'));
  expect(mergeSummaryPrs(full, [pr(99, 'a')])).toEqual(full);
});

test.each([
  ['2026-01-02', '2026-01-01', '2026-01-02'],
  ['2026-01-01', '2026-01-02', '2026-01-02'],
  ['soon', '2026-01-01', '2026-01-01'],
  ['soon', undefined, 'soon'],
  [undefined, '2026-01-01', '2026-01-01'],
])('of %s and %s the later is %s', (live, persisted, later) => {
  expect(laterActivityTimestamp(live, persisted)).toBe(later);
});
