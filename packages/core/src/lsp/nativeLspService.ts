/*
 * Keeps a session's language servers in line with its configuration and the trust in its folder,
 * and connects the parts that do the work. Discovery reads the configurations, drops those that
 * trust does not admit, has `ChangedFiles` cover their file extensions and hands them to the
 * server manager. It runs once, whether `start`, a question or a reload comes first. Reloads run
 * one after the other: each reads the configuration again, lets the manager reconcile the servers,
 * and opens in newly started ones the documents that were open before. `stop` is final, as
 * `stopping` is never reset.
 */
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';
import type { FileDiscoveryService } from '../files/fileDiscoveryService.ts';
import type { FileSystemService } from '../files/fileSystemService.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getRealPath } from '../utils/paths/paths.ts';
import { delayWithAbort } from './abortableWaits.ts';
import { ChangedFiles } from './changedFiles.ts';
import { CodeQuestions } from './codeQuestions.ts';
import { getServerExtensions } from './languageIds.ts';
import { LspConfigLoader } from './lspConfigLoader.ts';
import type { LspServerHandle } from './lspLaunch.ts';
import { LspServerManager } from './lspServerManager.ts';
import type { LspReloadResult, LspServerCounts } from './lspStatus.ts';
import { type LspServerConfig, LspServerStatus, type LspWorkspaceEdit } from './lspTypes.ts';
import { ServerRounds } from './serverRounds.ts';
import { applyWorkspaceEdit, type EditedFiles } from './workspaceEdit.ts';

/**
 * What the service needs from the session. It asks again at each use instead of keeping the
 * answers, so later changes of trust or extensions count at the next load.
 */
export interface LspServiceHost {
  getProjectRoot(): string;
  isTrustedFolder(): boolean | undefined;
  getWorkspaceContext(): WorkspaceContext;
  getFileService(): FileDiscoveryService;
  getFileSystemService(): FileSystemService | undefined;
  getActiveExtensions(): readonly ExtensionRecord[];
}

/** The language servers of the session, as they are configured, and what can be asked of them. */
export class NativeLspService {
  readonly questions: CodeQuestions;
  private readonly host: LspServiceHost;
  private readonly requireTrustedWorkspace: boolean;
  private readonly serverManager: LspServerManager;
  private readonly changedFiles: ChangedFiles;
  private readonly rounds: ServerRounds;
  /** The end of the queue of reloads. Never rejects. */
  private reinitializeQueue: Promise<unknown> = Promise.resolve();
  /**
   * Belongs to the reload that is running now, so that `stop` can abort it. Undefined between
   * reloads.
   */
  private reinitializeAbortController: AbortController | undefined;
  private discovery: Promise<void> | undefined;
  /**
   * True only once the manager has the configurations, not already when discovery begins.
   */
  private hasDiscovered = false;
  private stopping = false;

