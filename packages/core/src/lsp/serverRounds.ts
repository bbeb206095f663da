/*
 * Picks the language servers that can answer a query, waits for them, and asks them one by one,
 * handing each answer to the caller as it comes. Between the steps only names are passed on, so
 * each attempt looks up the current handle and connection of a server. One attempt brings the open
 * documents up to date and then runs the caller's function; a closed connection or an overtaken
 * answer leads to another attempt. Failures are collected by name until the round ends, and become
 * either one error or a note for each.
 */
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage, isAbortError } from '../utils/errors/errors.ts';
import { readMember } from '../utils/json/members.ts';
import { delayWithAbort } from './abortableWaits.ts';
import type { ChangedFiles } from './changedFiles.ts';
import { toFilePath } from './fileUris.ts';
import { coversFile, getServerExtensions } from './languageIds.ts';
import { type LspConnection, LspConnectionClosedError } from './lspConnection.ts';
import type { LspServerManager } from './lspServerManager.ts';
import { LspServerStatus } from './lspTypes.ts';
import { OpenDocuments } from './openDocuments.ts';
import type { LspQueryOptions, ReadyServer } from './serverRequests.ts';

export interface LspQuery extends LspQueryOptions {
  method: string;
  serverName?: string | undefined;
  /** Only servers for this kind of file are asked, unless one is named. */
  uri?: string | undefined;
}

/** Finds out who can answer a question, and asks. */
export class ServerRounds {
  private readonly manager: LspServerManager;
  private readonly changedFiles: ChangedFiles;
  /**
   * Keyed by connection and not by name, so a new connection of the same server begins with no
   * documents noted as open. The weak keys let an entry go together with its connection.
   */
  private readonly openedDocuments = new WeakMap<LspConnection, OpenDocuments>();

  constructor(manager: LspServerManager, changedFiles: ChangedFiles) {
    this.manager = manager;
    this.changedFiles = changedFiles;
  }

  /**
   * Asks one server after the other; who has enough stops listening. A server that fails is passed
   * over, but when all do, the reason is told: an empty answer would say that there is nothing.
   */
  async *ask<Answer>(
    query: LspQuery,
    askServer: (server: ReadyServer) => Promise<Answer>,
  ): AsyncGenerator<Answer> {
    const names = await this.chooseServers(query);
    const failures = new Map<string, unknown>();
    for (const name of names) {
      try {
        // The generator pauses here, so the next server is asked only when the caller wants
        // another answer. A caller that breaks off also skips the notes after the loop.
        yield await this.askOne(name, query, askServer);
      } catch (error) {
        // An abort concerns the whole round. Counted as a failure of one server, it would send the
        // loop on to the next.
        if (query.signal?.aborted || isAbortError(error)) throw error;
        log.warn(`LSP ${query.method} failed for ${name}:`, error);
        failures.set(name, error);
      }
    }
    // If one of two servers fails, the size is 1 of 2 and the round ends with a note. If both
    // fail, the error of the second is thrown. With no names at all the round ends without an
    // answer or an error.
    if (names.length > 0 && failures.size === names.length) throw [...failures.values()].at(-1);
    for (const [name, error] of failures) {
      query.addNote?.(`${name} has not answered: ${getErrorMessage(error)}`);
    }
  }

  /** A server that has gone away is asked again when it is back. */
  private async askOne<Answer>(
    name: string,
    query: LspQuery,
    askServer: (server: ReadyServer) => Promise<Answer>,
  ): Promise<Answer> {
    for (let attempt = 1; ; attempt++) {
      const handle = this.manager.getHandles().get(name);
      if (handle) await this.manager.waitForServer(handle, query.signal);
      const server = this.getReadyServer(name);
      if (!server) throw new Error(this.explainServer(name));
      try {
        // Repeated on each attempt, so that a second question also follows the current state of
        // the files. It stands inside the try because a connection that closes here earns another
        // attempt too.
        await server.documents.synchronise();
        return await askServer(server);
      } catch (error) {
        // Both kinds of retry share one counter. A closed connection is forgiven only on attempt
        // 1; after an overtaken answer the counter is already at 2, and the closing is thrown.
        // There is no pause here, as the next pass waits for the server first.
        if (error instanceof LspConnectionClosedError && attempt < MAX_ATTEMPTS) continue;
        // The server was at work on an older state of the files.
        if (!OVERTAKEN.has(readMember(error, 'code')) || attempt >= MAX_OVERTAKEN) throw error;
        await delayWithAbort(OVERTAKEN_DELAY_MS, query.signal);
      }
    }
  }

