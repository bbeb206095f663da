/*
 * Turns questions about code, such as where something is defined, who calls it or what is wrong
 * with it, into requests to language servers, and their raw answers into typed results. Each
 * public method builds a query and sends it through `ask`, which looks for servers first and then
 * yields answers one at a time. The answers are read in one of two ways: `firstWhere` stops at the
 * first server with something to say, while `collect` joins the lists of several servers up to a
 * limit. The class itself remembers no answers.
 */
import { isRecord } from '../utils/json/isRecord.ts';
import { findDiagnostics, findWorkspaceDiagnostics } from './diagnosticRequests.ts';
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
import type {
  LspCallHierarchyItem,
  LspCodeAction,
  LspDiagnostic,
  LspFileDiagnostics,
  LspHoverResult,
  LspIncomingCall,
  LspLocation,
  LspOutgoingCall,
  LspPosition,
  LspRange,
  LspSymbol,
} from './lspTypes.ts';
import {
  completeAction,
  ensureDocumentOpen,
  type LspQueryOptions,
  type ReadyServer,
  requestAt,
  requestForDocument,
  requestWhenLoaded,
  warmupWorkspaceSymbols,
} from './serverRequests.ts';
import type { LspQuery, ServerRounds } from './serverRounds.ts';

/** All that can be asked about the code. The answers are as of this moment. */
export class CodeQuestions {
  private readonly rounds: ServerRounds;
  /**
   * Awaited at the start of each question, so that the rounds begin only after the search for
   * servers is over.
   */
  private readonly findServers: () => Promise<void>;

  constructor(rounds: ServerRounds, findServers: () => Promise<void>) {
    this.rounds = rounds;
    this.findServers = findServers;
  }

