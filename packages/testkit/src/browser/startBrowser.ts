import puppeteer, { type Browser } from 'puppeteer-core';
import { installBrowser } from './installBrowser.ts';

/** A real browser without a window, with the rules that it has for the user's own pages. */
export async function startBrowser(): Promise<Browser> {
  return puppeteer.launch({
    executablePath: await installBrowser(),
    headless: 'shell',
    // A busy machine takes longer than the half minute that the library allows.
    timeout: 120_000,
    // As root it starts only so. No option here may loosen what pages may do to each other: with
    // `--disable-web-security`, as some presets have it, a test of these rules proves nothing.
    // The microphone is one of the browser's own, which beeps.
    // Tabs of one site share a process, as they do in a browser with many: a start of each costs much.
    args: [
      '--no-sandbox',
      '--renderer-process-limit=1',
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
    ],
  });
}
