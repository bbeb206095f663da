/** The script of the report. It draws all figures by itself; the libraries only add to them. */
import type { InsightData } from '../insightData.ts';
import { type Bar, createBars, createCalendar, createHours, createNumber } from './charts.ts';
import { create, type Element } from './dom.ts';
import { addTrend, offerPicture } from './libraries.ts';

declare const window: {
  INSIGHT_DATA: InsightData;
  addEventListener(event: 'load', run: () => void): void;
};
declare const document: { getElementById(id: string): Element };

/**
 * The page sets this in an inline script before this one, and the element of the report stands
 * before both.
 */
const data = window.INSIGHT_DATA;
const report = document.getElementById('report');
/**
 * The record is ordered by count. Keys of the form YYYY-MM-DD sort as text just as they do as
 * dates, and describePeriod relies on the first and last being the ends of the period.
 */
const days = Object.entries(data.promptsByDay).sort(([a], [b]) => (a < b ? -1 : 1));
/**
 * Keeps the place of the chart between activity and cards until the libraries are there.
 */
const trend = create('div');

// Runs at once, so the constants above must be set before it: the functions called here read them.
report.append(
  create('h1', '', 'Tarn Code Insights'),
  create('p', 'soft', describePeriod()),
  createFigures(),
  createFindings(),
  createActivity(),
  trend,
  createCards(),
  create('p', 'soft', describeJudgement()),
);

// The libraries come later than this script, or never.
window.addEventListener('load', () => {
  // The load event waits for deferred scripts, whether they arrive or fail, so by now it is
  // settled which libraries exist.
  addTrend(trend, days);
  offerPicture(report);
});

function describePeriod(): string {
  const [first] = days[0] ?? [];
  const [last] = days.at(-1) ?? [];
  if (!first || !last) return 'There is nothing to report yet.';
  const projects = Object.keys(data.projects).length;
  const place = projects === 1 ? 'in one project' : `in ${projects} projects`;
  return first === last
    ? `${formatDay(first)}, ${place}`
    : `${formatDay(first)} to ${formatDay(last)}, ${place}`;
}

function formatDay(day: string): string {
  // A bare date is parsed as midnight in UTC. Formatted in a zone west of it, the day before would
  // appear.
  return new Date(day).toLocaleDateString('en', { dateStyle: 'long', timeZone: 'UTC' });
}

function createFigures(): Element {
  const { streaks, tokens } = data;
  const figures: Record<string, number> = {
    Sessions: data.sessions,
    Prompts: data.prompts,
    'Active days': days.length,
    'Current streak in days': streaks.currentStreak,
    'Longest streak in days': streaks.longestStreak,
    Tokens: tokens.total,
    'Lines added': data.linesAdded,
    'Lines removed': data.linesRemoved,
  };
  const boxes = Object.entries(figures).map(([label, value]) =>
    create('div', 'card', createNumber(value), ' ', label),
  );
  return create('div', 'figures', ...boxes);
}

function createActivity(): Element {
  // The calendar takes the earliest and latest day; without any it would get an infinite time and
  // throw.
  if (days.length === 0) return create('div');
  const calendar = create('section', 'card', create('h2', '', 'Prompts by day'));
  calendar.append(createCalendar(days));
  return create('div', 'activity', calendar, createHours(data.promptsByHour));
}

function createFindings(): Element {
  // This is an empty object when no session was judged. A finding without text gets no card.
  const { work, strengths, friction, suggestions } = data.qualitative;
  const findings = Object.entries({
    'What you work on': work,
    'What works well': strengths,
    'Where time is lost': friction,
    'What to try next': suggestions,
  });
  const cards = findings.flatMap(([title, text]) =>
    text ? [create('section', 'card', create('h2', '', title), create('p', 'text', text))] : [],
  );
  return create('div', 'findings', ...cards);
}

function createCards(): Element {
  const { tokens } = data;
  const cards = [
    createBars('Outcomes', toWords(data.outcomes)),
    createBars('Goals', toWords(data.topGoals)),
    createBars('What helped most', toWords(data.primarySuccess)),
    createBars('Friction', toWords(data.friction)),
    createBars('Satisfaction', toWords(data.satisfaction)),
    createBars('Sessions by project', Object.entries(data.projects).map(toProject)),
    createBars('Tool calls', toBars(data.tools)),
    createBars('Tokens by model', toBars(data.models)),
    createBars(
      'Tokens',
      toBars({
        Read: tokens.input,
        'Of these from the cache': tokens.cached,
        Written: tokens.output,
      }),
    ),
  ];
  // A chart without bars is undefined and dropped here.
  return create('div', 'cards', ...cards.filter(card => card !== undefined));
}

function toBars(counts: Record<string, number>): Bar[] {
  // Without zeros the longest bar is above 0, so createBars never divides by zero, and a card with
  // nothing but zeros vanishes.
  return Object.entries(counts)
    .filter(([, count]) => count > 0)
    .map(([name, count]) => ({ name, count }));
}

/** The labels of judgements are names of code. */
function toWords(counts: Record<string, number>): Bar[] {
  return toBars(counts).map(bar => ({ ...bar, name: bar.name.replaceAll('_', ' ') }));
}

function toProject([folder, count]: [string, number]): Bar {
  // Cuts separators at the end, so that the last part is a name. The lookbehind lets a match begin
  // only at the start of a run of separators, which spares retries within a long one.
  const path = folder.replace(/(?<![\\/])[\\/]+$/, '');
  // For /home/a/tarn/ this is 8: the detail is /home/a/ and the name tarn. Without a separator it
  // is -1 + 1 = 0, and the whole path is the name.
  const start = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1;
  const [detail, name] = [path.slice(0, start), path.slice(start)];
  // A root such as / leaves an empty name and is shown as it stands.
  return { name: name || folder || 'unknown', count, detail };
}

function describeJudgement(): string {
  const { judgedSessions: judged, unjudgedSessions: left, problem } = data;
  // The problem is told only when no session at all was judged; otherwise the number left out has
  // to do.
  if (judged === 0) return problem ? `No session could be judged: ${problem}` : '';
  const sessions = judged === 1 ? '1 session was' : `${judged} sessions were`;
  // With 197 of 200 judged it reads "197 sessions were judged by a model: the newest ones. 3 more
  // could not be judged and are left out."
  const note = `${sessions} judged by a model${data.isLimited ? ': the newest ones' : ''}.`;
  return left > 0 ? `${note} ${left} more could not be judged and are left out.` : note;
}
