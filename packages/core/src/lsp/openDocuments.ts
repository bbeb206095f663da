import { pathToFileURL } from 'node:url';
import { createDebugLogger } from '../log/debugLogger.ts';
import { openRegularFile } from '../utils/files/regularFile.ts';
import { readMember, readText } from '../utils/json/members.ts';
import { delayWithAbort } from './abortableWaits.ts';
import {
  type ChangedFiles,
  compareSnapshots,
  FileChangeType,
  type FileSnapshot,
  PROJECT_FILES,
  readStamp,
} from './changedFiles.ts';
import { toFilePath, toPathKey } from './fileUris.ts';
import { coversFile, resolveLanguageId } from './languageIds.ts';
import type { LspConnection, LspMessage } from './lspConnection.ts';
import type { LspServerConfig } from './lspTypes.ts';

interface OpenDocument {
  uri: string;
  path: string;
  version: number;
  stamp: string | undefined;
  text: string;
  /** The server has looked at it long enough to say something. */
  hasAnswered: boolean;
}

interface PublishedList {
  uri: string;
  items: readonly unknown[];
  version: number | undefined;
  /** The number of changes that the server knew of. */
  changes: number;
}

export interface PublishedDiagnostics {
  items: readonly unknown[];
  /** The list is from before the last change: the server may still find more. */
  isUnfinished: boolean;
}

/** What one server has been told about the files, over one connection. A new one starts anew. */
export class OpenDocuments {
  private readonly connection: LspConnection;
  private readonly config: LspServerConfig;
  private readonly changedFiles: ChangedFiles;
  private readonly documents = new Map<string, OpenDocument>();
  private readonly published = new Map<string, PublishedList>();
  private readonly waiting = new Set<() => void>();
  private seen: FileSnapshot;
  /** Counts whatever was told to the server about files. */
  private changes = 0;
  /** After this many changes nothing more was published in time. */
  private quietSince = -1;
  private syncing: Promise<unknown> = Promise.resolve();

  constructor(connection: LspConnection, config: LspServerConfig, changedFiles: ChangedFiles) {
    this.connection = connection;
    this.config = config;
    this.changedFiles = changedFiles;
    this.seen = changedFiles.getFirstSnapshot();
    connection.onNotification(message => this.receive(message));
    connection.onClose(() => this.wakeAll());
  }

  listUris(): string[] {
    return [...this.documents.values()].map(({ uri }) => uri);
  }

  /** The files of the workspace that the server is for. */
  async listServerFiles(): Promise<string[]> {
    const files = await this.changedFiles.listOwnFiles();
    return files.filter(it => coversFile(this.config, it)).map(it => pathToFileURL(it).href);
  }

  isOpen(uri: string): boolean {
    return this.documents.has(toPathKey(uri));
  }

  hasAnswered(uri: string): boolean {
    return this.documents.get(toPathKey(uri))?.hasAnswered ?? false;
  }

  noteAnswer(uri: string): void {
    const document = this.documents.get(toPathKey(uri));
    if (document) document.hasAnswered = true;
  }

  /** The server's own way to write the address, under which it knows the document. */
  getUri(uri: string): string {
    return this.documents.get(toPathKey(uri))?.uri ?? uri;
  }

  /** Tells the server what has changed on the disk, so that its next answer is that of this moment. */
  async synchronise(): Promise<void> {
    const snapshot = await this.changedFiles.look();
    // One after the other: two versions of a text must not overtake each other.
    const run = this.syncing.then(async () => {
      for (const document of [...this.documents.values()]) await this.refresh(document);
      this.reportFiles(snapshot);
    });
    this.syncing = run.catch(() => {});
    await run;
  }

  /** Tells whether the server was sent the document just now. */
  async sendDocumentOpen(uri: string): Promise<boolean> {
    const path = toFilePath(uri);
    if (!path) {
      if (/^file:/i.test(uri)) log.warn(`Not a path of this machine: ${uri}`);
      return false;
    }
    const key = toPathKey(uri);
    const run = this.syncing.then(async () => {
      if (this.documents.has(key)) return false;
      const stamp = await readStamp(path);
      const text = await readDocument(path);
      if (text === undefined) return false;
      const document = { uri: pathToFileURL(path).href, path, version: 1, stamp, text };
      this.documents.set(key, { ...document, hasAnswered: false });
      this.notify('textDocument/didOpen', {
        textDocument: {
          uri: document.uri,
          languageId: resolveLanguageId(this.config, path) ?? 'plaintext',
          version: 1,
          text,
        },
      });
      return true;
    });
    this.syncing = run.catch(() => {});
    return await run;
  }

  closeDocument(uri: string): void {
    const document = this.documents.get(toPathKey(uri));
    if (!document) return;
    this.documents.delete(toPathKey(uri));
    this.notify('textDocument/didClose', { textDocument: { uri: document.uri } });
  }

