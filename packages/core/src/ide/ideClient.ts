/*
 * Finds the companion in the user's editor, keeps one connection to it over stdio or HTTP, and
 * lets changes be shown and decided there. Getting the instance looks for the editor but opens
 * nothing; connect tries the possible companions one after another until one answers. What the
 * companion reports later arrives as notices, which fill ideContextStore or settle the promise
 * that openDiff has handed out. The current client serves as the mark of the connection: handlers
 * compare against it, so that events of one already given up change nothing. State changes run
 * through setState, which also keeps connectedIde and the context store in step.
 */
import type { Client, Transport } from '@modelcontextprotocol/client';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember, readText } from '../utils/json/members.ts';
import { CONTAINER_HOST } from '../utils/network/addressRanges.ts';
import { connectedIde } from './connectedIde.ts';
import {
  getAllConnectionConfigs,
  getLegacyConnectionConfig,
  getStdioConfigFromEnv,
  type IdeConnectionConfig,
  NO_COMPANION,
  validateWorkspacePath,
} from './connectionFiles.ts';
import { type IdeContext, ideContextStore, type OpenFile } from './ideContextStore.ts';
import { detectIde, type IdeInfo } from './ideDetection.ts';
import { getIdeProcessInfo, type IdeProcessInfo } from './ideProcess.ts';

export const IdeConnectionStatus = {
  Connected: 'connected',
  Connecting: 'connecting',
  Disconnected: 'disconnected',
} as const;
export type IdeConnectionStatus = (typeof IdeConnectionStatus)[keyof typeof IdeConnectionStatus];

export interface IdeConnectionState {
  status: IdeConnectionStatus;
  details?: string;
}

/** What became of a change that the editor has shown. Undecided: the question is still open. */
export type DiffOutcome =
  { status: 'accepted'; content: string } | { status: 'rejected' } | { status: 'undecided' };

/** The connection to the companion in the user's editor. One for the whole process. */
export class IdeClient {
  private static instance: Promise<IdeClient> | undefined;

  /**
   * Must be known before the connection file is looked for, since the file is matched by this
   * process's number.
   */
  private ideProcessInfo: IdeProcessInfo | undefined;
  /**
   * At first that of the editor around this terminal, if it has one; after a successful HTTP
   * connection, that of the companion actually reached.
   */
  private connectionConfig: IdeConnectionConfig | undefined;
  private currentIde: IdeInfo | undefined;
  private authToken: string | undefined;
  /**
   * Set while a connection is being made as well as afterwards, so its presence alone doesn't mean
   * Connected.
   */
  private client: Client | undefined;
  /**
   * Refilled at each connection. openDiff and closeDiff look here before they call, and an empty
   * list makes both give up at once.
   */
  private availableTools: string[] = [];
  /**
   * One entry per file whose question is still open, holding the function that resolves openDiff's
   * promise. settleDiff removes the entry.
   */
  private readonly diffResponses = new Map<string, (outcome: DiffOutcome) => void>();
  private readonly statusListeners = new Set<(state: IdeConnectionState) => void>();
  private readonly contextListeners = new Set<() => void>();
  private state: IdeConnectionState = { status: IdeConnectionStatus.Disconnected };

  /** The first call looks for the editor; the answer stays for the life of the process. */
  static getInstance(): Promise<IdeClient> {
    // The promise is kept, not the finished client, so callers that come while the search is still
    // running share it instead of starting a second one.
    IdeClient.instance ??= IdeClient.create();
    return IdeClient.instance;
  }

  private static async create(): Promise<IdeClient> {
    const client = new IdeClient();
    client.ideProcessInfo = await getIdeProcessInfo();
    // Needs ideProcessInfo from the step before, and the detection after it needs both results.
    client.connectionConfig = await client.getConnectionConfigFromFile();
    client.currentIde = detectIde(client.ideProcessInfo, client.connectionConfig?.ideInfo);
    return client;
  }

  getConnectionStatus(): IdeConnectionState {
    return this.state;
  }

  getDetectedIdeDisplayName(): string | undefined {
    return this.currentIde?.displayName;
  }

