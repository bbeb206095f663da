/** Charts of plain elements, which are there without any library. */
import { create, type Element, setShare } from './dom.ts';

export interface Bar {
  name: string;
  count: number;
  /** Stands behind the name, as the folder in which a project lies. */
  detail?: string;
}

/** The longest ones at once, the others when the reader asks for them. */
export function createBars(title: string, bars: readonly Bar[]): Element | undefined {
  if (bars.length === 0) return undefined;
  const most = Math.max(...bars.map(({ count }) => count));
  const rows = bars.slice(0, MAX_ROWS).map(bar => createBar(bar, most));
  // To unfold a single row is not worth the trouble.
  const others = rows.length > FIRST_ROWS + 2 ? rows.splice(FIRST_ROWS) : [];
  const section = create('section', 'card', create('h2', '', title), ...rows);
  if (others.length > 0) {
    section.append(
      create('details', '', create('summary', '', `${others.length} more`), ...others),
    );
  }
  return section;
}

const FIRST_ROWS = 8;
const MAX_ROWS = 100;

function createBar({ name, count, detail = '' }: Bar, most: number): Element {
  const label = create('span', 'name', create('bdi', '', name));
  if (detail) label.append(' ', create('bdi', 'soft', detail));
  const row = create(
    'div',
    'bar',
    setShare(create('i'), count / most),
    label,
    ' ',
    createNumber(count),
  );
  row.title = detail + name;
  return row;
}

/** Short, with the exact number for those who point at it. */
export function createNumber(count: number): Element {
  const number = create('b', '', count < 10_000 ? EXACT.format(count) : COMPACT.format(count));
  number.title = EXACT.format(count);
  return number;
}

const EXACT = new Intl.NumberFormat('en');
const COMPACT = new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 1 });

/** One column for each hour of the day. */
export function createHours(counts: readonly number[]): Element {
  const most = Math.max(1, ...counts);
  const columns = counts.map((count, hour) => {
    const column = setShare(create('i'), count / most);
    column.title = `${hour}:00 – ${countPrompts(count)}`;
    return column;
  });
  const hours = [0, 6, 12, 18].map(hour => create('span', '', `${hour}:00`));
  return create(
    'section',
    'card',
    create('h2', '', 'Hours of the day'),
    create('div', 'columns', ...columns),
    create('div', 'hours soft', ...hours),
  );
}

/** A column for each week, the darker a day the more was asked on it. */
export function createCalendar(days: ReadonlyArray<[day: string, count: number]>): Element {
  const counts = new Map(days);
  const last = Math.max(...days.map(([day]) => Date.parse(day)));
  const first = Math.min(...days.map(([day]) => Date.parse(day)));
  const thisWeek = findMonday(last);
  const weeks = Math.round((thisWeek - findMonday(first)) / WEEK_MS) + 1;
  const shown = Math.min(Math.max(weeks, MIN_WEEKS), MAX_WEEKS);
  // A single day with hundreds of prompts would leave all others pale.
  const sorted = [...counts.values()].sort((a, b) => a - b);
  const busy = sorted[Math.floor(sorted.length * 0.9)] ?? 1;

  const weekdays = ['', 'Mon', '', 'Wed', '', 'Fri', '', ''].map(name => create('span', '', name));
  const grid = create('div', 'calendar', create('div', 'weekdays soft', ...weekdays));
  let month = '';
  for (let week = shown - 1; week >= 0; week--) {
    const monday = thisWeek - week * WEEK_MS;
    const name = MONTH.format(monday);
    // The first month may have too few columns for its name, which would stand in that of the next.
    const isBeginning = name !== month && name === MONTH.format(monday + 3 * WEEK_MS);
    const column = create('div', '', create('span', 'soft', isBeginning ? name : ''));
    month = name;
    for (let day = 0; day < 7; day++) {
      const time = monday + day * DAY_MS;
      const key = new Date(time).toISOString().slice(0, 10);
      const count = counts.get(key) ?? 0;
      const cell = create('i', count > 0 ? 'active' : time > last ? 'future' : '');
      cell.title = `${key} – ${countPrompts(count)}`;
      column.append(setShare(cell, 0.25 + 0.75 * Math.min(1, count / busy)));
    }
    grid.append(column);
  }
  return grid;
}

const MIN_WEEKS = 30;
const MAX_WEEKS = 53;
const DAY_MS = 24 * 60 * 60 * 1_000;
const WEEK_MS = 7 * DAY_MS;
// The days are those of the user's calendar already. In UTC none of them is an hour short.
const MONTH = new Intl.DateTimeFormat('en', { month: 'short', timeZone: 'UTC' });

function findMonday(time: number): number {
  return time - ((new Date(time).getUTCDay() + 6) % 7) * DAY_MS;
}

function countPrompts(count: number): string {
  return count === 1 ? '1 prompt' : `${count.toLocaleString('en')} prompts`;
}
