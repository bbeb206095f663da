/**
 * Servers answer the same question in several shapes, and some answers are incomplete. Here each
 * becomes one plain record, or nothing when it can't be used. Nothing fails on what a server says.
 */
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember, readText } from '../utils/json/members.ts';
import type {
  LspCallHierarchyItem,
  LspCodeAction,
  LspCommand,
  LspDiagnostic,
  LspFileDiagnostics,
  LspHoverResult,
  LspIncomingCall,
  LspLocation,
  LspOutgoingCall,
  LspPosition,
  LspRange,
  LspRelatedInformation,
  LspSeverity,
  LspSymbol,
  LspTextDocumentEdit,
  LspTextEdit,
  LspWorkspaceEdit,
} from './lspTypes.ts';

/**
 * Both ends must be records, but what is in them may be missing: two empty ones give a range from
 * 0:0 to 0:0.
 */
export function normalizeRange(value: unknown): LspRange | null {
  if (!isRecord(value) || !isRecord(value['start']) || !isRecord(value['end'])) return null;
  return { start: normalizePosition(value['start']), end: normalizePosition(value['end']) };
}

export function normalizeRanges(value: unknown): LspRange[] {
  return keepUsable(value, normalizeRange);
}

/**
 * The number 12 and the text ` 12 ` both give `function`. A number without a label, such as 99,
 * becomes the text `99`. Other text is not a key of the table and stays as it is, trimmed; blank
 * text gives nothing.
 */
export function normalizeSymbolKind(value: unknown): string | undefined {
  if (typeof value === 'number') return SYMBOL_KIND_LABELS[value] ?? String(value);
  if (typeof value !== 'string') return undefined;
  const text = value.trim();
  return text ? (SYMBOL_KIND_LABELS[Number(text)] ?? text) : undefined;
}

/** Takes locations and location links. */
export function normalizeLocationResult(value: unknown, serverName: string): LspLocation | null {
  if (!isRecord(value)) return null;
  const target = value['target'];
  // The first field that is there decides, even when it is unusable: an empty `uri` is not
  // replaced by `targetUri` and leads to null.
  const uri = value['uri'] ?? value['targetUri'] ?? readMember(target, 'uri');
  // A link may carry two ranges. The selection, usually just the name, comes before the range of
  // the whole target.
  const range = normalizeRange(
    value['range'] ??
      value['targetSelectionRange'] ??
      value['targetRange'] ??
      readMember(target, 'range'),
  );
  return typeof uri === 'string' && uri && range ? { uri, range, serverName } : null;
}

/** For symbols of the workspace, and for flat lists of those in a document. */
export function normalizeSymbolResult(value: unknown, serverName: string): LspSymbol | null {
  if (!isRecord(value)) return null;
  // The place may be in `location`, in `target` or on the symbol itself.
  const location = value['location'] ?? value['target'] ?? value;
  const uri = readText(location, 'uri');
  if (!uri) return null;
  // Unlike a location, a symbol is not dropped for want of a range. Each missing position becomes
  // 0:0, since the file alone is already of use.
  const range =
    readMember(location, 'range') ?? readMember(location, 'targetRange') ?? value['range'];
  const containerName = value['containerName'] ?? value['container'];
  return {
    name: readSymbolName(value),
    kind: normalizeSymbolKind(value['kind']),
    ...(containerName !== undefined &&
      containerName !== null && { containerName: String(containerName) }),
    location: {
      uri,
      range: {
        start: normalizePosition(readMember(range, 'start')),
        end: normalizePosition(readMember(range, 'end')),
      },
    },
    serverName,
  };
}

