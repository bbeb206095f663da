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

interface ServerRequest extends LspQueryOptions {
  method: string;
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
  request: ServerRequest,
  uri: string,
  params: object = {},
): Promise<unknown> {
  const { documents } = server;
  const { method, signal } = request;
  const wasJustOpened = await ensureDocumentOpen(server, uri, signal);
  const textDocument = { uri: documents.getUri(uri) };
  const ask = () => requestWhenLoaded(server, request, { textDocument, ...params });
  let answer = await ask();
  if (isEmptyResponse(answer) && wasJustOpened && method === 'textDocument/hover') {
    await delayWithAbort(DEFAULT_LSP_DOCUMENT_RETRY_DELAY_MS, signal);
    answer = await ask();
  }
  documents.noteAnswer(uri);
  return answer;
}

/**
 * Many servers begin to read the project with the first question, and answer it meanwhile from the one
 * file that they know. Such an answer counts only when the work has ended.
 */
export async function requestWhenLoaded(
  server: ReadyServer,
  { method, signal, addNote }: ServerRequest,
  params: object,
): Promise<unknown> {
  const { name, handle, connection } = server;
  for (;;) {
    await warmupAndTrack(server, signal);
    const answer = await connection.request(method, params, { signal });
    const isEmpty = isEmptyResponse(answer);
    if (!connection.isWorking() || (handle.warmedUp && !isEmpty)) {
      handle.warmedUp = true;
      return answer;
    }
    if (await waitWhileWorking(server, signal)) continue;
    const state = `${name} is still reading the project`;
    if (isEmpty) throw new Error(`${state}. Ask again later, or search for the text.`);
    addNote?.(`${state}, so this may not be all. Ask again if it matters.`);
    return answer;
  }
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
export async function warmupAndTrack(server: ReadyServer, signal?: AbortSignal): Promise<void> {
  if (!server.handle.warmedUp) await waitWhileWorking(server, signal);
}

/** Tells whether the work has ended. A server that takes long is waited for only once. */
async function waitWhileWorking(
  { handle, connection }: ReadyServer,
  signal?: AbortSignal,
): Promise<boolean> {
  const end = Date.now() + (handle.isSlow ? LATER_LIMIT_MS : WARMUP_LIMIT_MS);
  while (connection.isWorking() && !connection.isClosed) {
    if (Date.now() >= end) {
      handle.isSlow = true;
      return false;
    }
    await delay(LOOK_AGAIN_MS, undefined, { signal });
  }
  return true;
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

function isEmptyResponse(answer: unknown): boolean {
  if (answer === null || answer === undefined) return true;
  return Array.isArray(answer) && answer.length === 0;
}

const BUILT_FILES = /\/(?:dist|build|out)\//;
const DEFAULT_LSP_DOCUMENT_OPEN_DELAY_MS = 200;
const DEFAULT_LSP_DOCUMENT_RETRY_DELAY_MS = 500;
const DEFAULT_LSP_WORKSPACE_SYMBOL_WARMUP_DELAY_MS = 500;
const WARMUP_LIMIT_MS = 20_000;
const LATER_LIMIT_MS = 1_000;
const RESOLVE_LIMIT_MS = 2_000;
const LOOK_AGAIN_MS = 50;
