import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { pathToFileURL } from 'node:url';

/** The browser can't be started, or has ended. */
export class BrowserFailure extends Error {}

export interface PageSize {
  /** In CSS pixels. */
  width: number;
  height: number;
}

type Result = Record<string, unknown>;

interface Command {
  resolve(result: Result): void;
  reject(error: Error): void;
}

const COMMAND_TIMEOUT_MS = 30_000;
const END_TIMEOUT_MS = 5000;

/** Starts a browser without a window and gives its one page. */
export async function startBrowserPage(executable: string, size: PageSize): Promise<BrowserPage> {
  const profile = await mkdtemp(join(tmpdir(), 'tarn-slides-'));
  const options = [
    '--headless',
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--hide-scrollbars',
    // The browser refuses to run as root with its sandbox, as in a container.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
  const browser = spawn(executable, options, {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  });
  const page = new BrowserPage(browser, profile);
  try {
    await page.prepare(size);
    return page;
  } catch (error) {
    await page.close();
    throw error;
  }
}

/** Speaks the DevTools protocol through a pipe: no port is open, and the browser ends with us. */
export class BrowserPage {
  private readonly browser: ChildProcess;
  private readonly profile: string;
  private readonly commands = new Map<number, Command>();
  private readonly ended: Promise<void>;
  private lastId = 0;
  private sessionId: string | undefined;
  private errorOutput = '';
  /** Why it answers no more. */
  private failure: BrowserFailure | undefined;

  constructor(browser: ChildProcess, profile: string) {
    this.browser = browser;
    this.profile = profile;
    this.ended = new Promise(resolve => {
      const end = (reason: string) => {
        this.failure = new BrowserFailure(`${reason}\n${this.errorOutput}`.trim());
        this.rejectAll(this.failure);
        resolve();
      };
      browser.once('error', error => end(`The browser can't be started: ${error.message}`));
      browser.once('close', () => end('The browser has ended.'));
    });
    browser.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.errorOutput = (this.errorOutput + text).slice(-1000);
    });
    // Fails when the browser ends in the middle of a command. Its end is noticed above.
    this.input.on('error', () => {});
    this.receiveFrom(this.browser.stdio[4] as Readable);
  }

  async prepare({ width, height }: PageSize): Promise<void> {
    const { targetId } = await this.send('Target.createTarget', { url: 'about:blank' });
    const { sessionId } = await this.send('Target.attachToTarget', { targetId, flatten: true });
    this.sessionId = String(sessionId);
    await this.send('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: 1,
      mobile: false,
    });
  }

  /** Shows the file and waits until its pictures and fonts are there. */
  async open(file: string): Promise<void> {
    const { errorText } = await this.send('Page.navigate', { url: pathToFileURL(file).href });
    if (errorText) throw new Error(`The page can't be opened: ${errorText}`);
    await this.run(`new Promise(resolve => {
      const finish = () => document.fonts.ready.then(() => resolve());
      if (document.readyState === 'complete') finish();
      else addEventListener('load', finish);
    })`);
  }

  /**
   * Runs a function inside of the page, with copies of the values. It sees nothing of its file but the
   * functions in `helpers`.
   */
  async evaluate<Values extends unknown[], Value>(
    run: (...values: Values) => Value,
    values: Values,
    helpers: ReadonlyArray<(...values: never) => unknown> = [],
  ): Promise<Value> {
    const texts = values.map(value => JSON.stringify(value)).join(', ');
    const expression = `(() => {\n${helpers.join('\n')}\nreturn (${run})(${texts});\n})()`;
    return (await this.run(expression)) as Value;
  }

  /** What the page looks like, as PNG. */
  async takePicture(): Promise<Buffer> {
    const { data } = await this.send('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(String(data), 'base64');
  }

  async close(): Promise<void> {
    this.send('Browser.close').catch(() => {});
    const timer = setTimeout(() => this.browser.kill('SIGKILL'), END_TIMEOUT_MS);
    await this.ended;
    clearTimeout(timer);
    // While it runs, the browser writes into its folder.
    await rm(this.profile, { recursive: true, force: true, maxRetries: 10 });
  }

  private get input(): Writable {
    return this.browser.stdio[3] as Writable;
  }

  private async run(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = (await this.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    })) as {
      result: { value?: unknown };
      exceptionDetails?: { exception?: { description?: string } };
    };
    if (exceptionDetails)
      throw new Error(exceptionDetails.exception?.description ?? 'Script failed');
    return result.value;
  }

  private async send(method: string, params: object = {}): Promise<Result> {
    if (this.failure) throw this.failure;
    const id = ++this.lastId;
    let timer: NodeJS.Timeout;
    return new Promise<Result>((resolve, reject) => {
      const seconds = COMMAND_TIMEOUT_MS / 1000;
      timer = setTimeout(
        () => reject(new BrowserFailure(`The browser did not answer within ${seconds} s.`)),
        COMMAND_TIMEOUT_MS,
      );
      this.commands.set(id, { resolve, reject });
      // What concerns the browser as a whole belongs to no page.
      const sessionId = method.startsWith('Browser.') ? undefined : this.sessionId;
      this.input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    }).finally(() => {
      clearTimeout(timer);
      this.commands.delete(id);
    });
  }

  private receiveFrom(output: Readable): void {
    let rest = '';
    output.on('error', () => {});
    output.setEncoding('utf8').on('data', (text: string) => {
      const messages = (rest + text).split('\0');
      rest = messages.pop() ?? '';
      for (const message of messages) this.receive(JSON.parse(message));
    });
  }

  private receive(message: { id?: number; result?: Result; error?: { message: string } }): void {
    const command = message.id === undefined ? undefined : this.commands.get(message.id);
    if (message.error) command?.reject(new Error(message.error.message));
    else command?.resolve(message.result ?? {});
  }

  private rejectAll(error: Error): void {
    for (const { reject } of this.commands.values()) reject(error);
  }
}
