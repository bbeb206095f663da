/** What is wrong in the code, from servers that answer such questions and from those that only publish. */
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember } from '../utils/json/members.ts';
import { LspConnectionClosedError } from './lspConnection.ts';
import {
  keepUsable,
  normalizeDiagnostics,
  normalizeFileDiagnostics,
} from './lspResponseNormalizer.ts';
import type { LspDiagnostic, LspFileDiagnostics } from './lspTypes.ts';
import {
  ensureDocumentOpen,
  type LspQueryOptions,
  type ReadyServer,
  requestForDocument,
  warmupAndTrack,
  warmupWorkspaceSymbols,
} from './serverRequests.ts';

/**
 * Asks the server if it can be asked, and otherwise waits for what it publishes. The ability may
 * be registered during that wait; `waitForPublished` then gives undefined and the request is made
 * after all. An empty published list is an answer too and leads to no request.
 */
export async function findDiagnostics(
  server: ReadyServer,
  uri: string,
  options: LspQueryOptions,
): Promise<LspDiagnostic[]> {
  const published = canPull(server) ? undefined : await waitForPublished(server, uri, options);
  if (published) return normalizeDiagnostics(published, server.name);
  const request = { signal: options.signal, method: 'textDocument/diagnostic' };
  const answer = await requestForDocument(server, request, uri);
  return normalizeDiagnostics(readMember(answer, 'items'), server.name);
}

/** Nothing when the server has meanwhile said that it can be asked. */
async function waitForPublished(
  server: ReadyServer,
  uri: string,
  { signal, addNote }: LspQueryOptions,
): Promise<readonly unknown[] | undefined> {
  const { name, connection, documents } = server;
  await ensureDocumentOpen(server, uri, signal);
  // A function and not a value, because a registration can arrive at any moment. It is handed to
  // the wait and called again afterwards.
  const canAsk = () => canPull(server);
  const { items, isUnfinished } = await documents.waitForPublished(uri, canAsk, signal);
  // Checked before the items are used, so that a lost connection counts as a failure and not as a
  // file without problems.
  if (connection.isClosed) throw new LspConnectionClosedError();
  if (canAsk()) return undefined;
  // Items from an unfinished server are returned all the same, but with a note. Only a finished
  // answer is recorded in `documents`.
  if (isUnfinished) addNote?.(explainSilence(name));
  else documents.noteAnswer(uri);
  return items;
}

/**
 * Tries three ways in turn: one request for the whole workspace, one request for each file, and
 * last a collection of what the server has published.
 */
export async function findWorkspaceDiagnostics(
  server: ReadyServer,
  options: LspQueryOptions,
): Promise<LspFileDiagnostics[]> {
  const { name, connection, documents, handle } = server;
  const provider = handle.capabilities?.['diagnosticProvider'];
  // Only a literal true counts. A provider may exist for single files alone, and then `canPull`
  // leads to the second way.
  if (readMember(provider, 'workspaceDiagnostics') === true) {
    await warmupAndTrack(server, options.signal);
    // No earlier results are named, so the server has nothing to call unchanged and is expected to
    // report in full.
    const params = { previousResultIds: [] };
    const answer = await connection.request('workspace/diagnostic', params, options);
    return keepUsable(readMember(answer, 'items'), it => normalizeFileDiagnostics(it, name));
  }
  if (canPull(server)) return pullEachFile(server, options);
  await warmupWorkspaceSymbols(server, options.signal);
  options.addNote?.(`${name} tells only of files that it was asked about or reports by itself.`);
  // What goes for one file tells whether the server has worked through the last change.
  const [first] = documents.listUris();
  // The server can't be asked at this point, so the condition for which `findDiagnostics` uses
  // `canPull` is simply false. Without a listed document the wait is skipped.
  const state = first
    ? await documents.waitForPublished(first, () => false, options.signal)
    : undefined;
  if (connection.isClosed) throw new LspConnectionClosedError();
  if (state?.isUnfinished) options.addNote?.(explainSilence(name));
  return keepUsable(documents.listPublished(), it => normalizeFileDiagnostics(it, name));
}

/** For servers that answer for one file at a time. */
async function pullEachFile(
  { name, connection, documents }: ReadyServer,
  { signal, addNote }: LspQueryOptions,
): Promise<LspFileDiagnostics[]> {
  const files = await documents.listServerFiles();
  const results: LspFileDiagnostics[] = [];
  const end = Date.now() + WORKSPACE_LIMIT_MS;
  // Shared by all workers. Nothing is awaited between reading and raising it, so no two workers
  // take the same file.
  let next = 0;
  const work = async () => {
    for (let uri = files[next++]; uri; uri = files[next++]) {
      // The time is checked before a file is begun. A request already under way is still awaited.
      if (Date.now() >= end) break;
      const wasOpened = await documents.sendDocumentOpen(uri);
      try {
        const params = { textDocument: { uri: documents.getUri(uri) } };
        const answer = await connection.request('textDocument/diagnostic', params, { signal });
        const diagnostics = normalizeDiagnostics(readMember(answer, 'items'), name);
        results.push({ uri, diagnostics, serverName: name });
      } catch (error) {
        // One file that a server can't deal with hides nothing about the others.
        if (connection.isClosed || signal?.aborted) throw error;
      } finally {
        // Only a document that was opened for this request is closed again. One that was open
        // before stays open.
        if (wasOpened) documents.closeDocument(uri);
      }
    }
  };
  await Promise.all(Array.from({ length: FILES_AT_ONCE }, work));
  // Counts failed files as well as those never begun. Of 50 files with 2 failures and 8 not
  // reached, 40 have results and 10 are reported.
  const left = files.length - results.length;
  if (left > 0) addNote?.(`${name} has not answered for ${left} of ${files.length} files.`);
  // Workers finish in no fixed order, so sorting by address makes the result repeatable.
  return results.sort((one, other) => (one.uri < other.uri ? -1 : 1));
}

function explainSilence(name: string): string {
  return `${name} is still working on the last change, so there may be more. Ask again if it matters.`;
}

/** Whether the server answers when it is asked for what is wrong. The others only publish it. */
function canPull({ handle, connection }: ReadyServer): boolean {
  return (
    isRecord(handle.capabilities?.['diagnosticProvider']) ||
    connection.hasRegistered('textDocument/diagnostic')
  );
}

/**
 * Covers the whole pass over the files in `pullEachFile`, not a single request.
 */
const WORKSPACE_LIMIT_MS = 20_000;
/**
 * The number of workers, and so the most files that `pullEachFile` deals with at the same time.
 */
const FILES_AT_ONCE = 8;
