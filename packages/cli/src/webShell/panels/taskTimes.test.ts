/*
 * Reads cron lines into the fields of the form and writes them back, expecting the same line each
 * time, also for those that only "other" can hold.
 */
import { expect, test } from 'vitest';
import { readTaskTime, writeCron } from './taskTimes.ts';

/**
 * Months count from 0, so this is 2 January 2027, 23:05 local time. The "once" row takes its year
 * from here.
 */
const NEXT = new Date(2027, 0, 2, 23, 5).getTime();

test.each([
  ['5 23 2 1 *', false, 'once', { date: '2027-01-02', time: '23:05' }],
  ['5 * * * *', true, 'hourly', { time: '00:05' }],
  ['0 9 * * *', true, 'daily', { time: '09:00' }],
  ['30 8 * * 1-5', true, 'weekdays', { time: '08:30' }],
  ['0 18 * * 0', true, 'weekly', { time: '18:00', weekday: 0 }],
  ['*/15 9-17 * * *', true, 'other', {}],
  ['0 9 1 * *', true, 'other', {}],
  ['0 9 * * 1-5', false, 'other', {}],
  ['5 * 2 1 *', true, 'other', {}],
])(
  '%s, again and again: %s, is "%s" in the form, and the same behind it',
  (cron, recurring, rhythm, more) => {
    const time = readTaskTime({ cron, recurring, nextFireAt: NEXT });
    expect(time).toMatchObject({ rhythm, ...more });
    expect(writeCron(time)).toBe(cron);
  },
);
