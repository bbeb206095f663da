import type { WireMessage } from './scriptTypes.ts';

/** The readable text of a content, which may be a text, a list of parts, or parts within parts. */
export function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  if (Array.isArray(content)) return content.map(textOf).filter(Boolean).join('\n');
  if (typeof content !== 'object' || content === null) return '';
  if ('text' in content && typeof content.text === 'string') return content.text;
  return 'content' in content ? textOf(content.content) : '';
}

export function isEmpty(content: unknown): boolean {
  return (
    content === undefined ||
    content === null ||
    content === '' ||
    (Array.isArray(content) && content.length === 0)
  );
}

export function partsOf(message: WireMessage) {
  if (typeof message.content === 'string') return [{ type: 'text', text: message.content }];
  return message.content ?? [];
}

/** Half of a character, as a text has it that was cut at a wrong place. No provider reads it. */
export function hasBrokenCharacter(body: object): boolean {
  // The halves are all that is written as escapes of this form.
  return /(?<!\\)(?:\\\\)*\\ud[89a-f]/.test(JSON.stringify(body));
}

export function readMember(value: unknown, name: string): unknown {
  if (typeof value !== 'object' || value === null) return undefined;
  return Object.entries(value).find(([key]) => key === name)?.[1];
}

export function isJson(text: unknown): boolean {
  try {
    JSON.parse(String(text));
    return typeof text === 'string';
  } catch {
    return false;
  }
}