  /**
   * The listener hears of later changes, not of the present state; ask getConnectionStatus for
   * that. The returned function takes it off again. Adding the same function twice counts once.
   */
  onStatusChange(listener: (state: IdeConnectionState) => void): () => void {
    this.statusListeners.add(listener);
    return () => void this.statusListeners.delete(listener);
  }

  onContextChange(listener: () => void): () => void {
    this.contextListeners.add(listener);
    return () => void this.contextListeners.delete(listener);
  }

  /** The editor of this terminal comes first, then whoever else has this folder open. */
  async connect(): Promise<void> {
    // A second call during Connecting returns here without waiting for the first to finish.
    if (this.state.status !== IdeConnectionStatus.Disconnected) return;
    this.setState(IdeConnectionStatus.Connecting);
    // Both ways to fail end in one string: a returned reason, or the message of something thrown.
    // Undefined means that establish has already set Connected.
    const problem = await this.connectAnywhere().catch(getErrorMessage);
    if (problem !== undefined) this.setState(IdeConnectionStatus.Disconnected, problem);
  }

  async disconnect(): Promise<void> {
    if (this.state.status === IdeConnectionStatus.Disconnected) return;
    // Must come while the client is still set, because closeDiff does nothing without one. The
    // keys are copied since entries can go while a call is awaited.
    for (const filePath of [...this.diffResponses.keys()]) {
      await this.closeDiff(filePath, { suppressNotification: true });
    }
    // The field is cleared before the client is closed, so that the close handler finds it no
    // longer current and doesn't report that the editor has closed the connection.
    const { client } = this;
    this.client = undefined;
    // The questions in the terminal stay.
    this.settleDiffs();
    this.setState(
      IdeConnectionStatus.Disconnected,
      'IDE integration disabled. To enable it again, run /ide enable.',
    );
    await client?.close().catch(error => log.debug('Failed to close transport:', error));
  }

  /** Settles when somebody decides. An editor without this tool decides nothing. */
  async openDiff(filePath: string, newContent: string): Promise<DiffOutcome> {
    if (!this.client || !this.availableTools.includes('openDiff')) return { status: 'undecided' };
    // Registered before the call, because the user's decision comes as a separate notice and may
    // overtake the tool's reply.
    const outcome = new Promise<DiffOutcome>(resolve => this.diffResponses.set(filePath, resolve));
    try {
      const result = await this.callTool('openDiff', { filePath, newContent });
      // A tool reports its own failure in the result rather than by throwing; this sends both
      // kinds through the same catch.
      if (result.isError) throw new Error(readResultText(result));
    } catch (error) {
      log.warn(`The editor can't show the change of ${filePath}:`, error);
      // Without this the promise below would stay open, since no notice will come for a change
      // that was never shown.
      this.settleDiff(filePath, { status: 'undecided' });
    }
    return await outcome;
  }

  /** Gives the text that stood in the editor at last. */
  async closeDiff(
    filePath: string,
    { suppressNotification = false } = {},
  ): Promise<string | undefined> {
    if (!this.client || !this.availableTools.includes('closeDiff')) return undefined;
    try {
      const result = await this.callTool('closeDiff', { filePath, suppressNotification });
      return result.isError ? undefined : readResultText(result);
    } catch (error) {
      log.debug(`The editor did not close the change of ${filePath}:`, error);
      return undefined;
    }
  }

  /** The user has answered in the terminal. */
  async resolveDiffFromCli(filePath: string, outcome: 'accepted' | 'rejected'): Promise<void> {
    // Remembered before the wait, as the mark of this one question. If the editor settles it
    // meanwhile, or openDiff registers the same file anew, the map holds something else afterwards
    // and the answer is dropped.
    const settle = this.diffResponses.get(filePath);
    const content = await this.closeDiff(filePath, { suppressNotification: true });
    // Meanwhile the same file may be shown with another change.
    if (!settle || this.diffResponses.get(filePath) !== settle) return;
    this.settleDiff(
      filePath,
      outcome === 'accepted' && content !== undefined
        ? { status: 'accepted', content }
        : { status: 'rejected' },
    );
  }

