import type { ChannelEnvelope } from './envelope.ts';

/** Letters count as the same in both cases, and the prefix ends where a word ends. */
export function startsWithMessagePrefix(text: string, prefix: string): boolean {
  if (!text.toLowerCase().startsWith(prefix.toLowerCase())) return false;
  const next = text.slice(prefix.length, prefix.length + 1);
  return next === '' || !/\w$/.test(prefix) || !/\w/.test(next);
}

/** Whether the message begins with the prefix, as it must in such a channel. Takes it out. */
export function applyMessagePrefix(envelope: ChannelEnvelope, prefix: string | undefined): boolean {
  if (!prefix || envelope.bypassMessagePrefix || envelope.syntheticText) return true;
  const examined = envelope.messagePrefixText ?? envelope.displayText ?? envelope.text;
  const mentions = /^(?:@\S+\s+)*/.exec(examined)?.[0] ?? '';
  const words = examined.slice(mentions.length);
  if (!startsWithMessagePrefix(words, prefix)) return false;
  const rest = words.slice(prefix.length).trimStart();
  const { text, displayText, displayTextOffset } = envelope;
  if (displayText !== undefined && displayText !== text) {
    const start = displayTextOffset ?? text.indexOf(displayText);
    const isClear = displayTextOffset !== undefined || text.lastIndexOf(displayText) === start;
    if (start < 0 || !isClear) return false;
    envelope.text = text.slice(0, start) + rest + text.slice(start + displayText.length);
  } else envelope.text = rest;
  if (displayText !== undefined) envelope.displayText = rest;
  if (envelope.messagePrefixText !== undefined) envelope.messagePrefixText = rest;
  return true;
}
