/**
 * Reminders are texts of the engine inside the user's turns. Views hide them, and nothing that comes
 * from outside may open or close one.
 */
import type { Content, Part } from './contentTypes.ts';

export const SYSTEM_REMINDER_OPEN = '<system-reminder>';
export const SYSTEM_REMINDER_CLOSE = '</system-reminder>';

export function wrapSystemReminder(body: string): string {
  return `${SYSTEM_REMINDER_OPEN}\n${escapeSystemReminderTags(body)}\n${SYSTEM_REMINDER_CLOSE}`;
}

/** Bodies carry texts of tool servers, memories and tools; a tag in them would end the block. */
export function escapeSystemReminderTags(text: string): string {
  return text.replace(TAG_BEGINNING, '&lt;');
}

/** Removes the blocks; one that is never closed takes the rest of the text with it. */
export function stripSystemReminderBlocks(text: string): string {
  return removeBlocks(text, '');
}

/** An entry that holds nothing but complete reminder blocks. */
export function isSystemReminderContent(content: Content): boolean {
  const parts = content.parts ?? [];
  return content.role === 'user' && parts.length > 0 && parts.every(isReminderPart);
}

export function isSystemReminderPart(content: Content, index: number): boolean {
  const part = content.parts?.[index];
  return content.role === 'user' && part !== undefined && isReminderPart(part);
}

/** Controls, soft hyphen, fillers, joiners, direction marks, variation selectors and tags. */
const IGNORABLE: ReadonlyArray<readonly [number, number]> = [
  [0x0000, 0x001f],
  [0x007f, 0x009f],
  [0x00ad, 0x00ad],
  [0x061c, 0x061c],
  [0x115f, 0x1160],
  [0x17b4, 0x17b5],
  [0x180b, 0x180f],
  [0x200b, 0x200f],
  [0x202a, 0x202e],
  [0x2060, 0x206f],
  [0x3164, 0x3164],
  [0xfe00, 0xfe0f],
  [0xfeff, 0xfeff],
  [0xffa0, 0xffa0],
  [0xfff0, 0xfff8],
  [0x1bca0, 0x1bca3],
  [0x1d173, 0x1d17a],
  [0xe0000, 0xe0fff],
];

/**
 * The bracket of whatever may be a tag, also of one that lacks its end: the next bracket in the text
 * would close it.
 */
const TAG_BEGINNING = buildTagBeginning('system-reminder');

export function buildTagBeginning(tag: string, flags = 'gu'): RegExp {
  const ranges = IGNORABLE.map(range =>
    range.map(code => `\\u{${code.toString(16)}}`).join('-'),
  ).join('');
  const name = [...tag].join(`[${ranges}]*`);
  return new RegExp(`<(?=[ ${ranges}]*(?:/[ ${ranges}]*)?${name}(?![\\w-]))`, flags);
}

function isReminderPart(part: Part): boolean {
  const { text, ...others } = part;
  if (!text || Object.keys(others).length > 0) return false;
  // A person may type an opening tag; only complete blocks are the engine's.
  const rest = removeBlocks(text, SYSTEM_REMINDER_OPEN);
  return rest.length < text.length && rest.trim() === '';
}

/** `unclosed` stands for an opening tag without its end and the text behind it. */
function removeBlocks(text: string, unclosed: string): string {
  let kept = '';
  let from = 0;
  for (;;) {
    const start = text.indexOf(SYSTEM_REMINDER_OPEN, from);
    if (start < 0) return kept + text.slice(from);
    kept += text.slice(from, start);
    const end = text.indexOf(SYSTEM_REMINDER_CLOSE, start);
    if (end < 0) return kept + unclosed;
    from = end + SYSTEM_REMINDER_CLOSE.length;
  }
}
