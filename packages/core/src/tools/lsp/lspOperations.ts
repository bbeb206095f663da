/** What can be asked of the language servers, and how the model reads the answers. */
import { toFilePath } from '../../lsp/fileUris.ts';
import type { LspDiagnostic, LspLocation } from '../../lsp/lspTypes.ts';
import type { NativeLspService } from '../../lsp/nativeLspService.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { listIncomingCalls, listOutgoingCalls, prepareCalls } from './callHierarchy.ts';
import { formatCodeAction } from './codeActionText.ts';
import { ALL, type Answer, type Findings, type LspCall, type Query } from './lspCall.ts';
import {
  compareSeverity,
  formatDiagnostic,
  formatLocationWithServer,
  formatSymbol,
  formatUri,
} from './lspFormatting.ts';
import {
  FILE_MISSING,
  hintAtColumn,
  resolveLocation,
  resolveUri,
  toPosition,
} from './lspTarget.ts';
import { listWorkspaceDiagnostics } from './workspaceDiagnostics.ts';

/**
 * The functions below take their limit from the query they are given, not from this field. The
 * label also stands in the description of a call, as in "LSP hover at a.go:3:1".
 */
interface Operation {
  label: string;
  /** How a failure begins, where it isn't the label. */
  failure?: string;
  limit: number;
  run: (invocation: LspCall, query: Query) => Promise<Answer>;
}

