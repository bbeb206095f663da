/** An editor as the agent sees it: the official library, with answers from a table. */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { Readable, Writable } from 'node:stream';
import {
  type ClientCapabilities,
  type ClientConnection,
  type ContentBlock,
  client,
  type InitializeResponse,
  type NewSessionRequest,
  type NewSessionResponse,
  ndJsonStream,
  type PromptResponse,
  type RequestPermissionRequest,
} from '@agentclientprotocol/sdk';
import { Changes } from '../conditions/changes.ts';
import type { TestHome } from '../homes/createTestHome.ts';
import { tarnProgram } from '../projectFolder.ts';

// biome-ignore lint/suspicious/noExplicitAny: the tests look at members of parsed JSON
export type Frame = Record<string, any>;

export interface AcpClientOptions {
  home: TestHome;
  capabilities?: ClientCapabilities;
  env?: Record<string, string>;
  programArguments?: readonly string[];
  /** Chooses among the options of a question by its id; left out, the question stays open. */
  answer?: (question: RequestPermissionRequest) => string | object | undefined;
  /** Handlers for whatever else the agent may ask, by method. */
  handlers?: Record<string, (params: Frame) => unknown>;
  /** Sent with `initialize`. */
  meta?: object;
  /** Starts the agent as the daemon does, which may ask for more. */
  isDaemon?: boolean;
}

/**
 * The child gets this value in its environment and again in `initialize`, so both must take it
 * from here.
 */
const PARENT_SECRET = randomBytes(32).toString('base64url');

/**
 * Runs the agent as a child process and talks to it through the library's connection, while a
 * second listener on the same output records the raw messages in `frames`. `start` is the way in,
 * because the constructor alone sends no `initialize`.
 */
export class AcpTestClient {
  readonly child: ChildProcessWithoutNullStreams;
  readonly ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  readonly connection: ClientConnection;
  /** Each line that the agent has written, parsed. */
  readonly frames: Frame[] = [];
  /**
   * Signalled after output, after a question has been put to `answer` and at the end of the
   * process, so that `waitFor` looks again.
   */
  readonly changes = new Changes();
  stderr = '';

  constructor({
    home,
    env,
    programArguments = [],
    answer = () => 'proceed_once',
    handlers = {},
    isDaemon = false,
  }: AcpClientOptions) {
    // Later spreads win: `env` overrules the home's variables, and the daemon's two overrule both.
    this.child = spawn(process.execPath, [tarnProgram, '--acp', ...programArguments], {
      cwd: home.project,
      env: {
        ...home.env,
        ...env,
        ...(isDaemon && { TARN_ACP_PARENT_CAPABILITY: PARENT_SECRET, TARN_CODE_SERVE: '1' }),
      },
    });
    this.child.stderr.setEncoding('utf8').on('data', text => {
      this.stderr += text;
      this.changes.changed();
    });
    // Latin-1 keeps one character per byte, so a UTF-8 character cut by a chunk survives. Of "é",
    // the bytes C3 A9, the first may wait in `rest` until the second comes; only whole lines are
    // decoded as UTF-8.
    let rest = '';
    this.child.stdout.on('data', (chunk: Buffer) => {
      const lines = `${rest}${chunk.toString('latin1')}`.split('\n');
      // The last piece has no line feed yet: 'a\nb' yields the line 'a' and keeps 'b', and a chunk
      // that ends with a line feed leaves ''.
      rest = lines.pop() ?? '';
      // Fails the test when anything but the protocol is on standard output.
      for (const line of lines) {
        this.frames.push(JSON.parse(Buffer.from(line, 'latin1').toString('utf8')));
      }
      this.changes.changed();
    });
    // Waits for `close` rather than `exit`, since output may still arrive after the exit; `frames`
    // and `stderr` are complete by then.
    this.ended = new Promise(resolve => {
      this.child.once('close', (code, signal) => {
        this.changes.changed();
        resolve({ code, signal });
      });
    });
    const app = client({ name: 'test' })
      .onRequest('session/request_permission', async ({ params }) => {
        const optionId = answer(params);
        this.changes.changed();
        // A promise that never settles keeps the question open. An object below is sent as the
        // whole response, and a string becomes the chosen option.
        if (optionId === undefined) return new Promise(() => {});
        if (typeof optionId === 'object') return optionId as never;
        return { outcome: { outcome: 'selected', optionId } };
      })
      .onNotification('session/update', () => {})
      .onNotification('*', () => {});
    for (const [method, handler] of Object.entries(handlers)) {
      // The middle function hands on the parameters as they came, so a handler sees them
      // unchecked.
      app.onRequest(
        method,
        params => params as Frame,
        ({ params }) => handler(params),
      );
    }
    const stdin = Writable.toWeb(this.child.stdin) as WritableStream<Uint8Array>;
    const stdout = Readable.toWeb(this.child.stdout) as ReadableStream<Uint8Array>;
    this.connection = app.connect(ndJsonStream(stdin, stdout));
  }

