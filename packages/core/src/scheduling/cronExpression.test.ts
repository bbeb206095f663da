/*
 * Compares the search for the next fire with a second cron library, and checks the repeated hour,
 * refused input and wording against fixed cases. Zones are set through `TZ`, which Node.js applies
 * to local dates, and are put back after each test.
 */
import { Cron } from 'croner';
import { afterEach, expect, test, vi } from 'vitest';
import { humanReadableCron, matches, nextFireTime, parseCron } from './cronExpression.ts';

afterEach(() => void vi.unstubAllEnvs());

test.each(['Europe/Berlin', 'America/New_York', 'Pacific/Auckland'])(
  'a year of schedules in %s, clock changes included, is that of another library',
  zone => {
    vi.stubEnv('TZ', zone);
    const expressions = [
      '*/7 * * * *',
      '0 9 * * 1-5',
      '30 4 1,15 * 5',
      '0 12 29 2 *',
      '15 */6 * * sun',
      '0 0 1 1 *',
      '5-50/15 8-17 * jan-mar mon',
      '59 23 31 * *',
    ];
    for (const expression of expressions) {
      const other = new Cron(expression, { timezone: zone });
      // Steps of 13 days give 29 starts for each expression, and the time of day moves along: day
      // 26 starts at 02:26:30.
      for (let day = 0; day < 365; day += 13) {
        const start = new Date(2026, 0, 1 + day, day % 24, day % 60, 30);
        const expected = other.nextRun(start);
        // The expression stands in both arrays only so that a failure names it.
        expect([expression, nextFireTime(expression, start)]).toEqual([expression, expected]);
      }
    }
  },
);

test('an hour that the clock repeats has a fixed time only once', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  // Berlin leaves summer time at 01:00 UTC on this day, so both moments read 02:30 on the clock.
  const first = new Date('2026-10-25T00:30:00Z');
  const second = new Date('2026-10-25T01:30:00Z');
  expect([first.getHours(), second.getHours()]).toEqual([2, 2]);
  expect([first, second].map(date => matches('30 2 * * *', date))).toEqual([true, false]);
  expect([first, second].map(date => matches('30 * * * *', date))).toEqual([true, true]);
});

test.each([
  ['0 9 * *', 'needs five fields'],
  ['61 * * * *', '"61" is no minute'],
  ['0 17-9 * * *', '"17-9" is no hour'],
  ['*/0 * * * *', '"*/0" is no minute'],
  ['0 0 31 2 *', 'never comes'],
])('%s is refused', (expression, reason) => {
  expect(() => parseCron(expression)).toThrow(reason);
});

test.each([
  ['0 9 * * *', 'every day at 09:00'],
  ['*/5 * * * *', 'every 5 minutes'],
  ['30 18 * * 1-5', 'on weekdays at 18:30'],
  ['0 8 * * mon', 'every Monday at 08:00'],
  ['15 * * * *', 'every hour at minute 15'],
  ['0 9 1 * *', '0 9 1 * *'],
  ['*/90 * * * *', '*/90 * * * *'],
  ['*/25 * * * *', '*/25 * * * *'],
  ['0 */5 * * *', '0 */5 * * *'],
  ['0 */6 * * *', 'every 6 hours'],
  ['30 15 24 12 *', 'every year on 24 December at 15:30'],
])('%s reads as "%s"', (expression, text) => {
  expect(humanReadableCron(expression)).toBe(text);
});
