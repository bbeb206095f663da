/** An agent that runs as a child of this process, and the one way to start it. */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { InitializeRequest, InitializeResponse } from '@agentclientprotocol/sdk';
import {
  endWithOwner,
  mayOutliveOwner,
  prepareEndWithOwner,
} from '@tarn-code/core/runtime/endWithOwner';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { ChannelLivenessMonitor } from '../bridge/channelLiveness.ts';
import {
  AgentStartError,
  BridgeChannelClosedError,
  MissingCliEntryError,
} from '../errors/serveErrors.ts';
import { SERVE_STATUS_EXT_METHODS } from '../protocol/extMethods.ts';
import { CLIENT_META_KEYS, DAEMON_META_KEYS } from '../protocol/metaKeys.ts';
import { DEFAULT_INIT_TIMEOUT_MS } from '../timeouts/agentTimeouts.ts';
import type { AcpConnection } from '../transport/acpConnection.ts';
import type { NdJsonStreamLimits } from '../transport/ndJsonLimits.ts';
import { createAgentEnvironment, getAcpMemoryArgs } from './childLaunch.ts';
import type { ProcessTable } from './processTable.ts';
import { lookAtProcesses, watchProcesses } from './processWatch.ts';
import { createStderrForwarder } from './stderrForwarder.ts';
import { EXIT_DEADLINE_MS, TERM_GRACE_MS, TrackedChild } from './trackedChild.ts';

export interface AgentChildOptions {
  /** The running program's own `index.js`. */
  entryScript: string;
  /** Options behind `--acp`. */
  args?: readonly string[];
  /** The workspace. */
  cwd: string;
  /** All that the agent is to have. Only secrets of the parent are taken out, and marks of ours added. */
  env: NodeJS.ProcessEnv;
  /** What the agent may ask for, by method. `initialize` offers exactly these. */
  handlers?: Readonly<Record<string, AgentRequestHandler>>;
  /**
   * Gets the agent's updates in their order. They are called without waiting for earlier ones; while
   * many are unsettled, nothing more is read from the agent.
   */
  onNotification?: (method: string, params: unknown) => void | Promise<void>;
  /** Gets each line that the agent writes on its standard error, without its credentials. */
  onDiagnosticLine?: (line: string, level: 'warn') => void;
  limits?: Partial<NdJsonStreamLimits>;
  /** 60 seconds, unless given. */
  initializeTimeoutMs?: number;
  /** After how much silence the agent is asked whether it lives. 30 seconds, unless given. */
  livenessIntervalMs?: number;
}

/**
 * The signal is aborted when the agent takes the question back, and when it ends. What a handler
 * throws reaches the agent without details; an `AcpRequestError` chooses what it learns.
 */
export type AgentRequestHandler = (params: unknown, signal: AbortSignal) => unknown;

export interface AgentRequestOptions {
  /** Ends the wait with a `BridgeTimeoutError`. There is none unless given. */
  timeoutMs?: number | undefined;
  /** Ends the wait with the signal's reason, and asks the agent to stop. */
  signal?: AbortSignal | undefined;
  /** Names the request in errors. The method, unless given. */
  label?: string;
}

export interface AgentChild {
  readonly pid: number;
  /** The agent's answer to `initialize`. */
  readonly capabilities: InitializeResponse;
  /** Settles when the process has ended and its last words were passed on. Never fails. */
  readonly exited: Promise<ChildExit | undefined>;
  /** Settles with the reason when the agent can't be understood any more. It is ended then. */
  readonly transportFailed: Promise<Error>;
  /**
   * Fails with an `AgentRequestError` when the agent refuses, and with a `BridgeChannelClosedError`
   * when it ends before it has answered.
   */
  request<Answer = unknown>(
    method: string,
    params: object,
    options?: AgentRequestOptions,
  ): Promise<Answer>;
  /** Needs no answer. What is sent to an agent that has ended is dropped. */
  notify(method: string, params: object): void;
  /** Lets the agent store its sessions and leave, and ends it by force if it doesn't. */
  kill(): Promise<void>;
  /**
   * Ends the agent with all that it has started before it returns. Who ends several children reads the
   * table of processes once for all of them; null means that it couldn't be read.
   */
  killSync(table?: ProcessTable | null): void;
}

export interface ChildExit {
  exitCode: number | null;
  signalCode: NodeJS.Signals | null;
}

