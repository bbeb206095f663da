import { isRecord } from '../../utils/json/isRecord.ts';
import { isNestedTooDeeply } from '../../utils/json/nesting.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { FunctionCall } from '../content/contentTypes.ts';

export type ParsedToolCallArguments =
  | { success: true; args: Record<string, unknown> }
  | { success: false; reason: 'MALFORMED_JSON' | 'NON_OBJECT' | 'NESTED_TOO_DEEPLY' };

export function parseToolCallArguments(text: string): ParsedToolCallArguments {
  try {
    return checkArguments(JSON.parse(text));
  } catch {
    return { success: false, reason: 'MALFORMED_JSON' };
  }
}

function checkArguments(value: unknown): ParsedToolCallArguments {
  if (!isRecord(value)) return { success: false, reason: 'NON_OBJECT' };
  if (isNestedTooDeeply(value)) return { success: false, reason: 'NESTED_TOO_DEEPLY' };
  return { success: true, args: value };
}

/** The same for arguments that came as a value and not as a text. */
export function takeCallArguments(value: unknown): Pick<FunctionCall, 'args' | 'argsError'> {
  const checked = checkArguments(value ?? {});
  return checked.success ? { args: checked.args } : refuseCallArguments(checked.reason, '');
}

/**
 * The arguments of a call as it goes on to the scheduler. Nothing is added to a text that doesn't parse:
 * half a path or half a file would look valid. Only what can have a single meaning is mended.
 */
export function readCallArguments(text: string): Pick<FunctionCall, 'args' | 'argsError'> {
  if (text.trim() === '') return { args: {} };
  const parsed = parseToolCallArguments(text);
  if (parsed.success) return { args: parsed.args };
  const mended = parseToolCallArguments(text.replace(TEXT_OR_NEEDLESS_COMMA, mendToken));
  return mended.success ? { args: mended.args } : refuseCallArguments(parsed.reason, text);
}

const TEXT_OR_NEEDLESS_COMMA = /"[^"\\]*(?:\\[\s\S][^"\\]*)*"|,(?=\s*[}\]])/g;

/** Line breaks as they are, and the backslashes of a regular expression: `{"pattern": "main\("}`. */
function mendToken(token: string): string {
  if (token === ',') return '';
  return token.replace(/\\([\s\S])|[\0-\x1f]/g, (found, escaped?: string) => {
    if (escaped === undefined) return JSON.stringify(found).slice(1, -1);
    return IN_PATTERNS.test(escaped) ? `\\${found}` : found;
  });
}

/** Not those that mean something in JSON, nor what is escaped in shells and templates, such as `$`. */
const IN_PATTERNS = /[acdeghijklmopqsvwxyzA-Z0-9.()[\]{}*+?|^-]/;

/** A few endpoints send the arguments themselves in place of their JSON. */
export function toArgumentText(value: unknown): string {
  if (typeof value === 'string') return value;
  return value === undefined || value === null ? '' : JSON.stringify(value);
}

export function refuseCallArguments(
  reason: string,
  text: string,
): Pick<FunctionCall, 'args' | 'argsError'> {
  return { args: {}, argsError: { reason, text: cutText(text, MAX_QUOTED_LENGTH) } };
}

const MAX_QUOTED_LENGTH = 200;
