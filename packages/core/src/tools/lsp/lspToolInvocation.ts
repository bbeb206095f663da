import { existsSync } from 'node:fs';
import type { Config } from '../../config/config.ts';
import { toFilePath } from '../../lsp/fileUris.ts';
import { normalizeCallHierarchyItem } from '../../lsp/lspResponseNormalizer.ts';
import type {
  LspCallHierarchyItem,
  LspDiagnostic,
  LspLocation,
  LspRange,
} from '../../lsp/lspTypes.ts';
import type { NativeLspService } from '../../lsp/nativeLspService.ts';
import type { LspQueryOptions } from '../../lsp/serverRequests.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import type { PermissionDecision, ToolLocation, ToolResult } from '../base/toolTypes.ts';
import { judgeLook } from '../search/searchScope.ts';
import { formatCodeAction } from './codeActionText.ts';
import {
  compareSeverity,
  describeCallHierarchyItem,
  formatCallHierarchyItem,
  formatCallSites,
  formatDiagnostic,
  formatLocationWithServer,
  formatSymbol,
  formatUri,
} from './lspFormatting.ts';
import { FILE_MISSING, resolveLocation, resolveUri, toPosition } from './lspTarget.ts';
import type { LspToolParams } from './lspTool.ts';

/** What an operation has found; a plain text is the whole result. */
type Answer = string | Findings;

interface Findings {
  heading: string;
  lines: string[];
  /** What there is beyond the limit. */
  left?: number;
  /** For the model only. */
  appendix?: string;
}

interface Query {
  service: NativeLspService;
  limit: number;
  options: LspQueryOptions;
}

interface Operation {
  label: string;
  /** How a failure begins, where it isn't the label. */
  failure?: string;
  limit: number;
  run: (invocation: LspToolInvocation, query: Query) => Promise<Answer>;
}

export class LspToolInvocation extends BaseToolInvocation<LspToolParams> {
  private readonly config: Config;

  constructor(config: Config, params: LspToolParams) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    const { operation, query = '', filePath, line, character = 1 } = this.params;
    const label = OPERATIONS[operation]?.label ?? operation;
    if (operation === 'workspaceSymbol') return `LSP ${label} for "${query}"`;
    const item = CALL_OPERATIONS.has(operation) && this.getItem();
    if (item) return `LSP ${label} for ${describeCallHierarchyItem(item, this.projectRoot)}`;
    const hasPosition = line !== undefined && operation !== 'documentSymbol';
    if (filePath && hasPosition) return `LSP ${label} at ${filePath}:${line}:${character}`;
    return filePath ? `LSP ${label} for ${filePath}` : `LSP ${label}`;
  }

  override toolLocations(): ToolLocation[] {
    const path = this.getFile();
    const { line } = this.params;
    return path ? [{ path, ...(line !== undefined && { line }) }] : [];
  }

  /** Whoever may not read a file learns nothing of it here either. */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    const filePath = this.getFile();
    return filePath ? this.judgeRead(filePath) : 'allow';
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const operation = OPERATIONS[this.params.operation];
    const service = await this.config.getLspClient()?.getService();
    if (!operation || !service) return toResult('No language server is configured.');
    const file = this.getFile();
    // A server would say that there is nothing wrong in it.
    if (file && !existsSync(file)) return toResult(`There is no file ${file}.`);
    const notes: string[] = [];
    const options = { signal, addNote: (note: string) => void notes.push(note) };
    const limit = Math.max(1, Math.floor(this.params.limit ?? operation.limit));
    try {
      const answer = await operation.run(this, { service, limit, options });
      return toResult(answer, notes);
    } catch (error) {
      if (signal.aborted) throw error;
      return toResult(
        `LSP ${operation.failure ?? operation.label} failed: ${getErrorMessage(error)}`,
      );
    }
  }

  get projectRoot(): string {
    return this.config.getProjectRoot();
  }

  getItem(): LspCallHierarchyItem | null {
    const { callHierarchyItem, serverName } = this.params;
    const given = callHierarchyItem?.['serverName'];
    const server = serverName ?? (typeof given === 'string' ? given : undefined);
    return normalizeCallHierarchyItem(callHierarchyItem, server);
  }

  /** Drops what lies in files that a rule closes. */
  keepReadable<Item>(items: readonly Item[], getUri: (item: Item) => string): Item[] {
    const manager = this.config.getPermissionManager();
    const verdicts = new Map<string, boolean>();
    const isReadable = (uri: string) => {
      const filePath = toFilePath(uri);
      if (!filePath || !manager) return true;
      const cwd = this.config.getTargetDir();
      return !manager.findMatchingDenyRule({ toolName: ToolNames.READ_FILE, filePath, cwd });
    };
    return items.filter(item => {
      const uri = getUri(item);
      const verdict = verdicts.get(uri) ?? isReadable(uri);
      verdicts.set(uri, verdict);
      return verdict;
    });
  }

  async judgeRead(filePath: string): Promise<PermissionDecision> {
    const cwd = this.config.getTargetDir();
    const call = { toolName: ToolNames.READ_FILE, filePath, cwd };
    const ruled = (await this.config.getPermissionManager()?.evaluate(call)) ?? 'default';
    return ruled === 'default' ? judgeLook(this.config, filePath) : ruled;
  }

  private getFile(): string | undefined {
    const { filePath } = this.params;
    const item = CALL_OPERATIONS.has(this.params.operation) ? this.getItem() : null;
    const uri = item?.uri ?? (filePath && resolveUri(filePath, this.projectRoot));
    return uri ? toFilePath(uri) : undefined;
  }
}

