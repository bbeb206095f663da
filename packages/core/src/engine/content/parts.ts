/** Building and amending prompts. Nothing here changes its input: a changed part is a copy. */
import type { Content, Part, PartUnion } from './contentTypes.ts';

type Prompt = ReadonlyArray<string | Part>;

/** The `output` of a tool that succeeded without output of its own; readers take it as no output. */
export const TOOL_SUCCEEDED_OUTPUT = 'Done. The tool gave no text.';

/** How the result of a call begins that the user did not allow. */
export const REFUSED_CALL = 'The user refused this call. Nothing was run or changed.';
/** The same with what the user wants instead behind it. */
export const REFUSED_WITH_REASON = `${REFUSED_CALL} The user says: `;

export function toParts(prompt: PartUnion): Part[] {
  if (typeof prompt === 'string') return [{ text: prompt }];
  if (isPart(prompt)) return [prompt];
  if (!Array.isArray(prompt)) {
    throw new Error('partOrString must be a Part object, string, or array');
  }
  if (prompt.length === 0) throw new Error('partOrString cannot be an empty array');
  return prompt.map(element => {
    if (typeof element === 'string') return { text: element };
    if (isPart(element)) return element;
    throw new Error('element in PartUnion must be a Part object or string');
  });
}

/** The nested media or text that a tool returned beside its response. Every reader comes through here. */
export function getFunctionResponseParts(part: Part): Part[] | undefined {
  return part.functionResponse?.parts;
}

/** The calls and answers of a conversation. There may be 100,000 entries, most of them without any. */
export function listToolParts(history: readonly Content[]): Part[] {
  const found: Part[] = [];
  for (const { parts = [] } of history) {
    for (const part of parts) if (part.functionCall || part.functionResponse) found.push(part);
  }
  return found;
}

export function isMediaPart(part: Part): boolean {
  return part.inlineData !== undefined || part.fileData !== undefined;
}

export function partToString(
  value: PartUnion | undefined,
  options: { verbose?: boolean } = {},
): string {
  if (!value) return '';
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map(element => partToString(element, options)).join('');
  return (options.verbose ? markerOf(value) : undefined) ?? value.text ?? '';
}

export function appendToLastTextPart(
  prompt: Prompt,
  text: string,
  separator = '\n\n',
): Array<string | Part> {
  if (text === '') return [...prompt];
  const last = prompt.at(-1);
  if (last === undefined) return [{ text }];
  if (typeof last === 'string') return [...prompt.slice(0, -1), last + separator + text];
  if (last.text !== undefined) {
    return [...prompt.slice(0, -1), { ...last, text: last.text + separator + text }];
  }
  return [...prompt, { text: separator + text }];
}

const PAYLOAD_KEYS = [
  'text',
  'thought',
  'thoughtSignature',
  'hiddenThought',
  'functionCall',
  'functionResponse',
  'inlineData',
  'fileData',
  'videoMetadata',
  'executableCode',
  'codeExecutionResult',
] as const satisfies ReadonlyArray<keyof Part>;

function isPart(value: unknown): value is Part {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false;
  return PAYLOAD_KEYS.some(key => key in value);
}

/** The first that applies names the part. */
function markerOf(part: Part): string | undefined {
  if (part.videoMetadata) return '[Video Metadata]';
  if (part.thought) return part.text ? `[Thought: ${part.text}]` : '[Thought]';
  if (part.codeExecutionResult) return '[Code Execution Result]';
  if (part.executableCode) return '[Executable Code]';
  if (part.fileData) return '[File Data]';
  if (part.functionCall) return `[Function Call: ${part.functionCall.name ?? ''}]`;
  if (part.functionResponse) return `[Function Response: ${part.functionResponse.name}]`;
  if (part.inlineData) return `<${part.inlineData.mimeType}>`;
  return undefined;
}
