/** How a client sees the result of a tool, live and when the session is shown again. */
import { isRecord } from '../../utils/json/isRecord.ts';
import { readText } from '../../utils/json/members.ts';
import { cutMiddle } from '../../utils/text/formatters.ts';
import type { ToolCallContent } from './sessionUpdate.ts';

export interface ToolResultContentOptions {
  /** Stands before whatever else is shown. */
  contentPrefix?: readonly ToolCallContent[] | undefined;
  resultDisplay?: unknown;
  errorMessage?: string | undefined;
  /** What the model got. */
  message?: readonly unknown[] | undefined;
}

export function buildToolResultContent({
  contentPrefix = [],
  resultDisplay,
  errorMessage,
  message = [],
}: ToolResultContentOptions): ToolCallContent[] {
  const diff = extractDiffContent(resultDisplay);
  if (diff) return [...contentPrefix, diff];
  if (errorMessage) return [...contentPrefix, toTextEntry(errorMessage)];
  return [...contentPrefix, ...message.flatMap(readPart)];
}

function readPart(part: unknown): ToolCallContent[] {
  if (!isRecord(part)) return [];
  const { text, functionResponse } = part;
  const response = isRecord(functionResponse) ? functionResponse['response'] : undefined;
  const result = isRecord(response) ? describeResponse(response) : undefined;
  return [
    ...(typeof text === 'string' && text !== '' ? [toTextEntry(text)] : []),
    ...(result === undefined ? [] : [toTextEntry(result)]),
  ];
}

function describeResponse(response: Record<string, unknown>): string | undefined {
  const text = readText(response, 'output') ?? readText(response, 'error');
  if (text !== undefined) return text;
  try {
    return JSON.stringify(response);
  } catch {
    return undefined;
  }
}

export function toTextEntry(text: string): ToolCallContent {
  return { type: 'content', content: { type: 'text', text } };
}

export function extractDiffContent(display: unknown): ToolCallContent | undefined {
  if (!isRecord(display) || !('fileName' in display) || !('newContent' in display))
    return undefined;
  if (isTruncatedSessionDiffDisplay(display)) {
    return toTextEntry(buildTruncatedDiffPreviewText(display));
  }
  return toDiffEntry({
    path: readText(display, 'filePath') ?? readText(display, 'fileName') ?? '',
    oldText: readText(display, 'originalContent') ?? '',
    newText: readText(display, 'newContent') ?? '',
    fileDiff: readText(display, 'fileDiff') ?? '',
  });
}

interface ShownDiff {
  path: string;
  oldText: string;
  newText: string;
  /** Only the lines that change, with some around them. */
  fileDiff: string;
}

/**
 * The text before and after. Of a very long one only what changes: a message that is longer than a
 * client takes ends the connection, and with it all sessions.
 */
export function toDiffEntry({ path, oldText, newText, fileDiff }: ShownDiff): ToolCallContent {
  if (!isTooLongToShow(oldText, newText)) return { type: 'diff', path, oldText, newText };
  const shown = cutMiddle(fileDiff, MAX_SHOWN_TEXT_LENGTH);
  return toTextEntry(`${path} is too long to be shown. This changes in it:\n${shown}`);
}

export function isTooLongToShow(...texts: readonly string[]): boolean {
  return texts.reduce((sum, text) => sum + text.length, 0) > MAX_SHOWN_TEXT_LENGTH;
}

/** The texts stand in a message twice, and a character may take several bytes. */
export const MAX_SHOWN_TEXT_LENGTH = 2 * 1024 * 1024;

/** A diff of which the saved session has only a preview. */
export function isTruncatedSessionDiffDisplay(
  display: unknown,
): display is Record<string, unknown> {
  return (
    isRecord(display) &&
    'fileName' in display &&
    'newContent' in display &&
    display['truncatedForSession'] === true
  );
}

export function buildTruncatedDiffPreviewText(display: Record<string, unknown>): string {
  const name = readText(display, 'fileName') ?? 'the edited file';
  if (display['fileDiffTruncated'] !== true) {
    return `Saved session preview only for ${name}; full original and new file contents are unavailable.`;
  }
  const { fileDiffLength } = display;
  const length =
    typeof fileDiffLength === 'number' ? ` Original fileDiff length: ${fileDiffLength} chars.` : '';
  return `Full diff omitted from saved session history for ${name}.${length}`;
}

export function defaultToolResultContentPrefix(display: unknown): ToolCallContent[] {
  if (!isRecord(display) || display['type'] !== 'vision_bridge_notice') return [];
  const { summary, notice } = display;
  if (typeof summary !== 'string' || typeof notice !== 'string') return [];
  return [toTextEntry(`${summary}\n${notice}`)];
}

/** The measurements of a subagent's results are for the log, and for no client. */
export function stripBoundaryArtifactsFromRawOutput(display: unknown): unknown {
  if (!isRecord(display) || display['type'] !== 'task_execution') return display;
  const { toolCalls } = display;
  const isMarked = (call: unknown) => isRecord(call) && 'boundaryArtifact' in call;
  if (!Array.isArray(toolCalls) || !toolCalls.some(isMarked)) return display;
  return {
    ...display,
    toolCalls: toolCalls.map(call => {
      if (!isMarked(call)) return call;
      const { boundaryArtifact: _measured, ...rest } = call;
      return rest;
    }),
  };
}
