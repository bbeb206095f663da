import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { installBrowser } from '../browser/installBrowser.ts';

export interface WebView {
  port: number;
  close(): Promise<void>;
}

/** A real browser that stands in for the one in the host app, with the same way to drive it. */
export async function startWebView(port = 0): Promise<WebView> {
  const profile = mkdtempSync(join(tmpdir(), 'tarn-webview-'));
  const browser = spawn(
    await installBrowser(),
    [
      '--headless',
      '--no-sandbox',
      `--remote-debugging-port=${port}`,
      `--user-data-dir=${profile}`,
      'about:blank',
    ],
    { stdio: ['ignore', 'ignore', 'pipe'] },
  );
  return {
    port: await readPort(browser),
    close: async () => {
      const ended = once(browser, 'close');
      browser.kill('SIGKILL');
      await ended;
      rmSync(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
    },
  };
}

async function readPort(browser: ChildProcess): Promise<number> {
  for await (const line of createInterface({ input: browser.stderr! })) {
    const [, port] = /^DevTools listening on ws:\/\/127\.0\.0\.1:(\d+)\//.exec(line) ?? [];
    if (port) {
      // Else the browser stops when its output has no reader.
      browser.stderr?.resume();
      return Number(port);
    }
  }
  throw new Error('The browser has ended.');
}
