/** What the libraries add to the page, if they have come. */
import { create, type Element } from './dom.ts';

interface Canvas {
  toDataURL(type: string): string;
}

/**
 * Both are optional: a script that did not load, or was refused for its digest, leaves no global
 * behind.
 */
declare const window: {
  Chart?: new (canvas: Element, setup: object) => unknown;
  html2canvas?: (element: Element, options: { backgroundColor: string }) => Promise<Canvas>;
};
declare const document: { body: Element };
declare const getComputedStyle: (element: Element) => {
  color: string;
  backgroundColor: string;
  getPropertyValue(name: string): string;
};

/** How it went on, week by week. */
export function addTrend(place: Element, days: ReadonlyArray<[day: string, count: number]>): void {
  // Both checks come before the place is touched, so without a chart it stays empty and shows no
  // card.
  const weeks = sumWeeks(days);
  if (!window.Chart || weeks.length < 3) return;
  const canvas = create('canvas');
  const box = create('div', 'trend', canvas);
  // The canvas must be in the page before the chart is made, since Chart.js takes its size from
  // the box around it.
  place.append(create('section', 'card', create('h2', '', 'Prompts by week'), box));
  // A canvas knows no CSS variables, so the colours are read here as values. They stay as they are
  // if the colour scheme changes later.
  const style = getComputedStyle(document.body);
  const mark = style.getPropertyValue('--mark');
  const ticks = { color: style.color, maxTicksLimit: 6, maxRotation: 0 };
  new window.Chart(canvas, {
    type: 'line',
    data: {
      labels: weeks.map(([week]) => week),
      datasets: [
        {
          label: 'Prompts',
          data: weeks.map(([, count]) => count),
          borderColor: mark,
          backgroundColor: mark,
          tension: 0.3,
          pointRadius: 2,
        },
      ],
    },
    options: {
      animation: false,
      maintainAspectRatio: false,
      plugins: { legend: { display: false } },
      interaction: { mode: 'index', intersect: false },
      scales: { x: { ticks, grid: { display: false } }, y: { ticks, beginAtZero: true } },
    },
  });
}

/** The last year, by the Monday with which a week begins. Weeks without a prompt count, too. */
function sumWeeks(days: ReadonlyArray<[day: string, count: number]>): Array<[string, number]> {
  // Keyed by the number of the week. Monday 2026-03-30 is day 20542, and (20542 + 3) / 7 = 2935;
  // the Sunday before it still falls into 2934.
  const weeks = new Map<number, number>();
  for (const [day, count] of days) {
    // The first day of the calendar was a Thursday.
    const week = Math.floor((Date.parse(day) / DAY_MS + 3) / 7);
    weeks.set(week, (weeks.get(week) ?? 0) + count);
  }
  if (weeks.size === 0) return [];
  const last = Math.max(...weeks.keys());
  // At most 53 weeks, the last included, so that one very old prompt does not stretch the chart.
  const first = Math.max(Math.min(...weeks.keys()), last - 52);
  return Array.from({ length: last - first + 1 }, (_, index) => {
    // The way back from number to date: 2935 * 7 - 3 = 20542, again that Monday.
    const monday = new Date(((first + index) * 7 - 3) * DAY_MS);
    return [monday.toISOString().slice(0, 10), weeks.get(first + index) ?? 0];
  });
}

const DAY_MS = 24 * 60 * 60 * 1_000;

export function offerPicture(report: Element): void {
  const { html2canvas } = window;
  if (!html2canvas) return;
  const button = create('button', '', 'Save as picture');
  button.onclick = async () => {
    // Read at the click, so the picture has the background of the colour scheme in use then.
    const { backgroundColor } = getComputedStyle(document.body);
    const picture = await html2canvas(report, { backgroundColor });
    // The link never joins the page; a click on it is enough to start the download.
    const link = create('a');
    Object.assign(link, { href: picture.toDataURL('image/png'), download: 'tarn-insights.png' });
    link.click();
  };
  // Outside the report, so the button is not in the picture.
  document.body.append(create('footer', '', button));
}
