import { isRecord } from '../../utils/json/isRecord.ts';

/** Reads the one JSON object of a reply that may wrap it in a code fence or in prose. */
export function parseLooseJsonObject(reply: string): Record<string, unknown> | undefined {
  const text = stripFence(reply.trim());
  const opening = /[[{]/.exec(text);
  const start = text.indexOf('{');
  const end = text.lastIndexOf('}');
  if (opening?.[0] !== '{' || end <= start) return undefined;
  try {
    const value: unknown = JSON.parse(text.slice(start, end + 1));
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

function stripFence(text: string): string {
  if (!text.startsWith('```')) return text;
  const inner = text.replace(/^```(?:json)?\s*/i, '').trimEnd();
  return inner.endsWith('```') ? inner.slice(0, -3) : inner;
}
