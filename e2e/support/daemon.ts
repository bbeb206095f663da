/*
 * Starts the built daemon as a child process and talks to it over HTTP as an outside client would.
 * Starting it registers its end with the running test, gathers its output and takes the address
 * from there; plain calls and the reading of a session's event stream then build on that address.
 * Streamed events are cut from the raw text of the response, so a test sees what really was sent.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { endAfterTest, home, server } from './scenario.ts';

export interface TestDaemon {
  url: string;
  child: ChildProcess;
  /** What it has printed. */
  lines: string[];
  exited: Promise<unknown>;
  /** Sends JSON where there is a body, and gives status and answer. */
  call: (method: string, path: string, body?: unknown, headers?: object) => Promise<DaemonAnswer>;
}

export interface DaemonAnswer {
  status: number;
  body: Frame;
  headers: Headers;
}

/** Starts the built daemon in the test's project and waits for its address. */
export async function startDaemon(
  args: string[] = [],
  env: object = {},
  program = tarnProgram,
): Promise<TestDaemon> {
  // Port 0 lets the system choose a free one, so daemons of parallel tests don't collide. In the
  // environment below, the caller's variables win over all others.
  const child = spawn(process.execPath, [program, 'serve', '--port', '0', ...args], {
    cwd: home.project,
    env: { ...process.env, ...home.env, ...server.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // Listened for right after the start, so that an early exit isn't missed by the clean-up or by
  // the race below.
  const exited = once(child, 'exit');
  endAfterTest(async () => {
    child.kill();
    await exited;
  });
  const lines: string[] = [];
  createInterface({ input: child.stderr }).on('line', line => lines.push(line));
  const output = createInterface({ input: child.stdout }).on('line', line => lines.push(line));
  // Goes on at the first line of standard output, or at the exit if the daemon dies without one.
  // The listener that fills `lines` was added first, so that line is already there for the search.
  await Promise.race([once(output, 'line'), exited]);
  // The address is the run of characters up to the next space. Without a match it is empty, and
  // the test can look at `lines` and `exited` for the reason.
  const url = /listening on (\S+)/.exec(lines.join('\n'))?.[1] ?? '';
  return {
    url,
    child,
    lines,
    exited,
    // Only an undefined body counts as none; null is sent as JSON. The caller's headers come last
    // and can replace the content type.
    async call(method, path, body, headers = {}) {
      const response = await fetch(url + path, {
        method,
        headers: { ...(body !== undefined && { 'Content-Type': 'application/json' }), ...headers },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      });
      const text = await response.text();
      // Other answers, such as plain text or an empty body without a content type, are given as
      // text, since parsing them would throw.
      const isJson = response.headers.get('Content-Type')?.includes('json');
      return {
        status: response.status,
        body: isJson ? JSON.parse(text) : text,
        headers: response.headers,
      };
    },
  };
}

export interface StreamedEvent {
  id?: number;
  type: string;
  data: Frame;
}

/** Reads the events of a session as they stand on the wire, until `isDone` or the end. */
export async function readEvents(
  { url }: TestDaemon,
  sessionId: string,
  headers: Record<string, string>,
  isDone: (event: StreamedEvent) => boolean,
): Promise<StreamedEvent[]> {
  const response = await fetch(`${url}/session/${sessionId}/events`, { headers });
  const events: StreamedEvent[] = [];
  let text = '';
  for await (const chunk of response.body ?? []) {
    text += Buffer.from(chunk).toString();
    const frames = text.split('\n\n');
    // The last piece may be half a frame and waits for the next chunk: "a\n\nb" yields the frame
    // "a" and keeps "b".
    text = frames.pop() ?? '';
    for (const frame of frames) {
      // Frames without a data line, such as comments, are passed over. The id and type of an event
      // are taken from its JSON, not from the other lines of the frame.
      const data = /^data: (.*)$/m.exec(frame)?.[1];
      if (data === undefined) continue;
      events.push(JSON.parse(data));
      // The event that ends the reading is part of the result. Returning from within the loop also
      // cancels the response body, so the stream doesn't stay open.
      if (isDone(JSON.parse(data))) {
        return events;
      }
    }
  }
  return events;
}