  /** Waits for those that are starting. Without any server at all there is nobody to ask. */
  private async chooseServers({ serverName, uri, signal }: LspQuery): Promise<string[]> {
    const handles = [...this.manager.getHandles()];
    if (handles.length === 0) return [];
    const file = uri === undefined ? undefined : (toFilePath(uri) ?? uri);
    // A given name wins over the file, even if that server does not cover it. Without a name or a
    // file every server is chosen.
    const chosen = handles.filter(([name, { config }]) =>
      serverName ? name === serverName : file === undefined || coversFile(config, file),
    );
    if (chosen.length === 0) throw new Error(this.explainChoice(serverName, file));
    await Promise.all(
      chosen.map(async ([name, handle]) => {
        const { NOT_STARTED } = LspServerStatus;
        const isWanted = !handle.stopRequested && !this.manager.isStopping();
        if (handle.status === NOT_STARTED && !handle.restart && isWanted) {
          // Not awaited, because the wait below also covers servers that were already starting,
          // and takes the caller's signal.
          void this.manager.startServer(name, handle);
        }
        await this.manager.waitForServer(handle, signal);
      }),
    );
    // A server that did not become ready is left out without a note as long as another one is
    // ready. Only when none is are the reasons told.
    const ready = chosen.flatMap(([name]) => (this.getReadyServer(name) ? [name] : []));
    if (ready.length > 0) return ready;
    throw new Error(chosen.map(([name]) => this.explainServer(name)).join('; '));
  }

  /**
   * The first call for a connection creates its documents, and later calls get the same object, so
   * what was opened or answered in one query is still known in the next.
   */
  getReadyServer(name: string): ReadyServer | undefined {
    const handle = this.manager.getHandles().get(name);
    const { connection } = handle ?? {};
    if (!handle || !connection || handle.status !== LspServerStatus.READY) return undefined;
    let documents = this.openedDocuments.get(connection);
    if (!documents) {
      documents = new OpenDocuments(connection, handle.config, this.changedFiles);
      this.openedDocuments.set(connection, documents);
    }
    return { name, handle, connection, documents };
  }

  private explainServer(name: string): string {
    const { error } = this.manager.getHandles().get(name) ?? {};
    return `the language server ${name} does not run${error ? `: ${error.message}` : ''}`;
  }

  private explainChoice(serverName: string | undefined, file: string | undefined): string {
    const known = [...this.manager.getHandles()].map(([name, { config }]) => {
      const extensions = getServerExtensions(config).map(it => `.${it}`);
      return `${name} (${extensions.join(', ')})`;
    });
    const missing = serverName
      ? `there is no language server named ${serverName}`
      : `no language server is configured for files like ${file?.split(/[\\/]/).at(-1)}`;
    return `${missing}. There are: ${known.join('; ')}`;
  }
}

const MAX_ATTEMPTS = 2;
/** The protocol's codes for "content modified" and "server cancelled". */
const OVERTAKEN: ReadonlySet<unknown> = new Set([-32801, -32802]);
/**
 * The tenth overtaken answer is thrown, so at most nine pauses of 300 ms, 2.7 seconds in all, are
 * spent on one server.
 */
const MAX_OVERTAKEN = 10;
const OVERTAKEN_DELAY_MS = 300;
const log = createDebugLogger('LSP');
