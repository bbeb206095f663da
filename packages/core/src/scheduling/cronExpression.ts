/** Schedules of five fields: minute, hour, day of the month, month, day of the week; in local time. */

export interface CronFields {
  minutes: ReadonlySet<number>;
  hours: ReadonlySet<number>;
  daysOfMonth: ReadonlySet<number>;
  months: ReadonlySet<number>;
  /** 0 is Sunday. */
  daysOfWeek: ReadonlySet<number>;
  isAnyDayOfMonth: boolean;
  isAnyDayOfWeek: boolean;
}

export class CronExpressionError extends Error {
  override name = 'CronExpressionError';
}

/**
 * Turns each field into the set of its values, so that matching is a mere lookup. Lowercasing lets
 * `MON` pass as `mon`. Input that is malformed, out of range or never due throws here.
 */
export function parseCron(expression: string): CronFields {
  const texts = expression.trim().toLowerCase().split(/\s+/);
  if (texts.length !== FIELDS.length) {
    throw new CronExpressionError(
      `"${expression}" is no schedule: it needs five fields, as in "0 9 * * 1-5" (minute, hour, day of the month, month, day of the week).`,
    );
  }
  // The names follow the order of `FIELDS`; changing one without the other would swap fields
  // without a type error.
  const [minutes, hours, daysOfMonth, months, weekdays] = FIELDS.map((field, index) =>
    parseField(texts[index] ?? '', field),
  ) as [Set<number>, Set<number>, Set<number>, Set<number>, Set<number>];
  // The remainder folds 7 into 0, as `getDay` never returns 7: `5-7` becomes 5, 6 and 0.
  const fields: CronFields = {
    minutes,
    hours,
    daysOfMonth,
    months,
    daysOfWeek: new Set([...weekdays].map(day => day % 7)),
    isAnyDayOfMonth: texts[2]?.startsWith('*') ?? false,
    isAnyDayOfWeek: texts[4]?.startsWith('*') ?? false,
  };
  if (neverComes(fields)) {
    throw new CronExpressionError(
      `"${expression}" never comes: none of its months has such a day.`,
    );
  }
  return fields;
}

/** Whether the schedule names the minute of this date. */
export function matches(expression: string, date: Date): boolean {
  const fields = readFields(expression);
  // A schedule that names all 24 hours goes on through the repeated hour; one with chosen hours
  // skips its second pass.
  return (
    isDayNamed(fields, date) &&
    fields.hours.has(date.getHours()) &&
    fields.minutes.has(date.getMinutes()) &&
    (fields.hours.size === 24 || !isRepeatedHour(date))
  );
}

/** In autumn the clock shows one hour twice. What has a fixed time comes in the first of them. */
function isRepeatedHour(date: Date): boolean {
  // The second pass shows the same hour as the moment 60 minutes before. In Berlin on 25 October
  // 2026, 01:30 UTC and 00:30 UTC both read 02:30.
  return new Date(date.getTime() - 3_600_000).getHours() === date.getHours();
}

/** The start of the next named minute after this date. */
export function nextFireTime(expression: string, start: Date): Date {
  const fields = readFields(expression);
  // Local midnight, moved on by calendar date and not by 24 hours, so days of 23 or 25 hours cause
  // no drift.
  const day = new Date(start.getFullYear(), start.getMonth(), start.getDate());
  // Every fourth year has a 29 February, but for the turn of some centuries.
  for (let passed = 0; passed <= MAX_DAYS; passed++, day.setDate(day.getDate() + 1)) {
    if (!isDayNamed(fields, day)) continue;
    const found = findMinute(fields, day, start);
    if (found) return found;
  }
  throw new CronExpressionError(`"${expression}" never comes.`);
}

/** What comes once has a date, and what is repeated a rule. */
export function describeSchedule(expression: string, isRecurring: boolean): string {
  if (isRecurring) return humanReadableCron(expression);
  // An expression that can't be parsed is shown as it was written instead of failing the caller.
  try {
    const date = nextFireTime(expression, new Date());
    return date.toLocaleString(undefined, { dateStyle: 'full', timeStyle: 'short' });
  } catch {
    return expression;
  }
}