  /** Gives the reason when there is nobody. */
  private async connectAnywhere(): Promise<string | undefined> {
    const stdio = getStdioConfigFromEnv();
    if (stdio && (await this.establishStdioConnection(stdio.command, stdio.args))) return undefined;
    const { TARN_CODE_IDE_SERVER_PORT: envPort, TARN_CODE_IDE_WORKSPACE_PATH: envPath } =
      process.env;
    // When the search at the start found no file, it is made once more here, so an editor whose
    // companion started later can still be found.
    const ofEditor = this.connectionConfig ?? (await this.getConnectionConfigFromFile());
    const workspacePath = ofEditor?.workspacePath ?? envPath;
    const check = validateWorkspacePath(workspacePath, process.cwd());
    // An unknown folder is no obstacle; a known one that doesn't fit is. Then the editor's own
    // port and the announced one are passed over, yet the companions of other editors still get
    // their turn.
    const isElsewhere = workspacePath !== undefined && !check.isValid;
    if (!isElsewhere) {
      if (ofEditor?.port && (await this.useConfig(ofEditor))) return undefined;
      const announced = envPort && (await findAnnouncedConfig(envPort));
      if (announced && (await this.useConfig(announced))) return undefined;
    }
    if (await this.tryFallbackPorts()) return undefined;
    return isElsewhere ? check.error : NO_COMPANION;
  }

  /** That of the editor in whose terminal this process runs. */
  private async getConnectionConfigFromFile(): Promise<IdeConnectionConfig | undefined> {
    // May be undefined, and so may a file's ppid. The check below keeps two unknown numbers from
    // counting as a match.
    const pid = this.ideProcessInfo?.pid;
    const legacy = await getLegacyConnectionConfig(pid, undefined);
    if (legacy) return legacy.config;
    return (await getAllConnectionConfigs()).find(({ ppid }) => ppid !== undefined && ppid === pid);
  }

  /** Companions of other editors that have this folder open, then those that don't say what they have. */
  private async tryFallbackPorts(): Promise<boolean> {
    // The port of the editor's own configuration is left out. With 4000 as that port, and others
    // at 4001 (another folder), 4002 (no folder given) and 4003 (this folder), the order is 4003,
    // then 4002; 4001 is in neither group.
    const configs = (await getAllConnectionConfigs()).filter(
      ({ port }) => port !== undefined && port !== this.connectionConfig?.port,
    );
    const isHere = ({ workspacePath }: IdeConnectionConfig) =>
      workspacePath !== undefined && validateWorkspacePath(workspacePath, process.cwd()).isValid;
    const candidates = [
      ...configs.filter(isHere),
      ...configs.filter(({ workspacePath }) => workspacePath === undefined),
    ];
    // One at a time, because each attempt writes the shared token and client.
    for (const config of candidates) if (await this.useConfig(config)) return true;
    return false;
  }

  private async useConfig(config: IdeConnectionConfig): Promise<boolean> {
    // A token is for the companion that has written it, and for no other.
    this.authToken = config.authToken;
    // The token above has to be in place by now, as tryHttpConnect reads it from the field. The
    // configuration and the editor's name change after success, so a failed candidate leaves them
    // as they were.
    if (!config.port || !(await this.establishHttpConnection(config.port))) return false;
    this.connectionConfig = config;
    this.currentIde = detectIde(this.ideProcessInfo ?? NO_PROCESS, config.ideInfo);
    return true;
  }

  private async establishHttpConnection(port: number): Promise<boolean> {
    const { isPortOfOtherUser, LOCAL_HOST, resolveIdeServerHost } = await import(
      './companionTransport.ts'
    );
    // Checked before anything is sent, so that the token doesn't reach a program of another user
    // on this machine.
    if (await isPortOfOtherUser(port)) return false;
    if (await this.tryHttpConnect(port, LOCAL_HOST)) return true;
    // The second host is tried when the resolver names it, that is, not after every refusal on the
    // local one.
    if ((await resolveIdeServerHost()) !== CONTAINER_HOST) return false;
    log.debug(`Trying ${CONTAINER_HOST} instead.`);
    return this.tryHttpConnect(port, CONTAINER_HOST);
  }

  private async tryHttpConnect(port: number, host: string): Promise<boolean> {
    log.debug(`Connecting to the companion on ${host}:${port}`);
    const { createHttpTransport } = await import('./companionTransport.ts');
    // Made anew for each host, since establish closes the transport of a failed attempt.
    const transport = createHttpTransport(host, port, this.authToken);
    return this.establish('streamable-http-client', transport);
  }

