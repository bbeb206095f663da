import { mayRunProjectCode } from '../config/trustVerdict.ts';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';
import type { FileDiscoveryService } from '../files/fileDiscoveryService.ts';
import type { FileSystemService } from '../files/fileSystemService.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { getRealPath } from '../utils/paths/paths.ts';
import { ChangedFiles } from './changedFiles.ts';
import { findDiagnostics, findWorkspaceDiagnostics } from './diagnosticRequests.ts';
import { getServerExtensions } from './languageIds.ts';
import { LspConfigLoader } from './lspConfigLoader.ts';
import { delayWithAbort, type LspServerHandle } from './lspLaunch.ts';
import {
  collectDocumentSymbol,
  denormalizeDiagnostic,
  keepUsable,
  normalizeCallHierarchyItem,
  normalizeCodeAction,
  normalizeHoverResult,
  normalizeIncomingCall,
  normalizeLocationResult,
  normalizeOutgoingCall,
  normalizeSymbolResult,
  toCallHierarchyItemParams,
} from './lspResponseNormalizer.ts';
import { LspServerManager } from './lspServerManager.ts';
import type { LspReloadResult, LspServerCounts } from './lspStatus.ts';
import {
  type LspCallHierarchyItem,
  type LspCodeAction,
  type LspDiagnostic,
  type LspFileDiagnostics,
  type LspHoverResult,
  type LspIncomingCall,
  type LspLocation,
  type LspOutgoingCall,
  type LspPosition,
  type LspRange,
  type LspServerConfig,
  LspServerStatus,
  type LspSymbol,
  type LspWorkspaceEdit,
} from './lspTypes.ts';
import {
  completeAction,
  ensureDocumentOpen,
  type LspQueryOptions,
  type ReadyServer,
  requestAt,
  requestForDocument,
  warmupAndTrack,
  warmupWorkspaceSymbols,
} from './serverRequests.ts';
import { type LspQuery, ServerRounds } from './serverRounds.ts';
import { applyWorkspaceEdit, type EditedFiles } from './workspaceEdit.ts';

export interface LspServiceHost {
  getProjectRoot(): string;
  isTrustedFolder(): boolean | undefined;
  getWorkspaceContext(): WorkspaceContext;
  getFileService(): FileDiscoveryService;
  getFileSystemService(): FileSystemService | undefined;
  getActiveExtensions(): readonly ExtensionRecord[];
}

/** Answers questions about the code by the language servers of the session, as of this moment. */
export class NativeLspService {
  private readonly host: LspServiceHost;
  private readonly requireTrustedWorkspace: boolean;
  private readonly serverManager: LspServerManager;
  private readonly changedFiles: ChangedFiles;
  private readonly rounds: ServerRounds;
  /** The end of the queue of reloads. Never rejects. */
  private reinitializeQueue: Promise<unknown> = Promise.resolve();
  private reinitializeAbortController: AbortController | undefined;
  private discovery: Promise<void> | undefined;
  private hasDiscovered = false;
  private stopping = false;

  constructor(host: LspServiceHost, { requireTrustedWorkspace = true } = {}) {
    this.host = host;
    this.requireTrustedWorkspace = requireTrustedWorkspace;
    this.serverManager = new LspServerManager({
      requireTrustedWorkspace,
      getWorkspaceRoot: () => host.getProjectRoot(),
      isTrusted: () => this.isTrusted(),
      // Some publish what is wrong in the project as soon as they have read it.
      onReady: name => void this.rounds.getReadyServer(name),
    });
    this.changedFiles = new ChangedFiles({
      getFolders: () => {
        const root = host.getProjectRoot();
        // Servers know the project by the path that was given, which may lead through a link.
        const realRoot = getRealPath(root);
        const folders = host.getWorkspaceContext().getDirectories();
        return folders.map(folder => (folder === realRoot ? root : folder));
      },
      createIgnoreTest: () => host.getFileService().look(),
    });
    this.rounds = new ServerRounds(this.serverManager, this.changedFiles);
  }

  /** Finds out which servers there are. Starts none. */
  discoverAndPrepare(): Promise<void> {
    this.discovery ??= this.prepare();
    return this.discovery;
  }

  isDiscovered(): boolean {
    return this.hasDiscovered;
  }

  async start(): Promise<void> {
    await this.discoverAndPrepare();
    if (!this.stopping) await this.serverManager.startAll();
  }

  async stop(): Promise<void> {
    this.stopping = true;
    this.reinitializeAbortController?.abort();
    await this.discovery?.catch(() => {});
    await this.serverManager.stopAll();
  }