/** Asks for all, because the number of those left out has to be known. */
const ALL = 10_000;

const OPERATIONS: Readonly<Record<string, Operation>> = {
  goToDefinition: {
    label: 'go-to-definition',
    limit: 20,
    run: (call, query) =>
      listLocations(call, query, 'definitions', (service, location) =>
        service.definitions(location, location.serverName, ALL, query.options),
      ),
  },
  goToImplementation: {
    label: 'go-to-implementation',
    limit: 20,
    run: (call, query) =>
      listLocations(call, query, 'implementations', (service, location) =>
        service.implementations(location, location.serverName, ALL, query.options),
      ),
  },
  findReferences: {
    label: 'find-references',
    limit: 50,
    run: (call, query) =>
      listLocations(call, query, 'references', (service, location) => {
        const { includeDeclaration = false } = call.params;
        const { serverName } = location;
        return service.references(location, serverName, includeDeclaration, ALL, query.options);
      }),
  },
  hover: { label: 'hover', limit: 1, run: showHover },
  documentSymbol: { label: 'document symbols', limit: 100, run: listDocumentSymbols },
  workspaceSymbol: { label: 'workspace symbol search', limit: 20, run: listWorkspaceSymbols },
  prepareCallHierarchy: {
    label: 'prepare call hierarchy',
    failure: 'call hierarchy prepare',
    limit: 20,
    run: prepareCalls,
  },
  incomingCalls: { label: 'incoming calls', limit: 50, run: listIncomingCalls },
  outgoingCalls: { label: 'outgoing calls', limit: 50, run: listOutgoingCalls },
  diagnostics: { label: 'diagnostics', limit: 100, run: listDiagnostics },
  workspaceDiagnostics: {
    label: 'workspace diagnostics',
    limit: 100,
    run: listWorkspaceDiagnostics,
  },
  codeActions: { label: 'code actions', limit: 10, run: listCodeActions },
};

const CALL_OPERATIONS: ReadonlySet<string> = new Set(['incomingCalls', 'outgoingCalls']);

async function listLocations(
  call: LspToolInvocation,
  { service, limit }: Query,
  what: string,
  find: (service: NativeLspService, location: LspLocation) => Promise<LspLocation[]>,
): Promise<Answer> {
  const target = resolveLocation(call.params, call.projectRoot);
  if ('problem' in target) return target.problem;
  const { location } = target;
  const text = formatLocationWithServer(location, call.projectRoot);
  const found = call.keepReadable(await find(service, location), ({ uri }) => uri);
  if (found.length === 0) return `No ${what} found for ${text}.${hintAtColumn(call)}`;
  const lines = found
    .slice(0, limit)
    .map((it, index) => `${index + 1}. ${formatLocationWithServer(it, call.projectRoot)}`);
  return { heading: `${capitalise(what)} for ${text}:`, lines, left: found.length - lines.length };
}

