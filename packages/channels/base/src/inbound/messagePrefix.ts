import type { ChannelEnvelope } from './envelope.ts';

/**
 * Whether the message is for the agent, in a channel in which such messages begin with a prefix. Takes the
 * prefix out, and what mentions the bot before it.
 */
export function applyMessagePrefix(envelope: ChannelEnvelope, prefix: string | undefined): boolean {
  if (!prefix || envelope.bypassMessagePrefix || envelope.syntheticText) return true;
  const { text, displayText, messagePrefixText } = envelope;
  const words = stripMessagePrefix(messagePrefixText ?? displayText ?? text, prefix);
  if (words === undefined) return false;
  if (displayText === undefined) envelope.text = words;
  else {
    const start = locateDisplayText(envelope, displayText);
    if (start === undefined) return false;
    envelope.displayText = words;
    envelope.text = text.slice(0, start) + words + text.slice(start + displayText.length);
  }
  if (messagePrefixText !== undefined) envelope.messagePrefixText = words;
  return true;
}

/** What stands behind the prefix. Nothing when the text doesn't begin with it, or is nothing else. */
export function stripMessagePrefix(text: string, prefix: string): string | undefined {
  let words = text.trim();
  const hasPrefix = () => words.slice(0, prefix.length).toLowerCase() === prefix.toLowerCase();
  while (!hasPrefix()) {
    const mention = /^(?:@[^@\s]+|<@[^>]{1,64}>)\s+/.exec(words);
    if (!mention) return undefined;
    words = words.slice(mention[0].length);
  }
  return /^\s+(\S[\s\S]*)$/.exec(words.slice(prefix.length))?.[1];
}

/** Nothing when it can't be told which part of the text the member has typed. */
function locateDisplayText(
  { text, displayTextOffset }: ChannelEnvelope,
  displayText: string,
): number | undefined {
  if (displayTextOffset !== undefined && text.startsWith(displayText, displayTextOffset)) {
    return displayTextOffset;
  }
  if (displayTextOffset === undefined && text.endsWith(displayText)) {
    return text.length - displayText.length;
  }
  const start = text.indexOf(displayText);
  return start >= 0 && text.lastIndexOf(displayText) === start ? start : undefined;
}