  /** Takes over a changed configuration. Servers to which nothing has happened stay as they are. */
  reinitialize(): Promise<LspReloadResult> {
    const controller = new AbortController();
    const run = this.reinitializeQueue.then(async () => {
      if (this.stopping || controller.signal.aborted) throw createReloadCancelError();
      this.reinitializeAbortController = controller;
      try {
        return await this.reload(controller.signal);
      } finally {
        if (this.reinitializeAbortController === controller) {
          this.reinitializeAbortController = undefined;
        }
      }
    });
    this.reinitializeQueue = run.catch(() => {});
    return run;
  }

  getServerHandles(): ReadonlyMap<string, LspServerHandle> {
    return this.serverManager.getHandles();
  }

  getStatusSnapshot(): LspServerCounts {
    const handles = [...this.getServerHandles()];
    const count = (status: LspServerStatus) =>
      handles.filter(([, handle]) => handle.status === status).length;
    return {
      configuredServers: handles.length,
      readyServers: count(LspServerStatus.READY),
      failedServers: count(LspServerStatus.FAILED),
      inProgressServers: count(LspServerStatus.IN_PROGRESS),
      notStartedServers: count(LspServerStatus.NOT_STARTED),
      servers: handles.map(([name, { status, config, error }]) => ({
        name,
        status,
        languages: config.languages,
        transport: config.transport,
        ...(config.command && { command: config.command }),
        ...(error && { error: error.message }),
      })),
    };
  }

  // Questions

  definitions(
    location: LspLocation,
    serverName?: string,
    limit = 20,
    options: LspQueryOptions = {},
  ): Promise<LspLocation[]> {
    const method = 'textDocument/definition';
    return this.findLocations({ ...options, method, serverName }, location, limit);
  }

  implementations(
    location: LspLocation,
    serverName?: string,
    limit = 20,
    options: LspQueryOptions = {},
  ): Promise<LspLocation[]> {
    const method = 'textDocument/implementation';
    return this.findLocations({ ...options, method, serverName }, location, limit);
  }

  references(
    location: LspLocation,
    serverName?: string,
    includeDeclaration = false,
    limit = 50,
    options: LspQueryOptions = {},
  ): Promise<LspLocation[]> {
    const query = { ...options, method: 'textDocument/references', serverName };
    return this.findLocations(query, location, limit, { context: { includeDeclaration } });
  }

  async hover(
    location: LspLocation,
    serverName?: string,
    options: LspQueryOptions = {},
  ): Promise<LspHoverResult | undefined> {
    const query = { ...options, method: 'textDocument/hover', serverName, uri: location.uri };
    const answers = this.ask(query, async server =>
      normalizeHoverResult(await requestAt(server, query, location), server.name),
    );
    return (await firstWhere(answers, answer => answer !== null)) ?? undefined;
  }

  async documentSymbols(
    uri: string,
    serverName?: string,
    limit = 50,
    options: LspQueryOptions = {},
  ): Promise<LspSymbol[]> {
    const query = { ...options, method: 'textDocument/documentSymbol', serverName, uri };
    const answers = this.ask(query, async server => {
      const answer = await requestForDocument(server, query, uri);
      const symbols: LspSymbol[] = [];
      for (const item of toList(answer).filter(isRecord)) {
        if (symbols.length >= limit) break;
        // The older form is a flat list, in which each entry has a location.
        const flat = isRecord(item['location']) && normalizeSymbolResult(item, server.name);
        if (flat) symbols.push(flat);
        else collectDocumentSymbol(item, uri, server.name, symbols, limit);
      }
      return symbols;
    });
    return (await firstWhere(answers, isFilled)) ?? [];
  }

  async workspaceSymbols(
    text: string,
    serverName?: string,
    limit = 20,
    options: LspQueryOptions = {},
  ): Promise<LspSymbol[]> {
    const query = { ...options, method: 'workspace/symbol', serverName };
    const answers = this.ask(query, async server => {
      await warmupWorkspaceSymbols(server, options.signal);
      const answer = await server.connection.request(query.method, { query: text }, options);
      return keepUsable(answer, item => normalizeSymbolResult(item, server.name));
    });
    return collect(answers, limit);
  }

  async prepareCallHierarchy(
    location: LspLocation,
    serverName?: string,
    limit = 20,
    options: LspQueryOptions = {},
  ): Promise<LspCallHierarchyItem[]> {
    const method = 'textDocument/prepareCallHierarchy';
    const query = { ...options, method, serverName, uri: location.uri };
    const answers = this.ask(query, async server =>
      keepUsable(await requestAt(server, query, location), item =>
        normalizeCallHierarchyItem(item, server.name),
      ),
    );
    return ((await firstWhere(answers, isFilled)) ?? []).slice(0, limit);
  }