  private async establishStdioConnection(command: string, args: string[]): Promise<boolean> {
    log.debug(`Starting the companion's server ${command}`);
    const { StdioClientTransport } = await import('@modelcontextprotocol/client/stdio');
    const transport = new StdioClientTransport({ command, args, stderr: 'ignore' });
    return this.establish('stdio-client', transport);
  }

  /**
   * Turns a failed connection into false, so the caller can go on to the next candidate.
   */
  private async establish(name: string, transport: Transport): Promise<boolean> {
    const { Client } = await import('@modelcontextprotocol/client');
    const client = new Client({ name, version: '1.0.0' });
    this.client = client;
    try {
      // The handlers stand before connecting, so that a notice sent right after the handshake
      // isn't lost.
      this.registerClientHandlers(client);
      await client.connect(transport, { timeout: CONNECT_LIMIT_MS });
      await this.discoverTools();
      // The connection can end, or disconnect can be called, while the tools are being listed.
      // discoverTools doesn't throw in that case, so without this check a dead client would be
      // announced as Connected.
      if (this.client !== client) throw new Error('the companion has ended');
      this.setState(IdeConnectionStatus.Connected);
      return true;
    } catch (error) {
      log.debug(`The companion could not be reached (${name}):`, error);
      // A newer client, if there is one, stays untouched.
      if (this.client === client) this.client = undefined;
      await transport.close().catch(problem => log.debug('Failed to close transport:', problem));
      return false;
    }
  }

  private registerClientHandlers(client: Client): void {
    client.fallbackNotificationHandler = async ({ method, params }) => {
      if (method === CONTEXT_NOTICE) this.takeContext(params);
      else if (method === DIFF_NOTICE) this.takeDiffOutcome(params);
    };
    const end = (details: string) => {
      // True after disconnect and after a failed attempt; it also makes the second of two events,
      // an error and then the close, do nothing.
      if (this.client !== client) return;
      this.client = undefined;
      this.settleDiffs();
      this.setState(IdeConnectionStatus.Disconnected, details);
    };
    client.onclose = () => end('The editor has closed the connection.');
    // The stream on which the companion speaks is opened again a few times before this.
    client.onerror = error => {
      log.debug('Companion:', error);
      // Other errors are logged and the connection stays, since a single failed message needn't be
      // the end of it.
      if (/ECONNREFUSED|reconnection attempts/i.test(getErrorMessage(error))) {
        end('The editor can no longer be reached.');
      }
    };
  }

  private async discoverTools(): Promise<void> {
    if (!this.client) return;
    log.debug('Discovering tools from IDE...');
    try {
      const { tools } = await this.client.listTools();
      this.availableTools = tools.map(({ name }) => name);
      log.debug(`The companion offers ${tools.length} tools: ${this.availableTools.join(', ')}`);
    } catch (error) {
      // A companion that can't list its tools still counts as connected: it can send context,
      // while openDiff answers undecided.
      this.availableTools = [];
      const message = getErrorMessage(error);
      if (message.includes('Method not found')) log.debug('IDE does not support tool discovery.');
      else log.error(`Error discovering tools from IDE: ${message}`);
    }
  }

  private callTool(name: string, args: Record<string, unknown>) {
    // Thrown at once rather than as a rejected promise. Callers have the call inside their try,
    // which catches both.
    if (!this.client) throw new Error('No editor is connected.');
    // The limit covers the reply to the call, not the user's thinking time, since the decision on
    // a change arrives later as a notice.
    return this.client.callTool({ name, arguments: args }, { timeout: CALL_LIMIT_MS });
  }

  private takeContext(params: unknown): void {
    // Stored before the listeners run, because they get no argument and have to read the store
    // themselves. Each notice replaces the whole context; nothing is merged with the earlier one.
    ideContextStore.set(readContext(params));
    for (const listener of this.contextListeners) listener();
  }

  private takeDiffOutcome(params: unknown): void {
    const filePath = readText(params, 'filePath');
    if (!filePath) return;
    const content = readText(params, 'content');
    // Accepted counts only together with a text; any other status, or a missing text, is a
    // rejection.
    const isAccepted = readMember(params, 'status') === 'accepted' && content !== undefined;
    this.settleDiff(
      filePath,
      isAccepted ? { status: 'accepted', content } : { status: 'rejected' },
    );
  }

