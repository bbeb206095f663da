import type { Content, Part } from '../../engine/content/contentTypes.ts';
import { stripSystemReminderBlocks } from '../../engine/content/systemReminderTags.ts';
import { cutTextStart } from '../../utils/text/formatters.ts';
import { isUserPromptSubmitContextPart } from '../replay/userDisplay.ts';

export interface DialogOptions {
  /** Entries at the beginning that are the engine's own. */
  startupContextLength?: number;
}

/** What people and the model have said to each other, without tools, thoughts and reminders. */
export function filterToDialog(
  history: readonly Content[],
  { startupContextLength = 0 }: DialogOptions = {},
): Array<Required<Content>> {
  return history.slice(startupContextLength).flatMap(({ role, parts = [] }) => {
    const last = parts.at(-1);
    const hasHookPart = last && isUserPromptSubmitContextPart(last);
    const said = (hasHookPart ? parts.slice(0, -1) : parts).flatMap(cleanPart);
    return said.length > 0 ? { role, parts: said } : [];
  });
}

function cleanPart(part: Part): Part | [] {
  if (!part.text || part.thought || part.thoughtSignature) return [];
  const text = stripSystemReminderBlocks(part.text);
  return text.trim() ? { ...part, text } : [];
}

/** One line for each turn; the newest ones, as far as they fit. */
export function flattenToTail(dialog: readonly Content[], maxChars: number): string {
  const lines = dialog.flatMap(({ role, parts = [] }) => {
    const text = parts
      .map(part => part.text ?? '')
      .join('')
      .trim();
    return text ? `${role === 'user' ? 'User' : 'Assistant'}: ${text}` : [];
  });
  return cutTextStart(lines.join('\n'), maxChars);
}
