/*
 * Moves drawing commands out of the text of a tool call update and into its metadata. The end of
 * the leading JSON list is found by scanning, since `JSON.parse` refuses text that follows a
 * value. Updates without commands come back as the same object, and changed ones are copies.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { a2uiMeta, canonicalTextBlocks, isA2uiToolMeta } from '../replay/toolResultProjection.ts';

/** Commands that draw a page stand at the beginning of a text, as a list in JSON. */
export function splitA2uiText(text: string): [commands: unknown[], rest: string] | undefined {
  const source = text.trimStart();
  const end = findEndOfList(source);
  if (end === undefined) return undefined;
  try {
    const commands: unknown = JSON.parse(source.slice(0, end));
    return Array.isArray(commands) && commands.length > 0
      ? [commands, source.slice(end).trim()]
      : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Counts square brackets outside quoted text. In `[{"a":"]"}] Hi` the inner bracket is passed
 * over, and 11 is returned, just past the last one.
 */
function findEndOfList(source: string): number | undefined {
  if (!source.startsWith('[')) return undefined;
  let depth = 0;
  let isInText = false;
  for (let index = 0; index < source.length; index++) {
    const letter = source[index];
    // Skips the escaped letter, so `\"` does not end the text.
    if (isInText && letter === '\\') index++;
    else if (letter === '"') isInText = !isInText;
    else if (isInText) continue;
    else if (letter === '[') depth++;
    else if (letter === ']' && --depth === 0) return index + 1;
  }
  return undefined;
}

/** Clients find the commands in `_meta`, and in the text only what is meant to be read. */
export function separateA2uiCommands<Update>(update: Update): Update {
  if (!isRecord(update) || update['sessionUpdate'] !== 'tool_call_update') return update;
  const { _meta: meta, content } = update;
  if (!isA2uiToolMeta(a2uiMeta(meta))) return update;
  const blocks = canonicalTextBlocks(content) ?? [];
  const parts = blocks.map(block => splitA2uiText(block.content.text));
  const commands = parts.flatMap(part => part?.[0] ?? []);
  if (commands.length === 0) return update;
  const rest = blocks.map((block, index) => {
    // Undefined means that this block held no commands, so it stays as it is.
    const text = parts[index]?.[1];
    return text === undefined ? block : { ...block, content: { type: 'text' as const, text } };
  });
  return {
    ...update,
    content: rest.filter(block => block.content.text !== ''),
    _meta: { ...(isRecord(meta) && meta), a2uiCommands: commands },
  };
}
