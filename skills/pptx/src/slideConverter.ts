// node slideConverter.mjs --out deck.pptx [--layout 16x9] [--pictures folder] 1.html 2.html …
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, parse, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import type PptxGenJS from 'pptxgenjs';
import { BrowserFailure, type BrowserPage, startBrowserPage } from './browserPage.ts';
import { BROWSER_VARIABLE, findBrowser } from './findBrowser.ts';
import {
  EMU_PER_INCH,
  getBodyDimensions,
  PIXELS_PER_INCH,
  validateDimensions,
  validateTextBoxPosition,
  validateTextEdges,
} from './slideChecks.ts';
import { extractSlideData } from './slideExtraction.ts';
import { addSlide } from './slideWriter.ts';

/**
 * The keys are what `--layout` accepts, the values are the names that pptxgenjs knows.
 */
const LAYOUTS: Readonly<Record<string, string>> = {
  '16x9': 'LAYOUT_16x9',
  '16x10': 'LAYOUT_16x10',
  '4x3': 'LAYOUT_4x3',
  wide: 'LAYOUT_WIDE',
};

const USAGE = `Usage: node slideConverter.mjs --out deck.pptx [--layout ${Object.keys(LAYOUTS).join('|')}] [--pictures folder] 1.html 2.html ...`;

/** What the caller can rely on. */
const STATUS = { done: 0, notWritten: 1, wrongCall: 2, noBrowser: 3 };

interface Call {
  out: string;
  layout: string;
  pictures?: string;
  pages: string[];
}

// Must stay below the constants, since `main` reads them at once; the functions are hoisted.
// Setting the code instead of calling `process.exit` lets pending output get out.
process.exitCode = await main();

async function main(): Promise<number> {
  const call = readCall();
  if (typeof call === 'string') {
    console.error(`${call}\n${USAGE}`);
    return STATUS.wrongCall;
  }
  const browser = findBrowser();
  if (!browser) {
    console.error(
      `No browser was found. Install Chromium, Google Chrome or Microsoft Edge, or set ${BROWSER_VARIABLE} to the path of one.`,
    );
    return STATUS.noBrowser;
  }
  try {
    return await convert(call, browser);
  } catch (error) {
    // Only a browser that fails to start, ends or doesn't answer gives `noBrowser`. Other errors,
    // such as a page that can't be opened or a folder that can't be written, give `notWritten`.
    if (!(error instanceof BrowserFailure)) {
      console.error(error instanceof Error ? error.message : error);
      return STATUS.notWritten;
    }
    console.error(
      `${browser}: ${error.message}\nInstall Chromium, Google Chrome or Microsoft Edge, or set ${BROWSER_VARIABLE} to the path of one that works.`,
    );
    return STATUS.noBrowser;
  }
}

/** Gives what is wrong with the call, as a text. */
function readCall(): Call | string {
  const options = {
    out: { type: 'string' },
    layout: { type: 'string', default: '16x9' },
    pictures: { type: 'string' },
  } as const;
  try {
    // `parseArgs` is strict by default and throws on an unknown option or a missing value; the
    // catch below makes that the returned text.
    const { values, positionals: pages } = parseArgs({ options, allowPositionals: true });
    const { out, layout, pictures } = values;
    if (!out) return 'The option --out is missing.';
    if (pages.length === 0) return 'No page is named.';
    // `in` would also accept inherited names such as `toString`.
    if (!Object.hasOwn(LAYOUTS, layout)) return `There is no layout ${layout}.`;
    const missing = pages.find(page => !existsSync(page));
    return missing ? `There is no file ${missing}.` : { out, layout, pictures, pages };
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

/**
 * Takes the pages in order through one browser page and gathers the faults of all before it
 * decides. A single fault in any page keeps the whole presentation from being written.
 */
async function convert({ out, layout, pictures, pages }: Call, browser: string): Promise<number> {
  // Loaded this late, the library isn't needed to report a wrong call or a missing browser.
  const { default: Presentation } = await import('pptxgenjs');
  const pres = new Presentation();
  pres.layout = LAYOUTS[layout] ?? '';
  // Read after `layout` is set, because it follows from it. For 16x9 it is 9,144,000 × 5,143,500
  // EMU, which becomes a window of 960 × 540 px.
  const { width, height } = pres.presLayout;
  const toPixels = (emu: number) => Math.round((emu / EMU_PER_INCH) * PIXELS_PER_INCH);
  const size = { width: toPixels(width), height: toPixels(height) };
  if (pictures) mkdirSync(pictures, { recursive: true });

  const page = await startBrowserPage(browser, size);
  const notes: string[] = [];
  const faults: string[] = [];
  try {
    for (const file of pages) {
      const name = basename(file);
      await page.open(resolve(file));
      if (pictures) {
        // Comes before the checks, so a page with faults gets its picture too.
        writeFileSync(join(pictures, `${parse(file).name}.png`), await page.takePicture());
      }
      // One at a time, since all files share the browser page and the slides take the order of the
      // calls.
      const result = await convertPage(page, pres);
      faults.push(...result.faults.map(fault => `${name}: ${fault}`));
      notes.push(...result.notes.map(note => `${name}: ${note}`));
    }
  } finally {
    // Needed after an error too, or the browser and its temporary profile would stay behind.
    await page.close();
  }
  if (faults.length > 0) {
    console.error(
      `${faults.join('\n')}\n${out} was not written. Correct the pages and convert again.`,
    );
    return STATUS.notWritten;
  }
  await write(pres, out);
  console.log([`${out}: ${pages.length} slides`, ...notes].join('\n'));
  return STATUS.done;
}

async function convertPage(
  page: BrowserPage,
  pres: PptxGenJS,
): Promise<{ faults: string[]; notes: string[] }> {
  const dimensions = await getBodyDimensions(page);
  const slideData = await extractSlideData(page);
  // `addSlide` gives faults but also adds to `pres`. It runs even when earlier checks found
  // something, so one run names all faults of the page.
  const faults = [
    ...dimensions.errors,
    ...validateDimensions(dimensions, pres),
    ...validateTextEdges(slideData, dimensions),
    ...validateTextBoxPosition(slideData, dimensions),
    ...slideData.errors,
    ...addSlide(pres, slideData),
  ];
  const notes = slideData.placeholders.map(({ name, ...position }) => {
    const [x, y, w, h] = [position.x, position.y, position.w, position.h].map(
      inches => `${inches.toFixed(2)}"`,
    );
    return `room for ${name} at x ${x}, y ${y}, width ${w}, height ${h}`;
  });
  return { faults, notes };
}

/** The old file stays as it is until the new one is whole. */
async function write(pres: PptxGenJS, out: string): Promise<void> {
  // Beside the target, because a rename can't cross file systems. The process id keeps
  // simultaneous runs apart.
  const temporary = `${out}.${process.pid}.tmp`;
  mkdirSync(dirname(out), { recursive: true });
  try {
    writeFileSync(temporary, (await pres.write({ outputType: 'nodebuffer' })) as Buffer);
    renameSync(temporary, out);
  } finally {
    // After a successful rename nothing is left under this name, which `force` allows. After a
    // failure this removes the partial file.
    rmSync(temporary, { force: true });
  }
}