  constructor(host: LspServiceHost, { requireTrustedWorkspace = true } = {}) {
    this.host = host;
    this.requireTrustedWorkspace = requireTrustedWorkspace;
    // The callbacks are called later, when the manager needs them. This is why `onReady` may use
    // `rounds`, which is set only further down.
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
        // If the root is given as `/link` and leads to `/real`, the folder `/real` is turned back
        // into `/link`. Otherwise the addresses of files would differ from those the servers were
        // started with. Other folders stay as they are.
        return folders.map(folder => (folder === realRoot ? root : folder));
      },
      createIgnoreTest: () => host.getFileService().look(),
    });
    this.rounds = new ServerRounds(this.serverManager, this.changedFiles);
    // Questions bring their own way to discovery, so they also work when nobody has called
    // `start`.
    this.questions = new CodeQuestions(this.rounds, () => this.discoverAndPrepare());
  }

  /** Finds out which servers there are. Starts none. */
  discoverAndPrepare(): Promise<void> {
    // The promise is kept, not its result, so callers that come while it runs share the same
    // discovery.
    this.discovery ??= this.prepare();
    return this.discovery;
  }

  isDiscovered(): boolean {
    return this.hasDiscovered;
  }

  async start(): Promise<void> {
    await this.discoverAndPrepare();
    // `stop` may have been called during discovery. Servers started after it would be left
    // running.
    if (!this.stopping) await this.serverManager.startAll();
  }

  async stop(): Promise<void> {
    // Set before anything is awaited, so that a `start` still in discovery and reloads still in
    // the queue see it.
    this.stopping = true;
    this.reinitializeAbortController?.abort();
    // A discovery under way must finish first, since it still changes the manager. Whether it
    // failed does not matter here.
    await this.discovery?.catch(() => {});
    await this.serverManager.stopAll();
  }

  /** Takes over a changed configuration. Servers to which nothing has happened stay as they are. */
  reinitialize(): Promise<LspReloadResult> {
    const controller = new AbortController();
    const run = this.reinitializeQueue.then(async () => {
      // `stop` aborts only the reload that is running. Those behind it in the queue find out here,
      // when their turn comes.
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
    // The queue swallows the error so that one broken configuration does not block later reloads.
    // The caller still gets it through `run`.
    this.reinitializeQueue = run.catch(() => {});
    return run;
  }

  getServerHandles(): ReadonlyMap<string, LspServerHandle> {
    return this.serverManager.getHandles();
  }

  getStatusSnapshot(): LspServerCounts {
    // Copied once, so all counts and the list below are about the same servers. `command` and
    // `error` are left out when there is none.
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

  /** The files of the workspace that servers knew at the last question, with those that git leaves out. */
  listFiles(): string[] {
    return this.changedFiles.listSeen();
  }

  /** Tells whether all of it could be made, in the session's files unless others are given. */
  async applyWorkspaceEdit(
    edit: LspWorkspaceEdit,
    fileSystem: EditedFiles | undefined = this.host.getFileSystemService(),
  ): Promise<boolean> {
    // Without a file system nothing is written, which counts as not made.
    if (!fileSystem) return false;
    const workspace = this.host.getWorkspaceContext();
    return applyWorkspaceEdit(edit, {
      fileSystem,
      // The paths come with the edit, so each is held against the folders of the workspace.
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
    // Must come before the servers can start: `OpenDocuments` takes its first snapshot when it is
    // made, and later changes are found by comparing with it.
    await this.changedFiles.cover(configs.flatMap(getServerExtensions));
    this.serverManager.setServerConfigs(configs);
    this.hasDiscovered = true;
  }

  /**
   * `readUser` is a function so that the user's configuration is not even read when the folder
   * lacks the required trust, and so that a reload can pass a stricter reader than discovery does.
   */
  private admit(loader: LspConfigLoader, readUser: () => LspServerConfig[]): LspServerConfig[] {
    const isTrusted = this.isTrusted();
    if (this.requireTrustedWorkspace && !isTrusted) {
      log.warn('Workspace is not trusted, skipping LSP server discovery');
      return [];
    }
    const ofExtensions = loader.loadExtensionConfigs(this.host.getActiveExtensions());
    const merged = loader.mergeConfigs(ofExtensions, readUser());
    // Matters only if `requireTrustedWorkspace` is off. In an untrusted folder, a server with
    // `trustRequired` is then dropped and the others stay. With trust, all pass.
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
    // A reload may be the first call of all. Discovery then comes first, so that there are handles
    // to compare the new configurations with.
    await this.discoverAndPrepare();
    const loader = new LspConfigLoader(this.host.getProjectRoot());
    // If trust was withdrawn, this is an empty list, and reconciling with it ends the servers that
    // run.
    const configs = this.admit(loader, () => {
      const read = loader.loadUserConfigsStrict();
      // Nobody's servers end because of a typing mistake.
      if (!read.ok) throw read.error;
      return read.configs;
    });
    await this.changedFiles.cover(configs.flatMap(getServerExtensions));
    // Noted before reconciling, because the list of open documents belongs to a connection and is
    // lost with it. A server that is not ready has none to note.
    const opened = new Map(
      [...this.getServerHandles().keys()].map(name => [
        name,
        this.rounds.getReadyServer(name)?.documents.listUris() ?? [],
      ]),
    );
    const reconcile = await this.serverManager.reconcile(configs, signal);
    // Servers that went on running still have their documents, so only those started just now get
    // them again.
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
    // Also needed when `names` is empty: a reload aborted while reconciling would otherwise end as
    // if it had succeeded.
    check();
    for (const name of names) {
      check();
      const server = this.rounds.getReadyServer(name);
      let wasSent = false;
      // A server that is no longer ready is passed over, as is one that is new and had nothing
      // open.
      for (const uri of server ? (opened.get(name) ?? []) : []) {
        // Outside the `try`, so that a cancelled reload ends here and is not logged as a document
        // that failed.
        check();
        try {
          // The call has to stand left of `||`. The other way round, nothing more would be sent
          // after the first success.
          wasSent = (await server?.documents.sendDocumentOpen(uri)) || wasSent;
        } catch (error) {
          log.warn(`Failed to replay document ${uri} for LSP server ${name}:`, error);
        }
      }
      // Gives the server time to take in the documents before the reload counts as done. The pause
      // is made for each server that was sent something: two of them take 400 ms.
      if (wasSent) {
        await delayWithAbort(REPLAY_DELAY_MS, signal, createReloadCancelError);
      }
    }
  }
}

function createReloadCancelError(): Error {
  return new Error('LSP reinitialize cancelled');
}

const REPLAY_DELAY_MS = 200;
const log = createDebugLogger('LSP');
