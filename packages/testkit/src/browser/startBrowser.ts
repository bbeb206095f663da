import chromium from '@sparticuz/chromium';
import puppeteer, { type Browser } from 'puppeteer-core';

/** A real browser without a window, with the rules that it has for the user's own pages. */
export async function startBrowser(): Promise<Browser> {
  return puppeteer.launch({
    executablePath: await chromium.executablePath(),
    headless: 'shell',
    // Among them is one by which any page may read any other. With it, a test of these rules proves nothing.
    args: chromium.args.filter(argument => argument !== '--disable-web-security'),
  });
}
