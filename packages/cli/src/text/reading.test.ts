import { expect, onTestFinished, test, vi } from 'vitest';
import { Reading } from './reading.ts';

test.each<[what: string, parts: Array<[start: number, end: number]>, ledTo: number | undefined]>([
  ['only its beginning', [[0, 10]], 10],
  ['only its end', [[20, 30]], 0],
  [
    'a jump to the end',
    [
      [0, 10],
      [20, 30],
    ],
    10,
  ],
  [
    'the gap after a jump',
    [
      [0, 10],
      [20, 30],
      [10, 20],
    ],
    undefined,
  ],
  [
    'a way back through all of it',
    [
      [20, 30],
      [12, 22],
      [2, 12],
      [0, 10],
    ],
    undefined,
  ],
  [
    'two gaps of which one is closed',
    [
      [0, 5],
      [8, 12],
      [20, 30],
      [4, 9],
    ],
    12,
  ],
])('a text of 30 rows of which %s was seen', (_what, parts, ledTo) => {
  const reading = new Reading();
  const showFrom = vi.fn();
  const part = { layout: '', length: 30, showFrom };
  for (const [start, end] of parts) reading.noteShown({ ...part, start, end });
  expect(reading.takesYes()).toBe(ledTo === undefined);
  expect(showFrom.mock.calls).toEqual(ledTo === undefined ? [] : [[ledTo]]);
  // In a window of another width all rows are other ones.
  reading.noteShown({ ...part, layout: 'narrow', start: 20, end: 30 });
  expect(reading.takesYes()).toBe(false);
});

test.each([
  ['nothing', true],
  ['only a part', false],
])('a yes just after a larger window does not count where %s was in sight', (_what, isHidden) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const reading = new Reading();
  const part = { layout: '', length: 30, start: 0, showFrom: () => {} };
  if (isHidden) reading.noteHidden();
  else reading.noteShown({ ...part, end: 10 });
  reading.noteShown({ ...part, end: 30 });
  expect(reading.takesYes()).toBe(false);
  vi.advanceTimersByTime(1_000);
  expect(reading.takesYes()).toBe(true);
  // All of it is known by now, whatever the window does.
  reading.noteShown({ ...part, end: 20 });
  expect(reading.takesYes()).toBe(true);
});
