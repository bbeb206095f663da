/** Some models write tool calls as XML into their answer instead of making them. */
import type { Part } from '../content/contentTypes.ts';

export interface XmlToolCall {
  name: string;
  /** Texts, as they were written. Checking them against the tool's schema gives them their types. */
  args: Record<string, string>;
}

export interface XmlRecovery {
  recovered: boolean;
  functionCallParts: Part[];
  /** The answer without the calls that were recovered. */
  remainingText: string;
}

/** Turns calls in a model's text into real ones, unless the text only explains what calls look like. */
export function tryRecoverXmlToolCalls(text: string): XmlRecovery {
  const calls = extractXmlToolCalls(text);
  const prose = tidy(text.replace(INVOCATION, ''));
  if (calls.length === 0 || prose.length > text.length * MAX_PROSE_SHARE) {
    return { recovered: false, functionCallParts: [], remainingText: text };
  }
  const now = Date.now();
  return {
    recovered: true,
    functionCallParts: calls.map(({ name, args }, index) => ({
      functionCall: { id: `xml-recovered-${index}-${now}`, name, args },
    })),
    remainingText: removeRecoveredCalls(text),
  };
}

/** With more text around it, a call is an example in an explanation. */
export const MAX_PROSE_SHARE = 0.8;

export function extractXmlToolCalls(text: string): XmlToolCall[] {
  const invocations = findInvocations(text);
  return invocations
    .filter(({ start }) => !positionInsideFence(text, start, invocations))
    .flatMap(({ name, body }) => {
      const args = readParameters(body);
      return name && args ? { name, args } : [];
    });
}

export interface TextRange {
  start: number;
  end: number;
}

interface Invocation extends TextRange {
  name: string;
  body: string;
}

const INVOCATION = /<invoke\s+name\s*=\s*(["'])([^"'<>]*)\1\s*>(.*?)(<\/invoke\s*>|$)/gs;
const PARAMETER = /<parameter\s+name\s*=\s*(["'])([^"'<>]*)\1[^<>]*>(.*?)(<\/parameter\s*>|$)/gs;
const EMPTY_WRAPPER = /<function_calls>\s*<\/function_calls>/g;

function findInvocations(text: string): Invocation[] {
  const ended = [...text.matchAll(INVOCATION)].filter(([, , , , end]) => end);
  return ended.map(match => ({
    start: match.index,
    end: match.index + match[0].length,
    name: decodeEntities(match[2] ?? '').trim(),
    body: match[3] ?? '',
  }));
}

/** Nothing without parameters, and nothing when one of them has no end: half a value looks valid. */
function readParameters(body: string): Record<string, string> | undefined {
  const parameters = [...body.matchAll(PARAMETER)];
  const entries = parameters.map(([, , name = '', value = '']) => [
    decodeEntities(name),
    decodeEntities(value.replace(/^\r?\n|\r?\n$/g, '')),
  ]);
  const isWhole =
    parameters.every(([, , , , end]) => end) && !body.replace(PARAMETER, '').includes('<parameter');
  return entries.length > 0 && isWhole ? Object.fromEntries(entries) : undefined;
}

function removeRecoveredCalls(text: string): string {
  const invocations = findInvocations(text);
  let remaining = '';
  let position = 0;
  for (const { start, end, body } of invocations) {
    if (positionInsideFence(text, start, invocations) || !readParameters(body)) continue;
    remaining += text.slice(position, start);
    position = end;
  }
  return tidy((remaining + text.slice(position)).replace(EMPTY_WRAPPER, ''));
}

function tidy(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n').trim();
}

/** Whether a code block is open at a position. Fences in a call's own parameters open none. */
export function positionInsideFence(
  text: string,
  position: number,
  invocations: readonly TextRange[],
): boolean {
  let fence = '';
  let start = 0;
  for (const line of text.slice(0, position).split('\n')) {
    const end = start + line.length;
    const isInCall = invocations.some(range => range.start <= start && end <= range.end);
    const [, run = '', rest = ''] = (!isInCall && /^ {0,3}(`{3,}|~{3,})(.*)/.exec(line)) || [];
    if (!fence) fence = run;
    else if (run.startsWith(fence) && rest.trim() === '') fence = '';
    start = end + 1;
  }
  return fence !== '';
}

function decodeEntities(text: string): string {
  return text.replace(
    /&(?:(lt|gt|amp|quot|apos)|#(\d{1,7})|#x([\da-f]{1,6}));/gi,
    (entity, ...groups) => {
      const [name, decimal, hexadecimal]: Array<string | undefined> = groups;
      if (name) return ENTITIES.get(name.toLowerCase()) ?? entity;
      const code = decimal ? Number(decimal) : Number.parseInt(hexadecimal ?? '', 16);
      return code <= 0x10ffff ? String.fromCodePoint(code) : entity;
    },
  );
}

const ENTITIES = new Map([
  ['lt', '<'],
  ['gt', '>'],
  ['amp', '&'],
  ['quot', '"'],
  ['apos', "'"],
]);