async function showHover(call: LspToolInvocation, { service, options }: Query): Promise<Answer> {
  const target = resolveLocation(call.params, call.projectRoot);
  if ('problem' in target) return target.problem;
  const { location } = target;
  const text = formatLocationWithServer(location, call.projectRoot);
  const hover = await service.hover(location, location.serverName, options);
  const contents = hover?.contents.trim();
  if (!contents) return `No hover information found for ${text}.${hintAtColumn(call)}`;
  return { heading: `Hover for ${text}:`, lines: [contents] };
}

async function listDocumentSymbols(
  call: LspToolInvocation,
  { service, limit, options }: Query,
): Promise<Answer> {
  const uri = findDocument(call);
  if (!uri) return FILE_MISSING;
  const file = formatUri(uri, call.projectRoot);
  const symbols = await service.documentSymbols(uri, call.params.serverName, ALL, options);
  if (symbols.length === 0) return `No symbols found in ${file}.`;
  const lines = symbols
    .slice(0, limit)
    .map((symbol, index) => formatSymbol(symbol, index, call.projectRoot));
  return { heading: `Symbols in ${file}:`, lines, left: symbols.length - lines.length };
}

async function listWorkspaceSymbols(
  call: LspToolInvocation,
  { service, limit, options }: Query,
): Promise<Answer> {
  const { query, serverName } = call.params;
  if (!query) return 'query is required for this operation.';
  const found = await service.workspaceSymbols(query, serverName, ALL, options);
  const symbols = call.keepReadable(found, ({ location }) => location.uri);
  if (symbols.length === 0) return `No symbols found for "${query}".`;
  const lines = symbols
    .slice(0, limit)
    .map((symbol, index) => formatSymbol(symbol, index, call.projectRoot));
  return { heading: `Symbols for "${query}":`, lines, left: symbols.length - lines.length };
}

async function prepareCalls(
  call: LspToolInvocation,
  { service, limit, options }: Query,
): Promise<Answer> {
  const target = resolveLocation(call.params, call.projectRoot);
  if ('problem' in target) return target.problem;
  const { location } = target;
  const text = formatLocationWithServer(location, call.projectRoot);
  const found = await service.prepareCallHierarchy(location, location.serverName, ALL, options);
  const items = call.keepReadable(found, ({ uri }) => uri).slice(0, limit);
  if (items.length === 0) {
    return `No call hierarchy items found for ${text}.${hintAtColumn(call)}`;
  }
  return {
    heading: `Call hierarchy items for ${text}:`,
    lines: items.map((item, index) => formatCallHierarchyItem(item, index, call.projectRoot)),
    left: found.length - items.length,
    appendix: `Call hierarchy items (JSON):\n${JSON.stringify(items)}`,
  };
}

async function listIncomingCalls(call: LspToolInvocation, query: Query): Promise<Answer> {
  const item = await findItem(call, query);
  if (typeof item === 'string') return item;
  const { service, options } = query;
  const calls = await service.incomingCalls(item, item.serverName, ALL, options);
  const found = calls.map(({ from, fromRanges }) => ({ item: from, fromRanges }));
  return formatCalls(call, query.limit, found, 'Incoming calls', item);
}

async function listOutgoingCalls(call: LspToolInvocation, query: Query): Promise<Answer> {
  const item = await findItem(call, query);
  if (typeof item === 'string') return item;
  const { service, options } = query;
  const calls = await service.outgoingCalls(item, item.serverName, ALL, options);
  const found = calls.map(({ to, fromRanges }) => ({ item: to, fromRanges }));
  return formatCalls(call, query.limit, found, 'Outgoing calls', item);
}

/** The given item, or that of the function at the given position. */
async function findItem(
  call: LspToolInvocation,
  { service, options }: Query,
): Promise<LspCallHierarchyItem | string> {
  const given = call.getItem();
  if (given) return given;
  if (!call.params.filePath) return 'callHierarchyItem is required for this operation.';
  const target = resolveLocation(call.params, call.projectRoot);
  if ('problem' in target) return target.problem;
  const { location } = target;
  const [item] = await service.prepareCallHierarchy(location, location.serverName, 1, options);
  const text = formatLocationWithServer(location, call.projectRoot);
  return item ?? `No call hierarchy items found for ${text}.${hintAtColumn(call)}`;
}

