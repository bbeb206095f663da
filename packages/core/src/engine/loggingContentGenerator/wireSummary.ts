/** Counts and sizes of a request, for the debug log. Texts stay out of it. */
import { isRecord } from '../../utils/json/isRecord.ts';

/**
 * Sizes are UTF-8 bytes, not characters.
 */
export interface OpenAIWireSummary {
  model: string;
  stream: boolean;
  bodyBytes: number;
  messageCount: number;
  messageBytesByRole: Record<string, number>;
  toolsCount: number;
  /**
   * Size of the whole list as JSON, so a request without tools still shows 2, the bytes of [].
   */
  toolSchemaBytes: number;
  /**
   * Names only, sorted so that the summaries of two requests can be compared whatever order their
   * keys were set in.
   */
  topLevelKeys: string[];
}

export interface AnthropicWireSummary extends OpenAIWireSummary {
  systemBytes: number;
}

export interface ContentsSummary {
  count: number;
  roleCounts: Record<string, number>;
  partCount: number;
  textBytes: number;
  functionCallCount: number;
  functionCallArgBytes: number;
  functionResponseCount: number;
  functionResponseBytes: number;
  inlineDataCount: number;
  /**
   * Length of the data as given: encoded text is measured as it stands, not decoded.
   */
  inlineDataBytes: number;
  fileDataCount: number;
}

export interface ToolSchemasSummary {
  count: number;
  functionDeclarationCount: number;
  schemaBytes: number;
}

/**
 * Takes an unknown value because it must not fail on a malformed body: missing or mistyped fields
 * become empty lists, 'unknown' or false.
 */
export function summarizeOpenAIWireRequest(request: unknown): OpenAIWireSummary {
  const record = toRecord(request);
  const messages = toList(record['messages']).map(toRecord);
  const tools = toList(record['tools']);
  const messageBytesByRole: Record<string, number> = {};
  for (const { role, content } of messages) add(messageBytesByRole, role, utf8Bytes(content));
  return {
    model: typeof record['model'] === 'string' ? record['model'] : 'unknown',
    stream: record['stream'] === true,
    bodyBytes: utf8Bytes(request),
    messageCount: messages.length,
    messageBytesByRole,
    toolsCount: tools.length,
    toolSchemaBytes: utf8Bytes(tools),
    topLevelKeys: Object.keys(record).sort(),
  };
}

export function summarizeAnthropicWireRequest(request: unknown): AnthropicWireSummary {
  const { system } = toRecord(request);
  // The system prompt gets its own figure and is also contained in bodyBytes, so the two must not
  // be added up.
  return { ...summarizeOpenAIWireRequest(request), systemBytes: utf8Bytes(system) };
}

export function summarizeContents(contents: unknown): ContentsSummary {
  // A single content counts as a list of one. Only undefined means no contents; null is still one
  // entry, without a role or parts.
  const entries = Array.isArray(contents) ? contents : contents === undefined ? [] : [contents];
  const summary: ContentsSummary = {
    count: entries.length,
    roleCounts: {},
    partCount: 0,
    textBytes: 0,
    functionCallCount: 0,
    functionCallArgBytes: 0,
    functionResponseCount: 0,
    functionResponseBytes: 0,
    inlineDataCount: 0,
    inlineDataBytes: 0,
    fileDataCount: 0,
  };
  for (const entry of entries) {
    const isText = typeof entry === 'string';
    const { role, parts } = toRecord(entry);
    add(summary.roleCounts, isText ? 'user' : role, 1);
    // A bare string is treated as a user message with itself as the only part.
    summarizeParts(isText ? [entry] : toList(parts), summary);
  }
  return summary;
}

/**
 * Tools without function declarations raise count but add 0 to functionDeclarationCount, so the
 * two can differ either way.
 */
export function summarizeToolSchemas(tools: unknown): ToolSchemasSummary {
  const list = toList(tools);
  return {
    count: list.length,
    functionDeclarationCount: list
      .map(tool => toList(toRecord(tool)['functionDeclarations']).length)
      .reduce((sum, count) => sum + count, 0),
    schemaBytes: utf8Bytes(list),
  };
}

/**
 * Adds to the summary it is given, so one object gathers the totals of all entries. The checks are
 * independent: a part with both text and a function call counts under both, but only once in
 * partCount.
 */
function summarizeParts(parts: unknown[], summary: ContentsSummary): void {
  for (const part of parts) {
    summary.partCount++;
    const { text, functionCall, functionResponse, inlineData, fileData } = toRecord(part);
    if (typeof part === 'string') summary.textBytes += utf8Bytes(part);
    if (typeof text === 'string') summary.textBytes += utf8Bytes(text);
    if (isRecord(functionCall)) {
      summary.functionCallCount++;
      summary.functionCallArgBytes += utf8Bytes(functionCall['args']);
    }
    if (isRecord(functionResponse)) {
      const { response, parts: nested } = functionResponse;
      summary.functionResponseCount++;
      summary.functionResponseBytes += utf8Bytes(response) + utf8Bytes(nested);
    }
    if (isRecord(inlineData)) {
      summary.inlineDataCount++;
      summary.inlineDataBytes += utf8Bytes(inlineData['data']);
    }
    // Presence is enough here, as nothing inside the value is measured.
    if (fileData !== undefined && fileData !== null) summary.fileDataCount++;
  }
}

/** Values that are no text count as their JSON, absent ones nothing. */
function utf8Bytes(value: unknown): number {
  if (value === undefined || value === null) return 0;
  try {
    // Strings are measured without the quotes JSON would add. JSON.stringify gives undefined for a
    // function or symbol, which then counts as 0.
    return Buffer.byteLength(typeof value === 'string' ? value : (JSON.stringify(value) ?? ''));
  } catch {
    // Cycles and BigInt values cannot be serialized; their size is given as 0 so that the summary
    // still comes about.
    return 0;
  }
}

/**
 * Entries without a text as role are gathered under 'unknown', so the totals still cover every
 * entry.
 */
function add(counts: Record<string, number>, name: unknown, amount: number): void {
  const key = typeof name === 'string' ? name : 'unknown';
  counts[key] = (counts[key] ?? 0) + amount;
}

function toList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function toRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}
