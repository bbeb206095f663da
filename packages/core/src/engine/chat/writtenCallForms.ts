/**
 * Models on one's own machine often write their calls into the answer, in the form that they were trained
 * with, when the server doesn't take it out. Such a text would stand there as the result of the work.
 */
import { findCalledTool } from '../../tools/base/meantTools.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import type { FunctionCall } from '../content/contentTypes.ts';
import {
  MAX_PROSE_SHARE,
  positionInsideFence,
  type TextRange,
  type XmlRecovery,
} from './xmlToolCalls.ts';

interface WrittenCalls extends TextRange {
  calls: FunctionCall[];
}

/** Only calls of tools that are offered count, and none that is an example within an explanation. */
export function recoverWrittenCalls(text: string, offered: ReadonlySet<string>): XmlRecovery {
  const nothing = { recovered: false, functionCallParts: [], remainingText: text };
  if (offered.size === 0 || !MAY_HOLD_CALLS.test(text)) return nothing;
  const ranges = [...findMarkedCalls(text), ...findClosingJson(text)]
    .map(found => ({ ...found, calls: found.calls.flatMap(call => callOffered(call, offered)) }))
    .filter(({ calls }) => calls.length > 0);
  const remainingText = removeRanges(text, ranges).trim();
  if (ranges.length === 0 || remainingText.length > text.length * MAX_PROSE_SHARE) return nothing;
  const now = Date.now();
  const functionCallParts = ranges
    .flatMap(({ calls }) => calls)
    .map((call, index) => ({ functionCall: { id: `written-${index}-${now}`, ...call } }));
  return { recovered: true, functionCallParts, remainingText };
}

function callOffered(call: FunctionCall, offered: ReadonlySet<string>): FunctionCall[] {
  const name = findCalledTool(call.name ?? '', offered);
  return name ? [{ ...call, name }] : [];
}

const MAY_HOLD_CALLS = /<tool_call>|<function=|\[TOOL_CALLS\]|[}\]]\s*(?:`{3}\s*)?$/;

/**
 * `<tool_call>{"name": …}</tool_call>`, `<function=name><parameter=key>…</parameter></function>` and
 * `<function=name>{"key": …}</function>` with or without the first pair of tags, and
 * `[TOOL_CALLS] [{"name": …}]`. The last end mark may be missing: servers take it for the end of the
 * answer.
 */
function findMarkedCalls(text: string): WrittenCalls[] {
  const found = Array.from(text.matchAll(MARKED_CALLS), match => ({
    start: match.index,
    end: match.index + match[0].length,
    calls: readMarkedCall(match[0]),
  }));
  return found.filter(
    ({ start }) => text[start - 1] !== '`' && !positionInsideFence(text, start, found),
  );
}

const MARKED_CALLS =
  /<tool_call>.*?(?:<\/tool_call>|$)|<function=[^<>]+>.*?(?:<\/function>|$)|\[TOOL_CALLS\].*$/gs;

function readMarkedCall(text: string): FunctionCall[] {
  const [, , name, body = ''] = CALLED_FUNCTION.exec(text) ?? [];
  if (!name) return readJsonCalls(text.replace(/^<tool_call>|^\[TOOL_CALLS\]|<\/tool_call>$/g, ''));
  if (/^\s*\{/.test(body)) {
    const args = parseJson(body);
    return isRecord(args) ? [{ name, args }] : [];
  }
  // Half a value looks valid.
  const parameters = [...body.matchAll(PARAMETER)];
  const isWhole = parameters.every(([, , , end]) => end);
  if (!isWhole || body.replace(PARAMETER, '').includes('<parameter')) return [];
  const values = parameters.map(([, key = '', value = '']) => [key, value]);
  return [{ name, args: Object.fromEntries(values) }];
}

/** From the first tag to the last end. */
const CALLED_FUNCTION = /^(?=(.*?<function=([^<>\s]+)>))\1(.*)<\/function>/s;
const PARAMETER = /<parameter=([^<>\s]+)>\n?(.*?)(\n?<\/parameter>|$)/gs;

/** JSON alone, or in a code block at the very end. Everywhere else it is an example. */
function findClosingJson(text: string): WrittenCalls[] {
  const [block, json = ''] = CLOSING_BLOCK.exec(text) ?? [];
  const start = block === undefined ? 0 : text.length - block.length;
  const calls = readJsonCalls(block === undefined ? text : json);
  return calls.length > 0 ? [{ start, end: text.length, calls }] : [];
}

/** The same for any value. */
export function readClosingJson(text: string): unknown {
  return parseJson(CLOSING_BLOCK.exec(text)?.[1] ?? text);
}

const CLOSING_BLOCK = /(?:^|\n)`{3}(?:json)?[ \t]*\n((?:(?!`{3}).)*)\n[ \t]*`{3}\s*$/s;

/** One call, or a list of them. `name{"key": …}` is a form, too. */
function readJsonCalls(text: string): FunctionCall[] {
  const [, name, named = ''] = /^([\w.-]+)\s*(?:\[ARGS\]\s*)?(\{.*\})$/s.exec(text.trim()) ?? [];
  if (name) {
    const args = parseJson(named);
    return isRecord(args) ? [{ name, args }] : [];
  }
  if (!/^\s*[[{]/.test(text)) return [];
  const value = parseJson(text);
  const calls = (Array.isArray(value) ? value : [value]).map(readJsonCall);
  return calls.every(call => call !== undefined) ? calls : [];
}

function readJsonCall(value: unknown): FunctionCall | undefined {
  if (!isRecord(value)) return undefined;
  if (isRecord(value['function'])) return readJsonCall(value['function']);
  const name = NAME_KEYS.map(key => value[key]).find(it => it !== undefined);
  const given = ARGUMENT_KEYS.map(key => value[key]).find(it => it !== undefined);
  const args = typeof given === 'string' ? parseJson(given) : given;
  return typeof name === 'string' && isRecord(args) ? { name, args } : undefined;
}

const NAME_KEYS = ['name', 'tool', 'tool_name'];
const ARGUMENT_KEYS = ['arguments', 'parameters', 'args', 'input'];

function removeRanges(text: string, ranges: readonly TextRange[]): string {
  let rest = '';
  let position = 0;
  for (const { start, end } of ranges) {
    if (start < position) continue;
    rest += text.slice(position, start);
    position = end;
  }
  return rest + text.slice(position);
}
