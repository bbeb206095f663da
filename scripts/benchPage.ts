// How soon the page of the daemon can be used, and what a word of an answer costs it. Started by bench.mjs.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Page } from 'puppeteer-core';
import { Storage } from '../packages/core/src/config/storage/storage.ts';
import { TestTranscript } from '../packages/core/src/sessions/testTranscripts.ts';
import { hasBrowser } from '../packages/testkit/src/browser/installBrowser.ts';
import { startBrowser } from '../packages/testkit/src/browser/startBrowser.ts';
import { createTestHome } from '../packages/testkit/src/homes/createTestHome.ts';
import type { AnswerPiece } from '../packages/testkit/src/modelServer/scriptTypes.ts';
import { startModelServer } from '../packages/testkit/src/modelServer/startModelServer.ts';
import { tarnProgram } from '../packages/testkit/src/projectFolder.ts';

const ROUNDS = 7;
const BLOCKS = 2_000;
const SLOWER = 4;

/** Notes when the prompt box is there. */
const NOTE_PROMPT = `globalThis.promptIsThere = new Promise(resolve =>
  new MutationObserver((_, observer) => {
    if (!document.querySelector('textarea')) return;
    observer.disconnect();
    requestAnimationFrame(() => resolve(performance.now()));
  }).observe(document, { childList: true, subtree: true }),
)`;

if (hasBrowser) await measure();

/**
 * Sets up a home, a model server, a daemon and a browser, then measures in one page. The size
 * needs the running daemon, and the throttling comes last because it would slow the figures before
 * it.
 */
async function measure(): Promise<void> {
  const home = createTestHome();
  home.trustProject();
  home.write(join(home.tarnHome, 'settings.json'), { model: { skipLoopDetection: true } });
  process.env['TARN_HOME'] = home.tarnHome;
  const storage = new Storage(home.project);
  // A turn is a prompt and an answer, so 20 blocks are 10 turns and 2,000 are 1,000. The map gives
  // the paths of the two saved sessions.
  const [short, long] = [20, BLOCKS].map(blocks => {
    const transcript = new TestTranscript(home.project);
    for (let turn = 0; turn < blocks / 2; turn++) transcript.turn(`Prompt ${turn}`, 'An *answer*.');
    transcript.write({ storage });
    return `/session/${transcript.sessionId}`;
  });
  const model = await startModelServer();
  // Port 0 lets the system choose a free port, so the address is read from the daemon's first line
  // below.
  const daemon = spawn(process.execPath, [tarnProgram, 'serve', '--port', '0'], {
    cwd: home.project,
    env: { ...process.env, ...home.env, ...model.env },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const browser = await startBrowser();
  try {
    const [line] = await once(createInterface({ input: daemon.stdout }), 'line');
    const url = /listening on (\S+)/.exec(String(line))?.[1] ?? '';
    const page = await browser.newPage();
    const open = async (path = '') => {
      await page.goto(url + path);
      await page.waitForSelector(path ? '.bubble' : 'textarea');
    };
    // Gives the work of the page for one answer, not the time that passes: 200 pieces with 20 ms
    // behind each last at least 4 s, and that waiting is not work.
    const streamInto = async (path = '') => {
      await open(path);
      const pieces: AnswerPiece[] = Array.from({ length: 200 }, () => [
        { text: 'word ' },
        { waitMs: 20 },
      ]).flat();
      model.addSteps({ pieces });
      await page.type('textarea', 'Go');
      // Read after the prompt is typed, so that typing is not counted.
      const before = await readWork(page);
      await page.keyboard.press('Enter');
      // The mark has to appear first. Without this wait, the next one could end before the answer
      // has begun.
      await page.waitForSelector('.working');
      await page.waitForSelector('.working', { hidden: true });
      return (await readWork(page)) - before;
    };

    reportSize(await (await fetch(url)).text());
    // Runs in each document opened from here on, before the page's own scripts, so the box can't
    // appear before someone looks for it.
    await page.evaluateOnNewDocument(NOTE_PROMPT);
    // The first session starts the agent.
    await open(long);
    const empty = await measureReady(page, () => open());
    report('page is ready', await measureReady(page, () => open(long)), empty, 1.5);
    const few = await streamInto(short);
    report('word, long page', await streamInto(long), few, 1.5);

    const session = await page.createCDPSession();
    await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWER });
    await open();
    // These 30 letters stay in the box, and Enter sends them as the prompt of the long answer. Its
    // 3,000 waits of 2 ms keep it going for at least 6 s, to type into.
    const silent = await measureKeys(page);
    model.addSteps({
      pieces: Array.from({ length: 3_000 }, () => [{ text: 'word ' }, { waitMs: 2 }]).flat(),
    });
    await page.keyboard.press('Enter');
    await page.waitForSelector('.answer');
    report('key while it writes', await measureKeys(page), silent, 3);
  } finally {
    // The daemon's exit is awaited before its model server and its home go, so it never runs
    // without them.
    await browser.close();
    daemon.kill();
    await once(daemon, 'exit');
    await model.close();
    home.remove();
  }
}

async function measureReady(page: Page, open: () => Promise<void>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await open();
    // The promise gives the page's own clock, which starts with the navigation, so the trip back
    // to this process is not in the figure.
    times.push(Number(await page.evaluate('promptIsThere')));
  }
  return median(times);
}

/** From the key to the picture that shows its letter. */
async function measureKeys(page: Page): Promise<number> {
  const times: number[] = [];
  for (let count = 0; count < 30; count++) {
    const startedAt = performance.now();
    await page.type('textarea', 'a');
    await page.evaluate('new Promise(resolve => requestAnimationFrame(resolve))');
    times.push(performance.now() - startedAt);
  }
  return median(times);
}

/** In milliseconds, since the page was opened. */
async function readWork(page: Page): Promise<number> {
  const { TaskDuration = 0 } = await page.metrics();
  return TaskDuration * 1_000;
}

function reportSize(index: string): void {
  // An entry such as src="/assets/a.js" gives /assets/a.js, which join puts below the folder in
  // spite of its leading slash.
  const names = Array.from(index.matchAll(/(?:src|href)="(\/assets\/[^"]+)"/g), ([, name]) => name);
  const folder = join(dirname(tarnProgram), 'dist', 'webShell');
  const bytes = names.reduce((sum, name = '') => sum + statSync(join(folder, name)).size, 0);
  const whole = (bytes + readFileSync(join(folder, 'index.html')).length) / 1024;
  console.log(`${'page, to load'.padEnd(20)} ${whole.toFixed(0).padStart(5)} KB  (goal: 300 KB)`);
}

function report(name: string, duration: number, base: number, goal: number): void {
  const ratio = (duration / base).toFixed(2);
  const time = `${duration.toFixed(0).padStart(5)} ms`;
  console.log(
    `${name.padEnd(20)} ${time}  x ${ratio}  (goal: ${goal} times ${base.toFixed(0)} ms)`,
  );
}

function median(values: number[]): number {
  // Sorts a copy. With 7 values index 3 is the middle; with the 30 keys index 15 is the upper of
  // the two middle ones.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
