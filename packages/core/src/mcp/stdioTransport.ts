/**
 * A tool server that is a child process. The library's own transport learns of a server's end only
 * when everything that the server has started is gone too, and would leave that behind.
 */
import type { ChildProcess } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import {
  type JSONRPCMessage,
  serializeMessage,
  type Transport,
} from '@modelcontextprotocol/client';
import spawn from 'cross-spawn';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isExitCleanupRunning } from '../runtime/exitCleanup.ts';
import {
  activeChildProcesses,
  isGroupAlive,
  releaseCommand,
} from '../shell/execution/runningProcesses.ts';
import { hasErrorCode, normalizeError } from '../utils/errors/errors.ts';
import { isPidAlive, isZombie } from '../utils/process/processIdentity.ts';
import { cutTextStart } from '../utils/text/formatters.ts';
import { sanitizeMultilineForDisplay } from '../utils/text/sanitizeText.ts';
import { listDescendantPids, sigkillPids, sigtermPids } from './mcpProcessTree.ts';
import { MAX_MESSAGE_BYTES, readServerMessages } from './serverMessages.ts';

export interface StdioServer {
  name: string;
  command: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
  cwd?: string;
}

export class StdioServerTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;

  private readonly server: StdioServer;
  /** A line that has begun. */
  private begun: Buffer[] = [];
  private begunBytes = 0;
  private child: ChildProcess | undefined;
  private errorOutput = '';
  private isClosed = false;

  constructor(server: StdioServer) {
    this.server = server;
  }

  get pid(): number | undefined {
    return this.child?.pid;
  }

  async start(): Promise<void> {
    if (this.isClosed) throw new Error('The connection was closed.');
    const { name, command, args, env, cwd } = this.server;
    const child = spawn(command, [...args], {
      ...(cwd ? { cwd } : {}),
      env,
      stdio: 'pipe',
      // A group of its own: the keys that end a program in the terminal are not meant for it, and
      // whatever it starts can be ended with it.
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    this.child = child;
    if (child.pid !== undefined) activeChildProcesses.add(child.pid);

    child.stdout?.on('data', chunk => this.read(chunk));
    child.stderr?.on('data', chunk => {
      const text = String(chunk);
      serverLog.debug(`[${name}] ${text.trimEnd()}`);
      this.errorOutput = cutTextStart(this.errorOutput + text, ERROR_OUTPUT_CHARS);
    });
    for (const stream of [child.stdin, child.stdout, child.stderr]) {
      stream?.on('error', error => this.onerror?.(error));
    }
    child.once('exit', () => void this.handleExit(child.pid));
    // A server that has closed its output can answer no more, though it may still run.
    child.stdout?.once('end', () => void this.handleExit(child.pid));
    await new Promise<void>((resolve, reject) => {
      child.once('spawn', resolve);
      child.on('error', error => {
        reject(this.explainStartFailure(error));
        this.onerror?.(error);
      });
    });
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const stdin = this.child?.stdin;
    if (!stdin?.writable || this.isClosed) throw new Error('Connection closed');
    if (stdin.write(serializeMessage(message))) return;
    await new Promise<void>(resolve => {
      const done = () => {
        stdin.off('drain', done);
        stdin.off('close', done);
        resolve();
      };
      stdin.on('drain', done);
      stdin.on('close', done);
    });
  }

  /** Ends the server with everything that it has started. */
  async close(): Promise<void> {
    if (this.isClosed) return this.ending;
    this.isClosed = true;
    const { pid } = this;
    this.ending = pid === undefined ? undefined : this.end(pid);
    await this.ending;
    this.begun = [];
    this.onclose?.();
  }

  private ending: Promise<void> | undefined;

  /** What the server last wrote to its error output, which mostly says why it does not work. */
  getErrorOutput(): string {
    return sanitizeMultilineForDisplay(this.errorOutput).trim();
  }

  private read(chunk: Buffer): void {
    if (this.isClosed) return;
    const end = chunk.lastIndexOf('\n');
    this.begun.push(chunk.subarray(0, end < 0 ? undefined : end));
    this.begunBytes += chunk.length;
    if (this.begunBytes > MAX_MESSAGE_BYTES) {
      // What follows can't be told from the rest of it.
      this.onerror?.(new Error(`A message is longer than ${MAX_MESSAGE_BYTES} bytes.`));
      void this.close();
      return;
    }
    if (end < 0) return;
    const lines = Buffer.concat(this.begun).toString().split('\n');
    this.begun = [chunk.subarray(end + 1)];
    this.begunBytes = chunk.length - end - 1;
    for (const line of lines) this.take(line);
  }

  private take(line: string): void {
    try {
      for (const message of readServerMessages(line)) this.onmessage?.(message);
    } catch (error) {
      // Servers also print remarks there.
      if (!(error instanceof SyntaxError)) this.onerror?.(normalizeError(error));
    }
  }

  private async handleExit(pid: number | undefined): Promise<void> {
    // What it has written before may still be on its way.
    await delay(LAST_OUTPUT_MS, undefined, { ref: false });
    if (this.isClosed) return;
    this.isClosed = true;
    this.ending = pid === undefined ? undefined : this.endWhatStays(pid, []);
    this.onclose?.();
  }

  private async end(pid: number): Promise<void> {
    const descendants = isGroupAlive(pid) ? await listDescendantPids(pid) : [];
    this.child?.stdin?.end();
    await waitUntil(() => isGone(pid, descendants), getGraceMs());
    await this.endWhatStays(pid, descendants);
  }

  /** Most servers end with their input. The others are asked, and then made to. */
  private async endWhatStays(pid: number, descendants: readonly number[]): Promise<void> {
    const group = process.platform === 'win32' ? pid : -pid;
    let isKilled = false;
    for (const endAll of [sigtermPids, sigkillPids]) {
      if (isGone(pid, descendants)) break;
      endAll([group, ...descendants.filter(isRunning)]);
      isKilled = endAll === sigkillPids;
      // What is killed is gone, though the system may take a while to say so.
      if (isKilled && isExitCleanupRunning()) break;
      await waitUntil(() => isGone(pid, descendants), getGraceMs());
    }
    const { stdin, stdout, stderr } = this.child ?? {};
    for (const stream of [stdin, stdout, stderr]) stream?.destroy();
    releaseCommand(pid, isKilled);
  }

  private explainStartFailure(error: Error): Error {
    const { command, cwd } = this.server;
    if (!hasErrorCode(error, 'ENOENT')) return error;
    const folder = cwd ? ` (started in ${cwd})` : '';
    return new Error(`Command not found: ${command}${folder}`);
  }
}

function isGone(pid: number, descendants: readonly number[]): boolean {
  return !isGroupAlive(pid) && !descendants.some(isRunning);
}

function isRunning(pid: number): boolean {
  return isPidAlive(pid) && !isZombie(pid);
}

/** The end of the whole process waits for no server long. */
function getGraceMs(): number {
  return isExitCleanupRunning() ? 300 : 1_000;
}

async function waitUntil(isDone: () => boolean, limitMs: number): Promise<boolean> {
  const end = Date.now() + limitMs;
  while (!isDone()) {
    if (Date.now() >= end) return false;
    await delay(LOOK_AGAIN_MS);
  }
  return true;
}

const ERROR_OUTPUT_CHARS = 2_000;
const LAST_OUTPUT_MS = 50;
const LOOK_AGAIN_MS = 20;

const serverLog = createDebugLogger('MCP');