/** Adds a symbol and all below it to the results, parents first. */
export function collectDocumentSymbol(
  item: Record<string, unknown>,
  uri: string,
  serverName: string,
  results: LspSymbol[],
  limit: number,
  containerName?: string,
): void {
  // All levels of the recursion add to the same array, so the limit holds for the whole tree and
  // not for each parent.
  if (results.length >= limit) return;
  const name = readSymbolName(item);
  const range = normalizeRange(item['selectionRange']) ?? normalizeRange(item['range']);
  // Returns before the children are looked at, so a symbol without a place takes all below it
  // along.
  if (!range) return;
  const kind = normalizeSymbolKind(item['kind']);
  results.push({
    name,
    kind,
    serverName,
    ...(containerName !== undefined && { containerName }),
    location: { uri, range },
  });
  const children = item['children'];
  if (!Array.isArray(children)) return;
  // Each child gets the name of its direct parent only: for a method `m` in a class `A` the
  // container is `A`, whatever `A` itself lies in.
  for (const child of children) {
    if (results.length >= limit) return;
    if (isRecord(child)) collectDocumentSymbol(child, uri, serverName, results, limit, name);
  }
}

/**
 * Takes text, a record with a `value`, or a list of either, which it resolves by calling itself.
 * The parts of a list are trimmed, blank ones are dropped and the rest are joined by line breaks.
 * Whatever else comes gives empty text, which normalizeHoverResult turns into null.
 */
export function normalizeHoverContents(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) {
    const texts = value.map(it => normalizeHoverContents(it).trim());
    return texts.filter(Boolean).join('\n');
  }
  const text = readText(value, 'value');
  if (text === undefined) return '';
  // Only the form with a language is code and gets a fence. Marked-up text has a `kind` in its
  // place and passes unchanged.
  const language = readText(value, 'language');
  return language?.trim() ? `\`\`\`${language}\n${text}\n\`\`\`` : text;
}

export function normalizeHoverResult(value: unknown, serverName: string): LspHoverResult | null {
  // Text without a record around it is itself the contents and has no range.
  const isPlain = !isRecord(value);
  const contents = normalizeHoverContents(isPlain ? value : value['contents']);
  if (!contents.trim()) return null;
  const range = isPlain ? null : normalizeRange(value['range']);
  return { contents, ...(range && { range }), serverName };
}

export function normalizeDiagnostic(value: unknown, serverName: string): LspDiagnostic | null {
  const range = normalizeRange(readMember(value, 'range'));
  const message = readMember(value, 'message');
  // Newer servers may send marked-up text.
  const text = typeof message === 'string' ? message : readText(message, 'value');
  // An empty message is kept; only a missing one makes the diagnostic unusable.
  if (!range || text === undefined) return null;
  const code = readMember(value, 'code');
  const source = readText(value, 'source');
  const related = normalizeDiagnosticRelatedInfo(readMember(value, 'relatedInformation'));
  // Belongs to the server and is not looked into. It is kept because denormalizeDiagnostic has to
  // hand it back.
  const data = readMember(value, 'data');
  // The protocol counts severities from 1: 2 reads index 1, `warning`. A missing one gives NaN and
  // 9 gives index 8, and both find undefined.
  return {
    range,
    message: text,
    severity: SEVERITIES[Number(readMember(value, 'severity')) - 1],
    ...((typeof code === 'string' || typeof code === 'number') && { code }),
    ...(source && { source }),
    ...(related.length > 0 && { relatedInformation: related }),
    ...(data !== undefined && { data }),
    serverName,
  };
}

export function normalizeDiagnosticRelatedInfo(value: unknown): LspRelatedInformation[] {
  return keepUsable(value, item => {
    const location = readMember(item, 'location');
    const uri = readText(location, 'uri');
    const range = normalizeRange(readMember(location, 'range'));
    const message = readText(item, 'message');
    // Related information is extra, so an incomplete entry is dropped alone and the diagnostic
    // stays.
    if (uri === undefined || !range || message === undefined) return null;
    return { location: { uri, range }, message };
  });
}

export function normalizeDiagnostics(value: unknown, serverName: string): LspDiagnostic[] {
  return keepUsable(value, item => normalizeDiagnostic(item, serverName));
}

export function normalizeFileDiagnostics(
  value: unknown,
  serverName: string,
): LspFileDiagnostics | null {
  const uri = readText(value, 'uri');
  const items = readMember(value, 'items');
  // An empty list is a valid answer and gives a record without diagnostics; only a missing list
  // gives null.
  if (!uri || !Array.isArray(items)) return null;
  return { uri, diagnostics: normalizeDiagnostics(items, serverName), serverName };
}

