/** Single requests to one server that runs, with the care that documents and cold servers need. */
import { setTimeout as delay } from 'node:timers/promises';
import { readMember } from '../utils/json/members.ts';
import { delayWithAbort } from './abortableWaits.ts';
import type { LspConnection } from './lspConnection.ts';
import type { LspServerHandle } from './lspLaunch.ts';
import type { LspLocation } from './lspTypes.ts';
import type { OpenDocuments } from './openDocuments.ts';

export interface ReadyServer {
  name: string;
  handle: LspServerHandle;
  connection: LspConnection;
  documents: OpenDocuments;
}

export interface LspQueryOptions {
  signal?: AbortSignal | undefined;
  /** Takes a sentence for the reader when an answer may not be the whole truth. */
  addNote?: ((note: string) => void) | undefined;
}

interface ServerRequest {
  method: string;
  signal?: AbortSignal | undefined;
}

export function requestAt(
  server: ReadyServer,
  request: ServerRequest,
  { uri, range }: LspLocation,
  extra: object = {},
): Promise<unknown> {
  return requestForDocument(server, request, uri, { position: range.start, ...extra });
}

export async function requestForDocument(
  server: ReadyServer,
  { method, signal }: ServerRequest,
  uri: string,
  params: object = {},
): Promise<unknown> {
  const { connection, documents } = server;
  const wasJustOpened = await ensureDocumentOpen(server, uri, signal);
  await warmupAndTrack(server, signal);
  const textDocument = { uri: documents.getUri(uri) };
  const request = () => connection.request(method, { textDocument, ...params }, { signal });
  let answer = await request();
  if (isEmptyResponse(answer) && shouldRetryAfterOpen(server, method, wasJustOpened)) {
    await delayWithAbort(DEFAULT_LSP_DOCUMENT_RETRY_DELAY_MS, signal);
    answer = await request();
  }
  documents.noteAnswer(uri);
  return answer;
}

/** Gives the server time to look at a document before its first question. Tells whether it did. */
export async function ensureDocumentOpen(
  { documents }: ReadyServer,
  uri: string,
  signal?: AbortSignal,
): Promise<boolean> {
  await documents.sendDocumentOpen(uri);
  if (!documents.isOpen(uri) || documents.hasAnswered(uri)) return false;
  await delayWithAbort(DEFAULT_LSP_DOCUMENT_OPEN_DELAY_MS, signal);
  return true;
}

/** After its start a server may have to read the whole project before it knows anything. */
export async function warmupAndTrack(
  { handle, connection }: ReadyServer,
  signal?: AbortSignal,
): Promise<void> {
  if (handle.warmedUp) return;
  const end = Date.now() + WARMUP_LIMIT_MS;
  while (connection.isWorking() && !connection.isClosed && Date.now() < end) {
    await delay(LOOK_AGAIN_MS, undefined, { signal });
  }
  handle.warmedUp = true;
}

/** Many servers load a project with its first document. Tells whether the server is ready. */
export async function warmupWorkspaceSymbols(
  server: ReadyServer,
  signal?: AbortSignal,
): Promise<boolean> {
  const { documents } = server;
  if (documents.listUris().length === 0) {
    const files = await documents.listServerFiles();
    const uri = files.find(it => !BUILT_FILES.test(it)) ?? files[0];
    if (!uri || !(await ensureDocumentOpen(server, uri, signal))) return false;
    await delayWithAbort(DEFAULT_LSP_WORKSPACE_SYMBOL_WARMUP_DELAY_MS, signal);
    documents.noteAnswer(uri);
  }
  await warmupAndTrack(server, signal);
  return true;
}

/** Some servers work out what an action changes only when they are asked for it. */
export async function completeAction(
  { handle, connection }: ReadyServer,
  action: unknown,
): Promise<unknown> {
  const provider = handle.capabilities?.['codeActionProvider'];
  const canResolve = readMember(provider, 'resolveProvider') === true;
  const isComplete = readMember(action, 'edit') ?? readMember(action, 'command');
  if (!canResolve || isComplete) return action;
  return await connection
    .request('codeAction/resolve', action, { timeoutMs: RESOLVE_LIMIT_MS })
    .catch(() => action);
}

function shouldRetryAfterOpen(
  { connection }: ReadyServer,
  method: string,
  wasJustOpened: boolean,
): boolean {
  return wasJustOpened && (method === 'textDocument/hover' || connection.isWorking());
}

function isEmptyResponse(answer: unknown): boolean {
  if (answer === null || answer === undefined) return true;
  return Array.isArray(answer) && answer.length === 0;
}

const BUILT_FILES = /\/(?:dist|build|out)\//;
const DEFAULT_LSP_DOCUMENT_OPEN_DELAY_MS = 200;
const DEFAULT_LSP_DOCUMENT_RETRY_DELAY_MS = 500;
const DEFAULT_LSP_WORKSPACE_SYMBOL_WARMUP_DELAY_MS = 500;
const WARMUP_LIMIT_MS = 20_000;
const RESOLVE_LIMIT_MS = 2_000;
const LOOK_AGAIN_MS = 50;