  /**
   * For servers that publish their findings by themselves. Waits for those on the current text, as long
   * as the server has not said that it can be asked.
   */
  async waitForPublished(
    uri: string,
    canAsk: () => boolean,
    signal?: AbortSignal,
  ): Promise<PublishedDiagnostics> {
    const key = toPathKey(uri);
    const end = Date.now() + PUBLISH_LIMIT_MS;
    const wasUpToDate = this.isUpToDate(key);
    const isOver = () => Date.now() >= end || this.connection.isClosed || canAsk();
    while (!this.isUpToDate(key) && !isOver()) {
      await this.waitForNews(end - Date.now(), signal);
    }
    // Many servers publish what the grammar says first, and what the types say right after it.
    if (!wasUpToDate && this.isUpToDate(key)) await delayWithAbort(SECOND_LIST_MS, signal);
    if (this.isUpToDate(key)) {
      const { items = [] } = this.published.get(key) ?? {};
      return { items, isUnfinished: false };
    }
    // Asked again without a change, the answer must not take as long.
    this.quietSince = this.changes;
    return { items: this.published.get(key)?.items ?? [], isUnfinished: true };
  }

  /** All that the server has published, the latest of each file. */
  listPublished(): Array<Pick<PublishedList, 'uri' | 'items'>> {
    return [...this.published.values()];
  }

  private isUpToDate(key: string): boolean {
    if (this.quietSince === this.changes) return true;
    const list = this.published.get(key);
    const document = this.documents.get(key);
    if (!list || list.changes < this.changes) return false;
    return list.version === undefined || !document || list.version >= document.version;
  }

  private async waitForNews(ms: number, signal?: AbortSignal): Promise<void> {
    const stop = new AbortController();
    const wake = () => stop.abort();
    this.waiting.add(wake);
    signal?.addEventListener('abort', wake, { once: true });
    try {
      await delayWithAbort(ms, stop.signal).catch(() => {});
    } finally {
      this.waiting.delete(wake);
      signal?.removeEventListener('abort', wake);
    }
    signal?.throwIfAborted();
  }

  private wakeAll(): void {
    for (const wake of [...this.waiting]) wake();
  }

  private receive({ method, params }: LspMessage): void {
    if (method === 'client/registerCapability') this.wakeAll();
    if (method !== 'textDocument/publishDiagnostics') return;
    const uri = readText(params, 'uri');
    const items = readMember(params, 'diagnostics');
    if (!uri || !Array.isArray(items)) return;
    const key = toPathKey(uri);
    if (!this.published.has(key) && this.published.size >= MAX_PUBLISHED_FILES) return;
    const version = readMember(params, 'version');
    this.published.set(key, {
      uri,
      items: items.slice(0, MAX_PUBLISHED_ITEMS),
      changes: this.changes,
      version: typeof version === 'number' ? version : undefined,
    });
    this.wakeAll();
  }

  private async refresh(document: OpenDocument): Promise<void> {
    const stamp = await readStamp(document.path);
    if (stamp !== undefined && stamp === document.stamp) return;
    const text = stamp === undefined ? undefined : await readDocument(document.path);
    // Closed meanwhile.
    if (this.documents.get(toPathKey(document.uri)) !== document) return;
    if (text === undefined) {
      this.closeDocument(document.uri);
      return;
    }
    document.stamp = stamp;
    if (text === document.text) return;
    document.text = text;
    document.version += 1;
    const { uri, version } = document;
    this.notify('textDocument/didChange', {
      textDocument: { uri, version },
      contentChanges: [{ text }],
    });
    // Some servers run their checks only then.
    this.notify('textDocument/didSave', { textDocument: { uri }, text });
  }

  private reportFiles(snapshot: FileSnapshot): void {
    // Another request may have brought a later look already.
    if (snapshot === this.seen) return;
    const changes = compareSnapshots(this.seen, snapshot).filter(
      ({ path }) => coversFile(this.config, path) || PROJECT_FILES.test(path),
    );
    this.seen = snapshot;
    if (changes.length === 0) return;
    for (const { path, type } of changes) {
      const uri = pathToFileURL(path).href;
      if (type === FileChangeType.Deleted) this.published.delete(toPathKey(uri));
    }
    this.notify('workspace/didChangeWatchedFiles', {
      changes: changes.map(({ path, type }) => ({ uri: pathToFileURL(path).href, type })),
    });
  }

  private notify(method: string, params: object): void {
    this.changes += 1;
    this.connection.send({ method, params });
  }
}

/** As servers read files themselves: in UTF-8, without a mark at the start. */
async function readDocument(path: string): Promise<string | undefined> {
  try {
    const file = await openRegularFile(path);
    try {
      const { size } = await file.stat();
      if (size > MAX_DOCUMENT_BYTES) throw new Error(`larger than ${MAX_DOCUMENT_BYTES} bytes`);
      return (await file.readFile('utf8')).replace(/^\uFEFF/, '');
    } finally {
      await file.close();
    }
  } catch (error) {
    log.warn(`Failed to read file for LSP didOpen: ${path}`, error);
    return undefined;
  }
}

const PUBLISH_LIMIT_MS = 3_000;
const SECOND_LIST_MS = 150;
const MAX_DOCUMENT_BYTES = 8 * 1024 * 1024;
const MAX_PUBLISHED_FILES = 20_000;
const MAX_PUBLISHED_ITEMS = 1_000;
const log = createDebugLogger('LSP');