  private settleDiff(filePath: string, outcome: DiffOutcome): void {
    const settle = this.diffResponses.get(filePath);
    // Removed before it is called, so each question is settled once. A later notice for the same
    // file finds nothing and has no effect.
    this.diffResponses.delete(filePath);
    settle?.(outcome);
  }

  private settleDiffs(): void {
    for (const filePath of [...this.diffResponses.keys()]) {
      this.settleDiff(filePath, { status: 'undecided' });
    }
  }

  private setState(status: IdeConnectionStatus, details?: string, logToConsole = false): void {
    const { Connected, Disconnected } = IdeConnectionStatus;
    // Done before the listeners are told, so one that asks connectedIde sees what fits the new
    // state. While connecting there is none.
    connectedIde.set(status === Connected ? this : undefined);
    // From Disconnected to Disconnected is no news: listeners stay quiet and the earlier details
    // remain.
    const isNews = status !== Disconnected || this.state.status !== Disconnected;
    if (isNews) {
      // A new object each time, so a state that a caller has kept doesn't change under it.
      this.state = { status, ...(details !== undefined && { details }) };
      for (const listener of this.statusListeners) listener(this.state);
      if (details) log[logToConsole ? 'error' : 'debug'](details);
    }
    if (status === Disconnected) ideContextStore.clear();
  }
}

async function findAnnouncedConfig(port: string): Promise<IdeConnectionConfig | undefined> {
  const number = Number(port);
  // "70000", "80.5" and "abc" (which becomes NaN) all end here.
  if (!Number.isInteger(number) || number < 1 || number > 65_535) return undefined;
  const legacy = await getLegacyConnectionConfig(undefined, port);
  const known = (await getAllConnectionConfigs()).find(config => config.port === number);
  // A file from the full list wins over the legacy one. When neither exists the result is just the
  // port, and the connection is tried without a token. The announced port replaces whatever the
  // file says.
  return { ...(known ?? legacy?.config), port: number };
}

function readContext(params: unknown): IdeContext {
  const state = readMember(params, 'workspaceState');
  if (!isRecord(state)) return {};
  const { openFiles, isTrusted } = state;
  // Entries without a usable path drop out first, and the limit applies to the rest: of 150
  // entries with 10 unusable, 140 remain and the first 100 are kept.
  const files = (Array.isArray(openFiles) ? openFiles : []).flatMap(readOpenFile);
  return {
    workspaceState: {
      openFiles: files.slice(0, MAX_OPEN_FILES),
      ...(typeof isTrusted === 'boolean' && { isTrusted }),
    },
  };
}

function readOpenFile(file: unknown): OpenFile[] {
  const path = readText(file, 'path');
  if (!path) return [];
  const isActive = readMember(file, 'isActive') === true;
  const cursor = readMember(file, 'cursor');
  const line = readMember(cursor, 'line');
  const character = readMember(cursor, 'character');
  const selectedText = readText(file, 'selectedText');
  return [
    {
      path,
      isActive,
      ...(isPosition(line) && isPosition(character) && { cursor: { line, character } }),
      ...(selectedText && { selectedText }),
    },
  ];
}

function isPosition(value: unknown): value is number {
  // Number() is for the type checker, as isSafeInteger doesn't narrow unknown; by then the value
  // is a number.
  return Number.isSafeInteger(value) && Number(value) >= 1;
}

function readResultText({ content }: { content?: unknown }): string {
  const [first] = Array.isArray(content) ? content : [];
  return readText(first, 'text') ?? '';
}

export const CONTEXT_NOTICE = 'ide/contextUpdate';
export const DIFF_NOTICE = 'ide/diffSettled';
/**
 * Stands in when the process isn't known. The empty command makes detectIde keep the name it got
 * from the environment.
 */
const NO_PROCESS: IdeProcessInfo = { pid: 0, command: '' };
const CONNECT_LIMIT_MS = 5_000;
const CALL_LIMIT_MS = 10_000;
const MAX_OPEN_FILES = 100;
const log = createDebugLogger('IDE');