export const OPERATIONS: Readonly<Record<string, Operation>> = {
  goToDefinition: {
    label: 'go-to-definition',
    limit: 20,
    // The three operations that find places differ in the question they ask and in the word for
    // what was found; listLocations does the rest. They ask for ALL, not for the limit, because
    // places are dropped and counted afterwards.
    run: (call, query) =>
      listLocations(call, query, 'definitions', (service, location) =>
        service.questions.definitions(location, location.serverName, ALL, query.options),
      ),
  },
  goToImplementation: {
    label: 'go-to-implementation',
    limit: 20,
    run: (call, query) =>
      listLocations(call, query, 'implementations', (service, location) =>
        service.questions.implementations(location, location.serverName, ALL, query.options),
      ),
  },
  findReferences: {
    label: 'find-references',
    limit: 50,
    run: (call, query) =>
      listLocations(call, query, 'references', (service, location) => {
        // The declaration itself is left out unless the call asks for it.
        const { includeDeclaration = false } = call.params;
        const { serverName } = location;
        return service.questions.references(
          location,
          serverName,
          includeDeclaration,
          ALL,
          query.options,
        );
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

export const CALL_OPERATIONS: ReadonlySet<string> = new Set(['incomingCalls', 'outgoingCalls']);

/**
 * Resolves the place, asks, drops what lies in closed files, and then cuts to the limit. That
 * order matters: cutting first would let closed places use up lines and make the count of the rest
 * wrong.
 */
async function listLocations(
  call: LspCall,
  { service, limit }: Query,
  what: string,
  find: (service: NativeLspService, location: LspLocation) => Promise<LspLocation[]>,
): Promise<Answer> {
  const target = resolveLocation(call.params, call.projectRoot);
  // The problem is returned as plain text, which is the whole result, and no server is asked.
  if ('problem' in target) return target.problem;
  const { location } = target;
  const text = formatLocationWithServer(location, call.projectRoot);
  // Of 61 references with one in a closed file, 60 remain; at a limit of 50 that leaves 10 to be
  // told. When all of them are closed, the answer reads as if nothing had been found.
  const found = call.keepReadable(await find(service, location), ({ uri }) => uri);
  if (found.length === 0) return `No ${what} found for ${text}.${hintAtColumn(call)}`;
  const lines = found
    .slice(0, limit)
    .map((it, index) => `${index + 1}. ${formatLocationWithServer(it, call.projectRoot)}`);
  return { heading: `${capitalise(what)} for ${text}:`, lines, left: found.length - lines.length };
}

async function showHover(call: LspCall, { service, options }: Query): Promise<Answer> {
  const target = resolveLocation(call.params, call.projectRoot);
  if ('problem' in target) return target.problem;
  const { location } = target;
  const text = formatLocationWithServer(location, call.projectRoot);
  // It shows how a name is defined, with the value: in TypeScript also that of a key.
  const defined = await service.questions.definitions(location, location.serverName, ALL, options);
  if (!defined.every(({ uri }) => call.mayTellOf(uri))) {
    return `What stands at ${text} is defined in a file that a rule of the user closes.`;
  }
  const hover = await service.questions.hover(location, location.serverName, options);
  // No hover and a hover of white space lead to the same answer.
  const contents = hover?.contents.trim();
  if (!contents) return `No hover information found for ${text}.${hintAtColumn(call)}`;
  // The check above concerns where the name is defined; texts quoted in the hover are filtered on
  // their own.
  return { heading: `Hover for ${text}:`, lines: [call.hideForeignValues(contents)] };
}

async function listDocumentSymbols(
  call: LspCall,
  { service, limit, options }: Query,
): Promise<Answer> {
  const uri = findDocument(call);
  if (!uri) return FILE_MISSING;
  const file = formatUri(uri, call.projectRoot);
  // The whole list is fetched although only the first part is shown, so that the rest can be
  // counted.
  const symbols = await service.questions.documentSymbols(
    uri,
    call.params.serverName,
    ALL,
    options,
  );
  if (symbols.length === 0) return `No symbols found in ${file}.`;
  const lines = symbols
    .slice(0, limit)
    .map((symbol, index) => formatSymbol(symbol, index, call.projectRoot));
  return { heading: `Symbols in ${file}:`, lines, left: symbols.length - lines.length };
}

async function listWorkspaceSymbols(
  call: LspCall,
  { service, limit, options }: Query,
): Promise<Answer> {
  const { query, serverName } = call.params;
  // An empty query is refused like a missing one.
  if (!query) return 'query is required for this operation.';
  const found = await service.questions.workspaceSymbols(query, serverName, ALL, options);
  // Filtered before the cut and the count, as in listLocations, so the number left covers just
  // what may be read.
  const symbols = call.keepReadable(found, ({ location }) => location.uri);
  if (symbols.length === 0) return `No symbols found for "${query}".`;
  const lines = symbols
    .slice(0, limit)
    .map((symbol, index) => formatSymbol(symbol, index, call.projectRoot));
  return { heading: `Symbols for "${query}":`, lines, left: symbols.length - lines.length };
}

async function listDiagnostics(call: LspCall, { service, limit, options }: Query): Promise<Answer> {
  const uri = findDocument(call);
  if (!uri) return FILE_MISSING;
  const file = formatUri(uri, call.projectRoot);
  const diagnostics = await service.questions.diagnostics(uri, call.params.serverName, options);
  if (diagnostics.length === 0) return `No diagnostics found for ${file}.`;
  // The uri goes with each diagnostic because formatDiagnostics takes it per entry.
  const found = diagnostics.map(diagnostic => ({ uri, diagnostic }));
  return formatDiagnostics(call, limit, found, `Diagnostics for ${file}:`);
}

function formatDiagnostics(
  call: LspCall,
  limit: number,
  found: ReadonlyArray<{ uri: string; diagnostic: LspDiagnostic }>,
  heading: string,
): Findings {
  // Sorted before the cut, so that a late error isn't lost behind early hints. The sort is stable
  // and works on a copy, so entries of equal severity keep the server's order.
  const lines = found
    .toSorted((one, other) => compareSeverity(one.diagnostic, other.diagnostic))
    .slice(0, limit)
    .map(({ uri, diagnostic }) => formatDiagnostic(uri, diagnostic, call.projectRoot));
  return { heading, lines, left: found.length - lines.length };
}

async function listCodeActions(call: LspCall, { service, limit, options }: Query): Promise<Answer> {
  const { params, projectRoot } = call;
  const target = resolveLocation(params, projectRoot);
  if ('problem' in target) return target.problem;
  const { location } = target;
  const { uri, serverName } = location;
  const { line = 1, endLine = line, endCharacter = findLineEnd(uri, endLine) } = params;
  const range = { start: location.range.start, end: toPosition(endLine, endCharacter) };
  const actions = await service.questions.codeActions(uri, range, serverName, ALL, options);
  const text = formatLocationWithServer(location, projectRoot);
  if (actions.length === 0) return `No code actions found for ${text}.`;
  // A decision to ask counts as a no here: the text is put together without a question, so only a
  // plain "allow" shows a file.
  const mayShow = async (file: string) => (await call.judgeRead(file)) === 'allow';
  // What only the server could do comes last.
  const useful = actions.toSorted((one, other) => Number(!one.edit) - Number(!other.edit));
  // The numbers follow the sorted order, and Promise.all keeps it. The actions can be formatted at
  // the same time because each gets its own set of proposed files, and none sees the changes of
  // another.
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

/**
 * Gives nothing usable for a missing, empty or blank path, so callers test for a falsy value and
 * answer FILE_MISSING.
 */
function findDocument({ params, projectRoot }: LspCall): string | undefined {
  return params.filePath && resolveUri(params.filePath, projectRoot);
}

function capitalise(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** The column behind the last character. Some servers fail for a place that is not in the text. */
function findLineEnd(uri: string, line: number): number {
  const file = toFilePath(uri);
  // "\r\n" comes first in the pattern; otherwise a Windows line end would count as two breaks and
  // shift the lines after it.
  const lines = file ? readRegularText(file).split(/\r\n|\r|\n/) : [];
  // A line past the end, or a uri that is no local file, gives column 1. The result counts from 1
  // like the parameters: "two bad" gives 8.
  return (lines[line - 1]?.length ?? 0) + 1;
}
