/*
 * Turns the loose shapes in which tools answer into plain text. One function descends through
 * lists and `content` until it meets a string or a known text member, with JSON as its fallback.
 * The other joins the text parts of a display list and gives nothing once they grow too long.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { stringifyJson } from '../events/accessors.ts';

/** What a tool has given back, as a text. */
export function getOutputText(value: unknown, depth = 0): string {
  if (depth > MAX_OUTPUT_TEXT_DEPTH) return '[output truncated]';
  if (typeof value === 'string') return value;
  if (value === undefined) return '';
  if (Array.isArray(value)) {
    return value
      .map(each => getOutputText(each, depth + 1))
      .filter(Boolean)
      .join('\n');
  }
  if (!isRecord(value)) return stringifyJson(value);
  // The first member that holds a string wins, even an empty one: `{ stdout: '', stderr: 'x' }`
  // gives ''.
  for (const name of ['text', 'output', 'stdout', 'stderr', 'rawOutput']) {
    const text = readText(value, name);
    if (text !== undefined) return text;
  }
  return getOutputText(value['content'], depth + 1) || stringifyJson(value);
}

/** The texts that a tool shows, if they are short enough to be shown whole. */
export function extractDisplayContentText(content: unknown): string | undefined {
  if (!Array.isArray(content)) return undefined;
  let result = '';
  for (const part of content) {
    const text =
      readText(part, 'type') === 'content' && readText(readMember(part, 'content'), 'text');
    if (!text) continue;
    result = result ? `${result}\n${text}` : text;
    // The line breaks count, too: 1 + 1 + 4,000 characters are over the limit.
    if (result.length > MAX_TOOL_RESULT_PREVIEW_LENGTH) return undefined;
  }
  return result || undefined;
}

const MAX_OUTPUT_TEXT_DEPTH = 6;
const MAX_TOOL_RESULT_PREVIEW_LENGTH = 4_000;