  definitions(
    location: LspLocation,
    serverName?: string,
    limit = 20,
    options: LspQueryOptions = {},
  ): Promise<LspLocation[]> {
    // `method` and `serverName` come after the spread, so nothing in `options` can replace them.
    // The address of the file is added later, in `findLocations`.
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
    // Declarations are left out unless the caller wants them. The protocol expects that choice in
    // `context`, which is why this question alone passes extra parameters to `findLocations`.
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
    // A null answer passes the question on to the next server. If no server has more than null,
    // the result is undefined.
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
        // The limit is checked here and also handed to `collectDocumentSymbol`, which fills the
        // same list: an entry of the newer form can hold children and so bring several symbols.
        if (symbols.length >= limit) break;
        // The older form is a flat list, in which each entry has a location.
        const flat = isRecord(item['location']) && normalizeSymbolResult(item, server.name);
        // An entry whose location can't be read as a flat symbol still gets its chance as a nested
        // one.
        if (flat) symbols.push(flat);
        else collectDocumentSymbol(item, uri, server.name, symbols, limit);
      }
      return symbols;
    });
    // Symbols of two servers are not mixed. The first filled list is taken as it is, and an empty
    // one lets the next server answer.
    return (await firstWhere(answers, isFilled)) ?? [];
  }

  async workspaceSymbols(
    text: string,
    serverName?: string,
    limit = 20,
    options: LspQueryOptions = {},
  ): Promise<LspSymbol[]> {
    // There is no `uri` in this query, for the question is about no single file.
    const query = { ...options, method: 'workspace/symbol', serverName };
    const answers = this.ask(query, async server => {
      await warmupWorkspaceSymbols(server, options.signal);
      const answer = await requestWhenLoaded(server, query, { query: text });
      return keepUsable(answer, item => normalizeSymbolResult(item, server.name));
    });
    // Finds of several servers are added up here, unlike in the questions about one place. With a
    // limit of 20, a first server with 15 symbols leaves room for 5 of the next.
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
    // The cut comes after the unusable entries are gone, so they take up no places.
    return ((await firstWhere(answers, isFilled)) ?? []).slice(0, limit);
  }

  incomingCalls(
    item: LspCallHierarchyItem,
    serverName?: string,
    limit = 50,
    options: LspQueryOptions = {},
  ): Promise<LspIncomingCall[]> {
    const query = { ...options, method: 'callHierarchy/incomingCalls', serverName };
    // The two directions differ only in the method and the normalizer. Everything else is shared
    // in `findCalls`.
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
    // Both `slice` and the comparison in `collect` work with infinity, so no diagnostic is cut
    // off.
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
      // The limit counts files, not diagnostics. Files without findings go first; otherwise 100 of
      // them could crowd out the one that has an error.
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
      // Servers derive quick fixes from the diagnostics sent along with the request. They are
      // fetched from the same server that is asked for actions, so it is shown only its own
      // findings, turned back into the protocol's form.
      const found = await findDiagnostics(server, uri, options);
      const diagnostics = found.filter(it => touches(it.range, range)).map(denormalizeDiagnostic);
      const context = { diagnostics, triggerKind: INVOKED };
      const answer = await requestForDocument(server, query, uri, { range, context });
      // Cut before `completeAction`, so that no more than `limit` actions are completed for one
      // server. They are completed all at the same time.
      const offered = toList(answer).slice(0, limit);
      const complete = await Promise.all(offered.map(it => completeAction(server, it)));
      return keepUsable(complete, action => normalizeCodeAction(action, server.name));
    });
    return collect(answers, limit);
  }

  // Several questions alike

  private async *ask<Answer>(
    query: LspQuery,
    askServer: (server: ReadyServer) => Promise<Answer>,
  ): AsyncGenerator<Answer> {
    // As a generator, this runs only when the caller takes the first answer. A caller that leaves
    // its loop early also ends the inner iteration, because `yield*` passes the end on.
    await this.findServers();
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
      // A server may answer with one bare location instead of a list, so a single object is
      // wrapped.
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
    // An item means something to the server that made it, so that one is asked unless the caller
    // names another.
    const serverName = query.serverName ?? item.serverName;
    const answers = this.ask({ ...query, serverName, uri: item.uri }, async server => {
      // A restarted server knows nothing of the item yet.
      await ensureDocumentOpen(server, item.uri, query.signal);
      const params = { item: toCallHierarchyItemParams(item) };
      const answer = await requestWhenLoaded(server, query, params);
      return keepUsable(answer, call => normalize(call, server.name));
    });
    return ((await firstWhere(answers, isFilled)) ?? []).slice(0, limit);
  }
}

async function firstWhere<Answer>(
  answers: AsyncIterable<Answer>,
  isEnough: (answer: Answer) => boolean,
): Promise<Answer | undefined> {
  // Returning from inside the loop closes the generator, so no later answer is waited for.
  for await (const answer of answers) if (isEnough(answer)) return answer;
  return undefined;
}

async function collect<Item>(answers: AsyncIterable<Item[]>, limit: number): Promise<Item[]> {
  const items: Item[] = [];
  for await (const answer of answers) {
    // For a limit of zero or more the end of the slice is never negative, because the loop is left
    // once the list is full. A negative end would count from the back of the answer.
    items.push(...answer.slice(0, limit - items.length));
    if (items.length >= limit) break;
  }
  return items;
}

function isFilled(list: readonly unknown[]): boolean {
  return list.length > 0;
}

/**
 * Null or a single object counts as an empty list, so callers can loop and slice without checks of
 * their own.
 */
function toList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/**
 * Both ends count. A diagnostic from 4:2 to 4:10 touches an empty range at 4:10, because 4:2 and
 * 4:10 are both no later than 4:10. One that starts at 4:11 does not.
 */
function touches(one: LspRange, other: LspRange): boolean {
  return isBefore(one.start, other.end) && isBefore(other.start, one.end);
}

/**
 * Equal positions count as before, which `touches` relies on for a cursor at the edge. Characters
 * matter only within one line: 3:80 is before 4:0.
 */
function isBefore(one: LspPosition, other: LspPosition): boolean {
  return one.line < other.line || (one.line === other.line && one.character <= other.character);
}

/** The protocol's number for actions that were asked for, and not offered while typing. */
const INVOKED = 1;