/** Words only where they say all of it: a step of 25 minutes starts anew with each hour. */
export function humanReadableCron(expression: string): string {
  // Works on the text alone and never throws. Missing fields become empty strings, which fit none
  // of the patterns, so the input is returned.
  const [minute = '', hour = '', day = '', month = '', weekday = ''] = expression
    .trim()
    .split(/\s+/);
  const isDate = /^\d+$/.test(day) && /^\d+$/.test(month) && weekday === '*';
  if (isDate && /^\d+$/.test(minute) && /^\d+$/.test(hour)) {
    const name = MONTH_NAMES[Number(month) - 1];
    return `every year on ${Number(day)} ${name} at ${writeTime(hour, minute)}`;
  }
  const isDaily = day === '*' && month === '*';
  if (!isDaily) return expression;
  const days = WEEKDAY_WORDS.get(weekday.toLowerCase());
  if (/^\d+$/.test(minute) && /^\d+$/.test(hour)) {
    return days === undefined ? expression : `${days} at ${writeTime(hour, minute)}`;
  }
  if (weekday !== '*') return expression;
  if (minute === '*' && hour === '*') return 'every minute';
  const step = /^\*\/(\d+)$/.exec(minute)?.[1];
  // Only divisors of 60 keep an even distance across the hour: 60 % 5 is 0, while 60 % 25 is 10
  // and leaves the text as it is. A step of 0 gives NaN and fails, too.
  if (step && hour === '*' && 60 % Number(step) === 0) return describeStep(step, 'minute', 60);
  if (/^\d+$/.test(minute) && hour === '*') {
    return minute === '0' ? 'every hour' : `every hour at minute ${minute}`;
  }
  const hours = /^\*\/(\d+)$/.exec(hour)?.[1];
  const isWholeHours = hours && minute === '0' && 24 % Number(hours) === 0;
  return isWholeHours ? describeStep(hours, 'hour', 24) : expression;
}

function describeStep(step: string, unit: 'minute' | 'hour', whole: number): string {
  if (Number(step) === 1) return `every ${unit}`;
  if (Number(step) === whole) return unit === 'minute' ? 'every hour' : 'every day at 00:00';
  return `every ${step} ${unit}s`;
}

function writeTime(hour: string, minute: string): string {
  return `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`;
}

interface FieldRange {
  name: string;
  min: number;
  max: number;
  names?: readonly string[];
}

const MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');
const MONTH_NAMES = [
  ...['January', 'February', 'March', 'April', 'May', 'June', 'July', 'August', 'September'],
  ...['October', 'November', 'December'],
];
const WEEKDAYS = 'sun mon tue wed thu fri sat'.split(' ');

const FIELDS: readonly FieldRange[] = [
  { name: 'minute', min: 0, max: 59 },
  { name: 'hour', min: 0, max: 23 },
  { name: 'day of the month', min: 1, max: 31 },
  { name: 'month', min: 1, max: 12, names: MONTHS },
  // 7 is Sunday, too.
  { name: 'day of the week', min: 0, max: 7, names: WEEKDAYS },
];

/**
 * The keys are whole fields, so lists such as `1,3` find nothing and the expression is shown
 * instead.
 */
const WEEKDAY_WORDS = new Map([
  ['*', 'every day'],
  ['1-5', 'on weekdays'],
  ['mon-fri', 'on weekdays'],
  ...['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'].flatMap(
    (name, day): Array<[string, string]> => [
      [`${day}`, `every ${name}`],
      [WEEKDAYS[day] ?? '', `every ${name}`],
    ],
  ),
]);

/**
 * These 2,929 days span the eight years from 29 February 2096 to 29 February 2104, as 2100 is no
 * leap year.
 */
const MAX_DAYS = 366 * 8 + 1;

/**
 * Takes a list of pieces, each `*`, a value or a range, with an optional step, and joins their
 * values. `5-50/15` gives 5, 20, 35 and 50.
 */