/** Back into the protocol's form. */
export function denormalizeDiagnostic(diagnostic: LspDiagnostic): object {
  // The server's name and the related information are not sent back.
  const { range, message, code, source, severity, data } = diagnostic;
  // The reverse of the lookup in normalizeDiagnostic: `warning` is at index 1 and gives 2. An
  // unknown label gives -1 and so 0, which is left out below.
  const number = severity ? SEVERITIES.indexOf(severity) + 1 : 0;
  return { range, message, code, source, data, ...(number > 0 && { severity: number }) };
}

export function normalizeTextEdit(value: unknown): LspTextEdit | null {
  const range = normalizeRange(readMember(value, 'range'));
  // An edit without new text is taken as a deletion of its range.
  return range && { range, newText: readText(value, 'newText') ?? '' };
}

export function normalizeTextDocumentEdit(value: unknown): LspTextDocumentEdit | null {
  const document = readMember(value, 'textDocument');
  const uri = readText(document, 'uri');
  if (!uri) return null;
  const edits = keepUsable(readMember(value, 'edits'), normalizeTextEdit);
  // With no usable edit left there is nothing to do in this document, and the caller's list skips
  // it.
  if (edits.length === 0) return null;
  const version = readMember(document, 'version');
  // In the protocol, null stands for a version that is not known.
  return { textDocument: { uri, version: typeof version === 'number' ? version : null }, edits };
}

export function normalizeWorkspaceEdit(value: unknown): LspWorkspaceEdit | null {
  if (!isRecord(value)) return null;
  const { changes, documentChanges } = value;
  // Files whose edits are all unusable vanish here, so `changes` has no empty lists.
  const edits = Object.entries(isRecord(changes) ? changes : {}).flatMap(([uri, list]) => {
    const usable = keepUsable(list, normalizeTextEdit);
    return usable.length > 0 ? [[uri, usable] as const] : [];
  });
  const documents = keepUsable(documentChanges, normalizeTextDocumentEdit);
  // Entries with a `kind` create, rename or delete files. They are not carried over, only counted,
  // so that whoever applies the edit can tell that it is incomplete.
  const leftOut = Array.isArray(documentChanges)
    ? documentChanges.filter(it => readText(it, 'kind') !== undefined).length
    : 0;
  // An edit made up of one rename is still reported, as `leftOut: 1` and nothing else.
  if (edits.length === 0 && documents.length === 0 && leftOut === 0) return null;
  return {
    ...(edits.length > 0 && { changes: Object.fromEntries(edits) }),
    ...(documents.length > 0 && { documentChanges: documents }),
    ...(leftOut > 0 && { leftOut }),
  };
}

export function normalizeCommand(value: unknown): LspCommand | null {
  const command = readText(value, 'command');
  // The name is what the server needs to run it; a missing title becomes empty text.
  if (!command) return null;
  const given = readMember(value, 'arguments');
  const title = readText(value, 'title') ?? '';
  return { title, command, ...(Array.isArray(given) && { arguments: given }) };
}

/** Servers answer with actions, and older ones with bare commands. */
export function normalizeCodeAction(value: unknown, serverName: string): LspCodeAction | null {
  const title = readText(value, 'title');
  if (!title) return null;
  // In a bare command `command` is text, so the value itself is read as one. In an action it is a
  // record, on which the first attempt fails and the second looks inside. Tried the other way
  // round, the result would be the same.
  const command = normalizeCommand(value) ?? normalizeCommand(readMember(value, 'command'));
  const edit = normalizeWorkspaceEdit(readMember(value, 'edit'));
  return {
    title,
    kind: readText(value, 'kind'),
    serverName,
    ...(readMember(value, 'isPreferred') === true && { isPreferred: true }),
    ...(edit && { edit }),
    ...(command && { command }),
  };
}