export async function startAgentChild(options: AgentChildOptions): Promise<AgentChild> {
  const { entryScript } = options;
  if (!existsSync(entryScript)) throw new MissingCliEntryError(entryScript);
  const secret = randomBytes(32).toString('base64url');
  const agent = new RunningAgent(await spawnAgent(options, secret), options);
  // The library of the protocol is loaded while the agent starts.
  await agent.connect();
  await agent.initialize(secret);
  return agent;
}

async function spawnAgent(
  { entryScript, args = [], cwd, env }: AgentChildOptions,
  secret: string,
): Promise<ChildProcessWithoutNullStreams> {
  try {
    const child = spawn(process.execPath, [...getAcpMemoryArgs(), entryScript, '--acp', ...args], {
      cwd,
      env: createAgentEnvironment(env, secret),
      // On Windows it would get a window of its own.
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    if (child.pid !== undefined) return child;
    // Some reasons are thrown, others come later. Such a child may even lack its streams.
    const [error] = await once(child, 'error');
    throw error;
  } catch (error) {
    const reason = `the system refused to run it in ${cwd}: ${getErrorMessage(error)}`;
    throw new AgentStartError(reason, error);
  }
}

class RunningAgent implements AgentChild {
  capabilities: InitializeResponse = { protocolVersion: PROTOCOL_VERSION };
  readonly transportFailed: Promise<Error>;
  readonly exited: Promise<ChildExit | undefined>;
  private readonly options: AgentChildOptions;
  private readonly child: ChildProcessWithoutNullStreams;
  private readonly tracked: TrackedChild;
  /** Settles when all that the agent has written was read. */
  private readonly closed: Promise<unknown>;
  private readonly failure = createDeferred<Error>();
  private readonly lastLines: string[] = [];
  private connection: AcpConnection | undefined;
  private liveness: ChannelLivenessMonitor | undefined;
  private end: Promise<void> | undefined;

  constructor(child: ChildProcessWithoutNullStreams, options: AgentChildOptions) {
    this.options = options;
    this.child = child;
    this.transportFailed = this.failure.promise;
    this.closed = new Promise(resolve => child.once('close', resolve));
    this.tracked = new TrackedChild(child, { ownsProcessTree: true });
    watchProcesses(this.tracked, () => this.kill());
    this.bindToThisProcess();
    this.forwardStderr();
    this.exited = this.tracked.exited.then(exit => this.closeAfterEnd(exit));
  }

  get pid(): number {
    return this.child.pid ?? 0;
  }

  async connect(): Promise<void> {
    const { AcpConnection } = await import('../transport/acpConnection.ts');
    const { limits, handlers = {}, onNotification = () => {} } = this.options;
    this.connection = new AcpConnection(this.child.stdout, this.child.stdin, {
      limits,
      handlers,
      onNotification,
      onTransportError: (error, description) => void this.fail(error, description),
      log: line => writeStderrLineSafe(`${this.prefix}${line}`),
    });
  }

  async initialize(secret: string): Promise<void> {
    const { handlers = {}, initializeTimeoutMs = DEFAULT_INIT_TIMEOUT_MS } = this.options;
    const offers = Object.keys(handlers);
    const request: InitializeRequest = {
      protocolVersion: PROTOCOL_VERSION,
      clientCapabilities: {
        fs: {
          readTextFile: offers.includes('fs/read_text_file'),
          writeTextFile: offers.includes('fs/write_text_file'),
        },
      },
      _meta: { [CLIENT_META_KEYS.offers]: offers, [DAEMON_META_KEYS.parentCapability]: secret },
    };
    try {
      this.capabilities = await this.request('initialize', request, {
        timeoutMs: initializeTimeoutMs,
      });
    } catch (error) {
      throw await this.giveUpStart(error);
    }
    this.liveness = new ChannelLivenessMonitor({
      ping: timeoutMs => this.request(SERVE_STATUS_EXT_METHODS.agentPing, {}, { timeoutMs }),
      getLastHeard: () => this.connection?.lastHeard ?? 0,
      onFailure: failure => void this.fail(failure),
      intervalMs: this.options.livenessIntervalMs,
    });
  }

  async request<Answer = unknown>(
    method: string,
    params: object,
    options: AgentRequestOptions = {},
  ): Promise<Answer> {
    if (!this.connection) throw new BridgeChannelClosedError(options.label ?? method);
    return this.connection.request<Answer>(method, params, options);
  }

  notify(method: string, params: object): void {
    this.connection?.notify(method, params);
  }

  kill(): Promise<void> {
    this.end ??= this.runEnd();
    return this.end;
  }

  killSync(table?: ProcessTable | null): void {
    this.liveness?.stop();
    this.tracked.killSync(table);
  }

  private async runEnd(): Promise<void> {
    this.liveness?.stop();
    // Whatever the agent leaves behind has no parent later by which it could be found.
    await lookAtProcesses();
    // The agent then stops its turns, runs hooks and stores its sessions. Windows knows no other request
    // that a process could act on.
    this.child.stdin.end();
    if (!(await this.endsWithin(TERM_GRACE_MS))) await this.tracked.terminate();
    // This process may be about to end, too.
    await settlesWithin(this.tracked.released, LEFTOVERS_MS);
  }

  /** Nothing that comes from the agent can be trusted any more, or nothing comes. */
  private async fail(error: Error, description = error.message): Promise<void> {
    this.liveness?.stop();
    // Pipes break before the end of a process is known, which says all.
    if (isEndOfPipe(error) && (this.end || (await this.endsWithin(EXIT_NEWS_MS)))) return;
    this.failure.resolve(error);
    writeStderrLineSafe(`${this.prefix}is ended: ${description}`);
    const problem = await this.tracked.terminate().then(() => undefined, getErrorMessage);
    // That it didn't end well is no news here.
    if (problem && !(await this.endsWithin(0))) writeStderrLineSafe(problem);
  }

  private async closeAfterEnd(exit: ChildExit | undefined): Promise<ChildExit | undefined> {
    this.liveness?.stop();
    // What the agent has started may hold its pipes open for ever.
    const late = setTimeout(() => this.connection?.close(), EXIT_NEWS_MS);
    await this.connection?.closed;
    clearTimeout(late);
    return exit;
  }

  /** When this process is killed, the agent notices it only as long as it reacts. */
  private bindToThisProcess(): void {
    const { pid } = this;
    if (!pid) return;
    prepareEndWithOwner(EXIT_DEADLINE_MS / 1_000);
    endWithOwner(pid);
    void this.tracked.exited.then(() => mayOutliveOwner(pid));
  }

  private endsWithin(limitMs: number): Promise<boolean> {
    return settlesWithin(this.tracked.exited, limitMs);
  }

  /** Leaves no process, and says why there is no agent. */
  private async giveUpStart(error: unknown): Promise<AgentStartError> {
    const isGone =
      error instanceof BridgeChannelClosedError && (await this.endsWithin(EXIT_NEWS_MS));
    this.tracked.killSync();
    const exit = await this.tracked.exited;
    await settlesWithin(this.closed, EXIT_NEWS_MS);
    const reason = isGone ? describeExit(exit) : getErrorMessage(error);
    return new AgentStartError([reason, ...this.lastLines].join('\n'), error);
  }

  /** Stands before all that is said of this agent. */
  private get prefix(): string {
    return `[agent ${this.pid}] `;
  }

  private forwardStderr(): void {
    const { prefix } = this;
    const { onData, onEnd } = createStderrForwarder({
      prefix,
      onDiagnosticLine: (line, level) => {
        const ownLine = line.slice(prefix.length);
        this.lastLines.push(ownLine.slice(0, MAX_KEPT_LINE_CHARS));
        if (this.lastLines.length > KEPT_LINES) this.lastLines.shift();
        this.options.onDiagnosticLine?.(ownLine, level);
      },
    });
    this.child.stderr.setEncoding('utf8').on('data', onData).on('end', onEnd);
  }
}

async function settlesWithin(event: Promise<unknown>, limitMs: number): Promise<boolean> {
  const limit = createDeferred<boolean>();
  const timer = setTimeout(() => limit.resolve(false), limitMs);
  const hasSettled = await Promise.race([event.then(() => true), limit.promise]);
  clearTimeout(timer);
  return hasSettled;
}

function describeExit(exit: ChildExit | undefined): string {
  return exit?.signalCode
    ? `it was ended by ${exit.signalCode}`
    : `it ended with status ${exit?.exitCode}`;
}

function isEndOfPipe(error: Error): boolean {
  const code = 'code' in error ? String(error.code) : '';
  return code === 'ndjson_unexpected_eof' || /^(?:EPIPE|ECONNRESET|ERR_STREAM_\w+)$/.test(code);
}

const PROTOCOL_VERSION = 1;
/** Between the end of a process and the news of it. */
const EXIT_NEWS_MS = 1_000;
/** For what the agent has started and left. */
const LEFTOVERS_MS = 5_000;
const KEPT_LINES = 10;
const MAX_KEPT_LINE_CHARS = 1_000;
