/** Drives one tarn as a program does: one JSON message a line, in both directions. */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';

// biome-ignore lint/suspicious/noExplicitAny: the tests look at members of parsed JSON
export type Line = Record<string, any>;

/**
 * Keeps every line the program has printed and lets a test wait for the one it needs. `next` moves
 * a position forward through the lines, so lines skipped on the way are not found by later calls.
 */
export class StreamDriver {
  readonly child: ChildProcessWithoutNullStreams;
  readonly lines: Line[] = [];
  stderr = '';
  readonly ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  private readonly waiters = new Set<() => void>();
  /**
   * Index of the first line that `next` may still return.
   */
  private taken = 0;
  private requests = 0;

  constructor(home: TestHome, programArguments: string[] = [], env: Record<string, string> = {}) {
    this.child = spawn(
      process.execPath,
      [tarnProgram, '--input-format', 'stream-json', ...programArguments],
      { cwd: home.project, env: { ...home.env, ...env } },
    );
    this.child.stderr.setEncoding('utf8').on('data', text => {
      this.stderr += text;
    });
    createInterface({ input: this.child.stdout }).on('line', line => {
      // Fails the test when anything but the protocol is on standard output.
      this.lines.push(JSON.parse(line));
      // Runs after the line was stored, as the checks search `lines`. A check that succeeds
      // removes itself, which a Set allows during the loop.
      for (const check of this.waiters) check();
    });
    this.ended = new Promise(resolve => {
      this.child.once('close', (code, signal) => resolve({ code, signal }));
    });
  }

  send(...messages: object[]): void {
    this.child.stdin.write(messages.map(message => `${JSON.stringify(message)}\n`).join(''));
  }

  prompt(text: string): void {
    this.send({ type: 'user', message: { role: 'user', content: text } });
  }

  /** The next line that fits, beginning behind the last one that was waited for. */
  async next(fits: (line: Line) => boolean): Promise<Line> {
    let found: number;
    const isThere = () => {
      found = this.lines.findIndex((line, index) => index >= this.taken && fits(line));
      return found >= 0;
    };
    // Lines that are already there are found without waiting, even after the program has ended.
    if (!isThere()) {
      await new Promise<void>((resolve, reject) => {
        const check = () => {
          if (!isThere()) return;
          this.waiters.delete(check);
          resolve();
        };
        this.waiters.add(check);
        // Without this a test would wait for a line that can no longer come. If the line was found
        // earlier, the late rejection has no effect.
        this.ended.then(() => reject(new Error(`tarn has ended: ${this.stderr}`)));
      });
    }
    this.taken = found! + 1;
    return this.lines[found!]!;
  }

  result(): Promise<Line> {
    return this.next(line => line['type'] === 'result');
  }

  /** Gives the response to a control request. */
  async ask(subtype: string, fields: object = {}): Promise<Line> {
    const request_id = `r${++this.requests}`;
    this.send({ type: 'control_request', request_id, request: { subtype, ...fields } });
    // Waiting for the response moves the position, so it is put back afterwards: events printed
    // before the response can still be found by `next`. Matching by `request_id` keeps responses
    // to other requests apart.
    const { taken } = this;
    const { response } = await this.next(line => line['response']?.request_id === request_id);
    this.taken = taken;
    return response;
  }

  /**
   * The reply carries the question's own `request_id`, which tells the program what is being
   * answered.
   */
  answer(question: Line, payload: object): void {
    const { request_id } = question;
    const response = { subtype: 'success', request_id, payload };
    this.send({ type: 'control_response', response });
  }

  /**
   * Ends the input but sends no signal, so the promise settles only when the program finishes by
   * itself.
   */
  close(): Promise<{ code: number | null; signal: NodeJS.Signals | null }> {
    this.child.stdin.end();
    return this.ended;
  }
}