  incomingCalls(
    item: LspCallHierarchyItem,
    serverName?: string,
    limit = 50,
    options: LspQueryOptions = {},
  ): Promise<LspIncomingCall[]> {
    const query = { ...options, method: 'callHierarchy/incomingCalls', serverName };
    return this.findCalls(query, item, limit, normalizeIncomingCall);
  }

  outgoingCalls(
    item: LspCallHierarchyItem,
    serverName?: string,
    limit = 50,
    options: LspQueryOptions = {},
  ): Promise<LspOutgoingCall[]> {
    const query = { ...options, method: 'callHierarchy/outgoingCalls', serverName };
    return this.findCalls(query, item, limit, normalizeOutgoingCall);
  }

  /** What all servers for the file say, one after the other. */
  async diagnostics(
    uri: string,
    serverName?: string,
    options: LspQueryOptions = {},
  ): Promise<LspDiagnostic[]> {
    const query = { ...options, method: 'textDocument/diagnostic', serverName, uri };
    const answers = this.ask(query, server => findDiagnostics(server, uri, options));
    return collect(answers, Number.POSITIVE_INFINITY);
  }

  async workspaceDiagnostics(
    serverName?: string,
    limit = 100,
    options: LspQueryOptions = {},
  ): Promise<LspFileDiagnostics[]> {
    const query = { ...options, method: 'workspace/diagnostic', serverName };
    const answers = this.ask(query, async server => {
      const files = await findWorkspaceDiagnostics(server, options);
      return files.filter(({ diagnostics }) => diagnostics.length > 0);
    });
    return collect(answers, limit);
  }

  /** What the servers offer to do. Nothing of it is done. */
  async codeActions(
    uri: string,
    range: LspRange,
    serverName?: string,
    limit = 20,
    options: LspQueryOptions = {},
  ): Promise<LspCodeAction[]> {
    const query = { ...options, method: 'textDocument/codeAction', serverName, uri };
    const answers = this.ask(query, async server => {
      const found = await findDiagnostics(server, uri, options);
      const diagnostics = found.filter(it => touches(it.range, range)).map(denormalizeDiagnostic);
      const context = { diagnostics, triggerKind: INVOKED };
      const answer = await requestForDocument(server, query, uri, { range, context });
      const offered = toList(answer).slice(0, limit);
      const complete = await Promise.all(offered.map(it => completeAction(server, it)));
      return keepUsable(complete, action => normalizeCodeAction(action, server.name));
    });
    return collect(answers, limit);
  }

  /** Tells whether all of it could be made, in the session's files unless others are given. */
  async applyWorkspaceEdit(
    edit: LspWorkspaceEdit,
    fileSystem: EditedFiles | undefined = this.host.getFileSystemService(),
  ): Promise<boolean> {
    if (!fileSystem) return false;
    const workspace = this.host.getWorkspaceContext();
    return applyWorkspaceEdit(edit, {
      fileSystem,
      mayWrite: file => workspace.isPathWithinWorkspace(file),
    });
  }

  // Configuration

  private isTrusted(): boolean {
    return mayRunProjectCode(this.host.isTrustedFolder());
  }

  private async prepare(): Promise<void> {
    this.serverManager.clearServerHandles();
    const loader = new LspConfigLoader(this.host.getProjectRoot());
    const configs = this.admit(loader, () => loader.loadUserConfigs());
    await this.changedFiles.cover(configs.flatMap(getServerExtensions));
    this.serverManager.setServerConfigs(configs);
    this.hasDiscovered = true;
  }

  private admit(loader: LspConfigLoader, readUser: () => LspServerConfig[]): LspServerConfig[] {
    const isTrusted = this.isTrusted();
    if (this.requireTrustedWorkspace && !isTrusted) {
      log.warn('Workspace is not trusted, skipping LSP server discovery');
      return [];
    }
    const ofExtensions = loader.loadExtensionConfigs(this.host.getActiveExtensions());
    const merged = loader.mergeConfigs(ofExtensions, readUser());
    const admitted = merged.filter(({ trustRequired }) => isTrusted || !trustRequired);
    const skipped = merged.filter(it => !admitted.includes(it)).map(({ name }) => name);
    for (const name of skipped) {
      log.warn(`LSP server ${name} requires trusted workspace, skipping`, 'server_trust_required');
    }
    const names = admitted.map(({ name }) => name).join(', ');
    log.info(`${admitted.length} LSP server(s): ${names}; skipped: ${skipped.join(', ')}`);
    return admitted;
  }