export function normalizeCallHierarchyItem(
  value: unknown,
  serverName: string | undefined,
): LspCallHierarchyItem | null {
  const uri = readText(value, 'uri');
  const range = normalizeRange(readMember(value, 'range'));
  // Either range can stand in for the other, here and in the record below. That is why the check
  // for null needs to look at this one only.
  const selectionRange = normalizeRange(readMember(value, 'selectionRange')) ?? range;
  if (!uri || !selectionRange) return null;
  const kind = readMember(value, 'kind');
  // An item that comes back from the model carries the number beside the label.
  const rawKind = typeof kind === 'number' ? kind : readMember(value, 'rawKind');
  const detail = readText(value, 'detail');
  // The server may need this to recognise its item in the next question, so it goes along
  // untouched.
  const data = readMember(value, 'data');
  return {
    name: readSymbolName(value),
    kind: normalizeSymbolKind(kind),
    ...(typeof rawKind === 'number' && { rawKind }),
    ...(detail && { detail }),
    uri,
    range: range ?? selectionRange,
    selectionRange,
    ...(data !== undefined && { data }),
    ...(serverName && { serverName }),
  };
}

export function normalizeIncomingCall(value: unknown, serverName: string): LspIncomingCall | null {
  const from = normalizeCallHierarchyItem(readMember(value, 'from'), serverName);
  // Without a usable item the call is dropped, but it may do without ranges: the list is then
  // empty.
  return from && { from, fromRanges: normalizeRanges(readMember(value, 'fromRanges')) };
}

export function normalizeOutgoingCall(value: unknown, serverName: string): LspOutgoingCall | null {
  const to = normalizeCallHierarchyItem(readMember(value, 'to'), serverName);
  return to && { to, fromRanges: normalizeRanges(readMember(value, 'fromRanges')) };
}

/** Back into the protocol's form. */
export function toCallHierarchyItemParams(item: LspCallHierarchyItem): object {
  const { name, detail, uri, range, selectionRange, data } = item;
  // The number kept from the server comes first. Without it the label is tried: `99`, made from a
  // number without a label, becomes 99 again, while `function` gives NaN and so no kind.
  const number = item.rawKind ?? (item.kind === undefined ? Number.NaN : Number(item.kind));
  const kind = Number.isFinite(number) ? number : undefined;
  return { name, kind, detail, uri, range, selectionRange, data };
}

function normalizePosition(value: unknown): LspPosition {
  return {
    line: toNumber(readMember(value, 'line')),
    character: toNumber(readMember(value, 'character')),
  };
}

function toNumber(value: unknown): number {
  // Missing and null give 0, and the text `5` gives 5. What is no finite number also becomes 0, so
  // a position can always be calculated with.
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? number : 0;
}

function readSymbolName(value: unknown): string {
  // The last resort is a fixed word, so a symbol with a place is not lost for want of a name.
  return String(readMember(value, 'name') ?? readMember(value, 'label') ?? 'symbol');
}

/** What a server calls a list may be anything. */
export function keepUsable<Item>(
  value: unknown,
  normalize: (item: unknown) => Item | null,
): Item[] {
  // Spares the callers the check: a missing list and one of the wrong type both count as empty.
  if (!Array.isArray(value)) return [];
  // Only null drops an item. Each usable one is wrapped in a list because flatMap takes one level
  // away.
  return value.flatMap(item => {
    const usable = normalize(item);
    return usable === null ? [] : [usable];
  });
}

/**
 * The order is the protocol's, counted from 1. Both directions of the diagnostics calculate with
 * the index, so a label that moves changes its meaning.
 */
const SEVERITIES: readonly LspSeverity[] = ['error', 'warning', 'information', 'hint'];

/** By the protocol's numbers. */
export const SYMBOL_KIND_LABELS: Readonly<Record<number, string>> = {
  1: 'file',
  2: 'module',
  3: 'namespace',
  4: 'package',
  5: 'class',
  6: 'method',
  7: 'property',
  8: 'field',
  9: 'constructor',
  10: 'enum',
  11: 'interface',
  12: 'function',
  13: 'variable',
  14: 'constant',
  15: 'string',
  16: 'number',
  17: 'boolean',
  18: 'array',
  19: 'object',
  20: 'key',
  21: 'null',
  22: 'enum member',
  23: 'struct',
  24: 'event',
  25: 'operator',
  26: 'type parameter',
};
