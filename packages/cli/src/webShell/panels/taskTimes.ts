/** When a task comes, as people say it. What fits none of these is a line of five fields. */
export interface TaskTime {
  rhythm: 'once' | 'hourly' | 'daily' | 'weekdays' | 'weekly' | 'other';
  /** "2026-12-24", for what comes once. */
  date: string;
  /** "09:00" */
  time: string;
  /** 0 is Sunday. */
  weekday: number;
  /** Minute, hour, day of the month, month, day of the week. */
  cron: string;
}

/** The line by which the daemon knows it: "0 9 * * 1-5". */
export function writeCron({ rhythm, date, time, weekday, cron }: TaskTime): string {
  const [hour, minute] = time.split(':').map(Number);
  const [, month, day] = date.split('-').map(Number);
  const days = {
    once: `${hour} ${day} ${month} *`,
    hourly: '* * * *',
    daily: `${hour} * * *`,
    weekdays: `${hour} * * 1-5`,
    weekly: `${hour} * * ${weekday}`,
  };
  return rhythm === 'other' ? cron.trim() : `${minute} ${days[rhythm]}`;
}

/** `nextFireAt` gives the year of what comes once, which its line doesn't tell. */
export function readTaskTime(
  { cron, recurring, nextFireAt }: { cron: string; recurring: boolean; nextFireAt?: number },
  now = new Date(),
): TaskTime {
  const start: TaskTime = {
    rhythm: 'other',
    date: toDateText(new Date(nextFireAt ?? now)),
    time: '09:00',
    weekday: 1,
    cron,
  };
  const [minute = '', hour = '', day, month, weekday = ''] = cron.trim().split(/\s+/);
  const time = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`;
  if (!/^\d+$/.test(minute)) return start;
  const isEachDay = day === '*' && month === '*';
  if (hour === '*') {
    const isHourly = recurring && isEachDay && weekday === '*';
    return isHourly ? { ...start, rhythm: 'hourly', time: `00:${time.slice(-2)}` } : start;
  }
  if (!/^\d+$/.test(hour)) return start;
  if (!recurring) {
    const isDate = /^\d+ \d+ \*$/.test(`${day} ${month} ${weekday}`);
    return isDate ? { ...start, rhythm: 'once', time } : start;
  }
  if (!isEachDay) return start;
  if (weekday === '*') return { ...start, rhythm: 'daily', time };
  if (weekday === '1-5') return { ...start, rhythm: 'weekdays', time };
  return /^[0-6]$/.test(weekday)
    ? { ...start, rhythm: 'weekly', time, weekday: Number(weekday) }
    : start;
}

/** By the clock on the wall: `toISOString` would tell another day in the evening. */
export function toDateText(date: Date): string {
  const [month, day] = [date.getMonth() + 1, date.getDate()].map(part =>
    String(part).padStart(2, '0'),
  );
  return `${date.getFullYear()}-${month}-${day}`;
}