function parseField(text: string, field: FieldRange): Set<number> {
  const values = new Set<number>();
  for (const piece of text.split(',')) {
    // A piece that does not fit leaves `range` empty, which `readValue` turns into undefined, so
    // the check below refuses it.
    const { range = '', step = '1' } =
      /^(?<range>\*|[a-z\d]+(?:-[a-z\d]+)?)(?:\/(?<step>\d+))?$/.exec(piece)?.groups ?? {};
    const [first = '', last] = range === '*' ? [`${field.min}`, `${field.max}`] : range.split('-');
    const from = readValue(first, field);
    const hasStep = piece.includes('/');
    // A single value with a step runs to the end of the field: `5/15` as minutes is 5, 20, 35 and
    // 50, while `5` is only itself.
    const to = last === undefined ? (hasStep ? field.max : from) : readValue(last, field);
    const every = Number(step);
    // A step of 0 must be refused before the loop, which would never end with it.
    if (from === undefined || to === undefined || to < from || every === 0) {
      throw new CronExpressionError(`"${piece}" is no ${field.name} of a schedule.`);
    }
    for (let value = from; value <= to; value += every) values.add(value);
  }
  return values;
}

function readValue(text: string, { min, max, names }: FieldRange): number | undefined {
  const named = names?.indexOf(text) ?? -1;
  // Names count from the start of their field: `jan` has index 0 and becomes 1, while `sun` stays
  // 0.
  if (named >= 0) return named + (min === 1 ? 1 : 0);
  // NaN fails both comparisons below, so text that is no number is refused like one out of range.
  const value = /^\d{1,2}$/.test(text) ? Number(text) : Number.NaN;
  return value >= min && value <= max ? value : undefined;
}

/**
 * A named weekday can make the date due by itself, so only schedules without one are checked. The
 * smallest day decides: for `0 0 31 2 *`, 31 is more than the 29 days of February, and no other
 * month is left.
 */
function neverComes({ daysOfMonth, months, isAnyDayOfWeek }: CronFields): boolean {
  if (!isAnyDayOfWeek) return false;
  const first = Math.min(...daysOfMonth);
  return ![...months].some(month => first <= (LONGEST_MONTHS[month - 1] ?? 0));
}

const LONGEST_MONTHS = [31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31];

/** With both kinds of days given, one of them is enough. */
function isDayNamed(fields: CronFields, date: Date): boolean {
  if (!fields.months.has(date.getMonth() + 1)) return false;
  const byMonth = fields.daysOfMonth.has(date.getDate());
  const byWeek = fields.daysOfWeek.has(date.getDay());
  if (fields.isAnyDayOfMonth || fields.isAnyDayOfWeek) return byMonth && byWeek;
  // `30 4 1,15 * 5` is due on the 1st, on the 15th and on each Friday.
  return byMonth || byWeek;
}

function findMinute(fields: CronFields, day: Date, after: Date): Date | undefined {
  const isFirstDay = day.toDateString() === after.toDateString();
  // Sets keep the order of writing, so `17,9` would try 17 first. The first hit is returned and
  // must be the earliest.
  for (const hour of [...fields.hours].sort((a, b) => a - b)) {
    if (isFirstDay && hour < after.getHours()) continue;
    for (const minute of [...fields.minutes].sort((a, b) => a - b)) {
      // For a time within the skipped hour `Date` gives a shifted one, such as 03:30 for 02:30,
      // which the comparison of hours detects.
      const time = new Date(day.getFullYear(), day.getMonth(), day.getDate(), hour, minute);
      // An hour that the clock skips in spring has no minutes.
      if (time.getHours() === hour && time.getTime() > after.getTime()) return time;
    }
  }
  return undefined;
}

/** Asked each second for each job, while there are only a few different ones. */
function readFields(expression: string): CronFields {
  // The key is the text as written, and callers share the stored sets, so these must not be
  // changed. A refused expression throws before it is stored and is parsed anew each time.
  const known = parsed.get(expression);
  if (known) return known;
  const fields = parseCron(expression);
  // Emptying the whole map keeps it bounded and costs no more than parsing again.
  if (parsed.size >= 200) parsed.clear();
  parsed.set(expression, fields);
  return fields;
}

const parsed = new Map<string, CronFields>();