  private async reload(signal: AbortSignal): Promise<LspReloadResult> {
    await this.discoverAndPrepare();
    const loader = new LspConfigLoader(this.host.getProjectRoot());
    const configs = this.admit(loader, () => {
      const read = loader.loadUserConfigsStrict();
      // Nobody's servers end because of a typing mistake.
      if (!read.ok) throw read.error;
      return read.configs;
    });
    await this.changedFiles.cover(configs.flatMap(getServerExtensions));
    const opened = new Map(
      [...this.getServerHandles().keys()].map(name => [
        name,
        this.rounds.getReadyServer(name)?.documents.listUris() ?? [],
      ]),
    );
    const reconcile = await this.serverManager.reconcile(configs, signal);
    await this.replayOpenDocuments(reconcile.started, opened, signal);
    return { reconcile };
  }

  private async replayOpenDocuments(
    names: readonly string[],
    opened: ReadonlyMap<string, readonly string[]>,
    signal: AbortSignal,
  ): Promise<void> {
    const check = () => {
      if (signal.aborted) throw createReloadCancelError();
    };
    check();
    for (const name of names) {
      check();
      const server = this.rounds.getReadyServer(name);
      let wasSent = false;
      for (const uri of server ? (opened.get(name) ?? []) : []) {
        check();
        try {
          wasSent = (await server?.documents.sendDocumentOpen(uri)) || wasSent;
        } catch (error) {
          log.warn(`Failed to replay document ${uri} for LSP server ${name}:`, error);
        }
      }
      if (wasSent) {
        await delayWithAbort(REPLAY_DELAY_MS, signal, createReloadCancelError);
      }
    }
  }

  // Several questions alike

  private async *ask<Answer>(
    query: LspQuery,
    askServer: (server: ReadyServer) => Promise<Answer>,
  ): AsyncGenerator<Answer> {
    await this.discoverAndPrepare();
    yield* this.rounds.ask(query, askServer);
  }

  private async findLocations(
    query: LspQuery,
    location: LspLocation,
    limit: number,
    extra: object = {},
  ): Promise<LspLocation[]> {
    const answers = this.ask({ ...query, uri: location.uri }, async server => {
      const answer = await requestAt(server, query, location, extra);
      const items = isRecord(answer) ? [answer] : answer;
      return keepUsable(items, item => normalizeLocationResult(item, server.name));
    });
    return ((await firstWhere(answers, isFilled)) ?? []).slice(0, limit);
  }

  private async findCalls<Call>(
    query: LspQuery,
    item: LspCallHierarchyItem,
    limit: number,
    normalize: (value: unknown, serverName: string) => Call | null,
  ): Promise<Call[]> {
    const serverName = query.serverName ?? item.serverName;
    const answers = this.ask({ ...query, serverName, uri: item.uri }, async server => {
      // A restarted server knows nothing of the item yet.
      await ensureDocumentOpen(server, item.uri, query.signal);
      await warmupAndTrack(server, query.signal);
      const params = { item: toCallHierarchyItemParams(item) };
      const answer = await server.connection.request(query.method, params, query);
      return keepUsable(answer, call => normalize(call, server.name));
    });
    return ((await firstWhere(answers, isFilled)) ?? []).slice(0, limit);
  }
}

async function firstWhere<Answer>(
  answers: AsyncIterable<Answer>,
  isEnough: (answer: Answer) => boolean,
): Promise<Answer | undefined> {
  for await (const answer of answers) if (isEnough(answer)) return answer;
  return undefined;
}

async function collect<Item>(answers: AsyncIterable<Item[]>, limit: number): Promise<Item[]> {
  const items: Item[] = [];
  for await (const answer of answers) {
    items.push(...answer.slice(0, limit - items.length));
    if (items.length >= limit) break;
  }
  return items;
}

function isFilled(list: readonly unknown[]): boolean {
  return list.length > 0;
}

function toList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function touches(one: LspRange, other: LspRange): boolean {
  return isBefore(one.start, other.end) && isBefore(other.start, one.end);
}

function isBefore(one: LspPosition, other: LspPosition): boolean {
  return one.line < other.line || (one.line === other.line && one.character <= other.character);
}

function createReloadCancelError(): Error {
  return new Error('LSP reinitialize cancelled');
}

/** The protocol's number for an action that somebody asked for. */
const INVOKED = 1;
const REPLAY_DELAY_MS = 200;
const log = createDebugLogger('LSP');