function formatCalls(
  call: LspToolInvocation,
  limit: number,
  calls: ReadonlyArray<{ item: LspCallHierarchyItem; fromRanges: LspRange[] }>,
  what: string,
  of: LspCallHierarchyItem,
): Answer {
  const text = describeCallHierarchyItem(of, call.projectRoot);
  const readable = call.keepReadable(calls, ({ item }) => item.uri);
  if (readable.length === 0) return `No ${what.toLowerCase()} found for ${text}.`;
  const lines = readable
    .slice(0, limit)
    .map(
      ({ item, fromRanges }, index) =>
        formatCallHierarchyItem(item, index, call.projectRoot) + formatCallSites(fromRanges),
    );
  return { heading: `${what} for ${text}:`, lines, left: readable.length - lines.length };
}

async function listDiagnostics(
  call: LspToolInvocation,
  { service, limit, options }: Query,
): Promise<Answer> {
  const uri = findDocument(call);
  if (!uri) return FILE_MISSING;
  const file = formatUri(uri, call.projectRoot);
  const diagnostics = await service.diagnostics(uri, call.params.serverName, options);
  if (diagnostics.length === 0) return `No diagnostics found for ${file}.`;
  const found = diagnostics.map(diagnostic => ({ uri, diagnostic }));
  return formatDiagnostics(call, limit, found, `Diagnostics for ${file}:`);
}

async function listWorkspaceDiagnostics(
  call: LspToolInvocation,
  { service, limit, options }: Query,
): Promise<Answer> {
  const files = await service.workspaceDiagnostics(call.params.serverName, ALL, options);
  const found = call
    .keepReadable(files, ({ uri }) => uri)
    .flatMap(({ uri, diagnostics }) => diagnostics.map(diagnostic => ({ uri, diagnostic })));
  if (found.length === 0) return 'No diagnostics found in the workspace.';
  return formatDiagnostics(call, limit, found, 'Diagnostics in the workspace:');
}

function formatDiagnostics(
  call: LspToolInvocation,
  limit: number,
  found: ReadonlyArray<{ uri: string; diagnostic: LspDiagnostic }>,
  heading: string,
): Findings {
  const lines = found
    .toSorted((one, other) => compareSeverity(one.diagnostic, other.diagnostic))
    .slice(0, limit)
    .map(({ uri, diagnostic }) => formatDiagnostic(uri, diagnostic, call.projectRoot));
  return { heading, lines, left: found.length - lines.length };
}

async function listCodeActions(
  call: LspToolInvocation,
  { service, limit, options }: Query,
): Promise<Answer> {
  const { params, projectRoot } = call;
  const target = resolveLocation(params, projectRoot);
  if ('problem' in target) return target.problem;
  const { location } = target;
  const { line = 1, endLine = line, endCharacter = LINE_END } = params;
  const range = { start: location.range.start, end: toPosition(endLine, endCharacter) };
  const { uri, serverName } = location;
  const actions = await service.codeActions(uri, range, serverName, ALL, options);
  const text = formatLocationWithServer(location, projectRoot);
  if (actions.length === 0) return `No code actions found for ${text}.`;
  const mayShow = async (file: string) => (await call.judgeRead(file)) === 'allow';
  // What only the server could do comes last.
  const useful = actions.toSorted((one, other) => Number(!one.edit) - Number(!other.edit));
  const lines = await Promise.all(
    useful
      .slice(0, limit)
      .map((action, index) => formatCodeAction(action, index, { service, projectRoot, mayShow })),
  );
  return {
    heading: `Code actions for ${text}, none of them carried out:`,
    lines,
    left: actions.length - lines.length,
  };
}

/** At the start of a line there is mostly no name. */
function hintAtColumn({ params }: LspToolInvocation): string {
  return params.character === undefined ? ' Give the character at which the name begins.' : '';
}

function findDocument({ params, projectRoot }: LspToolInvocation): string | undefined {
  return params.filePath && resolveUri(params.filePath, projectRoot);
}

function toResult(answer: Answer, notes: readonly string[] = []): ToolResult {
  const join = (...parts: Array<string | undefined | false>) => parts.filter(Boolean).join('\n');
  if (typeof answer === 'string') {
    const text = join(answer, ...notes);
    return { llmContent: text, returnDisplay: text };
  }
  const { heading, lines, left = 0, appendix } = answer;
  const more = left > 0 && `... and ${left} more. Set limit to see them.`;
  return {
    llmContent: join(heading, ...lines, more, ...notes, appendix),
    returnDisplay: join(...lines, more, ...notes),
  };
}

function capitalise(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** Behind the end of any line, which servers take for that end. */
const LINE_END = 10_000;
