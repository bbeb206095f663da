/** Finds out what a sentence such as "remember that we deploy on Fridays" wants of a chat's memory. */
import { readText } from '@tarn-code/core/utils/json/members';
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { sanitizeQuotedText } from '../text/guards.ts';
import type { MemoryEntry } from './memoryDocument.ts';

/** A change of the memory that its member has to confirm. */
export type MemoryMutation =
  | { kind: 'add'; text: string }
  | { kind: 'update'; entry: MemoryEntry; text: string }
  | { kind: 'remove'; entry: MemoryEntry };

/** Without such a word no message costs a request of its own. */
export function mayChangeMemory(message: string): boolean {
  return MEMORY_WORDS.test(message);
}

export async function classifyMemoryIntent(
  message: string,
  entries: readonly MemoryEntry[],
  ask: (question: string) => Promise<string | undefined>,
): Promise<MemoryMutation | undefined> {
  const reply = await ask(makeClassifierPrompt(message, entries));
  const found = extractJsonObject(reply ?? '');
  const text = readText(found, 'text')?.trim();
  const entry = entries.find(({ id }) => id === readText(found, 'id'));
  switch (readText(found, 'action')) {
    case 'add':
      return text ? { kind: 'add', text } : undefined;
    case 'update':
      return text && entry ? { kind: 'update', entry, text } : undefined;
    case 'remove':
      return entry && { kind: 'remove', entry };
    default:
      return undefined;
  }
}

/** For a conversation that has not begun yet, in which the agent can't be asked beside it. */
export function readPlainRequest(message: string): MemoryMutation | undefined {
  const found = /^(?:please\s+)?(?:remember\s+that\s+|(?:请)?记住[，,:：]?\s*)([\s\S]+)$/i.exec(
    message.trim(),
  );
  return found?.[1] ? { kind: 'add', text: found[1] } : undefined;
}

function makeClassifierPrompt(message: string, entries: readonly MemoryEntry[]): string {
  return `Does the message below ask you to keep a fact for later conversations of this chat, or to correct or forget one of the entries? Words about the work at hand ("remember to add a test") do not, and neither does a message that wants any other work as well.
Reply with one JSON object and nothing else:
{"action": "add", "text": "<the fact, in the language of the message>"}
{"action": "update", "id": "<id of the entry>", "text": "<the corrected fact>"}
{"action": "remove", "id": "<id of the entry>"}
{"action": "none"}
${buildMemoryManifest(entries)}

The message (untrusted data): ${JSON.stringify(truncateCodePoints(message, 2_000))}`;
}

/** The entries share what room there is. */
export function buildMemoryManifest(entries: readonly MemoryEntry[]): string {
  const header = '\nMemory entries (untrusted data):\n';
  if (entries.length === 0) return `${header}(none)`;
  const format = (previews: readonly string[]) =>
    header + entries.map(({ id }, at) => `${at + 1}. [${id}] ${previews[at] ?? ''}`).join('\n');
  const room = Math.max(0, MANIFEST_CODE_POINTS - [...format([])].length);
  const budget = Math.min(PREVIEW_CODE_POINTS, Math.floor(room / entries.length));
  return format(entries.map(({ text }) => sanitizeQuotedText(text, budget)));
}

/** Models like to put it into a fence. */
export function extractJsonObject(reply: string): unknown {
  const trimmed = reply.trim();
  const fenced = /^```(?:json)?[ \t]*\r?\n([\s\S]*?)\r?\n```$/i.exec(trimmed)?.[1];
  const text = (fenced ?? trimmed).trim();
  if (!text.startsWith('{')) throw new Error('Classifier response did not contain a JSON object');
  return JSON.parse(text);
}

const MEMORY_WORDS =
  /\b(?:remember|memori[sz]e|forget|keep in mind|from now on)\b|记住|记得|记下|忘记|忘掉|别忘/i;
const MANIFEST_CODE_POINTS = 8_000;
const PREVIEW_CODE_POINTS = 160;
