/** The script of the report. It draws all figures by itself; the libraries only add to them. */
import type { InsightData } from '../insightData.ts';

interface Element {
  textContent: string | null;
  className: string;
  onclick: (() => void) | null;
  append(...children: Array<Element | string>): void;
  after(sibling: Element): void;
  click(): void;
}

interface Canvas {
  toDataURL(type: string): string;
}

interface ChartSetup {
  type: 'bar';
  data: { labels: string[]; datasets: Array<{ label: string; data: number[] }> };
  options: { animation: false; plugins: { legend: { display: false } } };
}

declare const window: {
  INSIGHT_DATA: InsightData;
  Chart?: new (canvas: Element, setup: ChartSetup) => unknown;
  html2canvas?: (element: Element) => Promise<Canvas>;
  addEventListener(event: 'load', run: () => void): void;
};
declare const document: {
  getElementById(id: string): Element;
  createElement(tag: string): Element;
};

const MAX_ROWS = 30;

const data = window.INSIGHT_DATA;
const report = document.getElementById('report');

const { streaks, tokens, qualitative } = data;
report.append(
  create('h1', 'Tarn Code Insights'),
  createFigures({
    Sessions: data.sessions,
    Prompts: data.prompts,
    'Active days': Object.keys(data.promptsByDay).length,
    'Current streak in days': streaks.currentStreak,
    'Longest streak in days': streaks.longestStreak,
    Tokens: tokens.total,
    'Lines added': data.linesAdded,
    'Lines removed': data.linesRemoved,
  }),
);

for (const [title, text] of [
  ['What you work on', qualitative.work],
  ['What works well', qualitative.strengths],
  ['Where time is lost', qualitative.friction],
  ['What to try next', qualitative.suggestions],
]) {
  if (title && text) report.append(create('h2', title), create('p', text, 'text'));
}

const days = Object.entries(data.promptsByDay).sort(([a], [b]) => (a < b ? -1 : 1));
const hours = data.promptsByHour.map((count, hour): [string, number] => [`${hour}:00`, count]);
const byDay = createTable('Prompts by day', days.slice(-30));
const byHour = createTable(
  'Prompts by hour',
  hours.filter(([, count]) => count > 0),
);
const tables = create('div', '', 'tables');
tables.append(
  byDay,
  byHour,
  createTable('Sessions by project', Object.entries(data.projects)),
  createTable('Tool calls', Object.entries(data.tools)),
  createTable('Tokens by model', Object.entries(data.models)),
  createTable('Tokens', [
    ['Read', tokens.input],
    ['Of these from the cache', tokens.cached],
    ['Written', tokens.output],
  ]),
  ...[
    createTable('Goals', toWords(data.topGoals)),
    createTable('Outcomes', toWords(data.outcomes)),
    createTable('What helped most', toWords(data.primarySuccess)),
    createTable('Satisfaction', toWords(data.satisfaction)),
    createTable('Friction', toWords(data.friction)),
  ],
);
const left = data.unjudgedSessions;
const note = `${data.judgedSessions} sessions were judged by a model.`;
report.append(
  tables,
  create(
    'p',
    left > 0 ? `${note} ${left} more could not be judged and are left out.` : note,
    'soft',
  ),
);

// The libraries come later than this script, or never.
window.addEventListener('load', () => {
  drawChart(byDay, days.slice(-90));
  drawChart(byHour, hours);
  offerPicture();
});

function drawChart(table: Element, rows: Array<[string, number]>): void {
  if (!window.Chart || rows.length === 0) return;
  const canvas = create('canvas');
  table.append(canvas);
  new window.Chart(canvas, {
    type: 'bar',
    data: {
      labels: rows.map(([label]) => label),
      datasets: [{ label: 'Prompts', data: rows.map(([, count]) => count) }],
    },
    options: { animation: false, plugins: { legend: { display: false } } },
  });
}

function offerPicture(): void {
  const { html2canvas } = window;
  if (!html2canvas) return;
  const button = create('button', 'Save as picture');
  button.onclick = async () => {
    const picture = await html2canvas(report);
    const link = document.createElement('a');
    Object.assign(link, { href: picture.toDataURL('image/png'), download: 'tarn-insights.png' });
    link.click();
  };
  report.after(button);
}

function createFigures(figures: Record<string, number>): Element {
  const box = create('div', '', 'figures');
  for (const [label, value] of Object.entries(figures)) {
    const figure = create('div');
    figure.append(create('b', value.toLocaleString('en')), label);
    box.append(figure);
  }
  return box;
}

function createTable(title: string, rows: Array<[string, number]>): Element {
  const section = create('section');
  if (rows.length === 0) return section;
  const table = create('table');
  for (const [label, count] of rows.slice(0, MAX_ROWS)) {
    const row = create('tr');
    row.append(create('td', label), create('td', count.toLocaleString('en')));
    table.append(row);
  }
  section.append(create('h2', title), table);
  return section;
}

function toWords(counts: Record<string, number>): Array<[string, number]> {
  return Object.entries(counts).map(([label, count]) => [label.replaceAll('_', ' '), count]);
}

function create(tag: string, text = '', className = ''): Element {
  const element = document.createElement(tag);
  element.textContent = text;
  element.className = className;
  return element;
}