  static async start(options: AcpClientOptions): Promise<AcpTestClient> {
    const started = new AcpTestClient(options);
    // `meta` can replace the list of offers, but not the daemon's secret, which is spread last.
    await started.request<InitializeResponse>('initialize', {
      protocolVersion: 1,
      clientCapabilities: options.capabilities ?? {},
      _meta: {
        'tarn.client.offers': Object.keys(options.handlers ?? {}),
        ...options.meta,
        ...(options.isDaemon && { 'tarn.daemon.parentCapability': PARENT_SECRET }),
      },
    });
    return started;
  }

  request<Answer = Frame>(method: string, params: object = {}): Promise<Answer> {
    return this.connection.agent.request<Answer>(method, params);
  }

  newSession(cwd: string, request: Partial<NewSessionRequest> = {}): Promise<NewSessionResponse> {
    // `request` is spread last, so a test can replace even `cwd` and the empty server list.
    return this.request('session/new', { cwd, mcpServers: [], ...request });
  }

  prompt(sessionId: string, text: string | ContentBlock[]): Promise<PromptResponse> {
    const prompt = typeof text === 'string' ? [{ type: 'text', text }] : text;
    return this.request('session/prompt', { sessionId, prompt });
  }

  cancel(sessionId: string): Promise<void> {
    // A notification gets no answer, so the promise doesn't tell whether the prompt has stopped.
    return this.connection.agent.notify('session/cancel', { sessionId });
  }

  /** What the agent has told of a session. */
  updates(sessionId?: string): Frame[] {
    // Read from the recorded lines, in the order of their arrival; the connection's own handlers
    // for updates do nothing.
    return this.frames
      .filter(({ method }) => method === 'session/update')
      .filter(({ params }) => !sessionId || params.sessionId === sessionId)
      .map(({ params }) => params.update);
  }

  /** What the agent has said, joined. */
  text(sessionId?: string): string {
    return this.updates(sessionId)
      .filter(({ sessionUpdate }) => sessionUpdate === 'agent_message_chunk')
      .map(({ content }) => content.text)
      .join('');
  }

  /**
   * `isThere` is looked at once now and then after each change, so it must rest on something that
   * signals `changes`. On timeout the error shows the last five frames and the end of standard
   * error.
   */
  async waitFor(isThere: () => boolean): Promise<void> {
    const describe = () =>
      `The last frames: ${JSON.stringify(this.frames.slice(-5))}\n${this.stderr.slice(-2_000)}`;
    await this.changes.until(isThere, { describe });
  }

  async close(): Promise<{ code: number | null; signal: NodeJS.Signals | null }> {
    // No signal is sent: the end of its input asks the agent to leave, and this waits for as long
    // as it runs.
    this.child.stdin.end();
    return this.ended;
  }
}
