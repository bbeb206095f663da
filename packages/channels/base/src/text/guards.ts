// Whatever strangers have written passes one of these functions before it reaches a prompt, a chat, a
// log or a terminal.
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLogText, sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';

/**
 * One line, without square brackets at its ends: in a prompt they hold the name of who speaks, and no
 * member may put the name of another one before his own words.
 */
export function sanitizeQuotedText(text: string, max: number): string {
  const line = sanitizeLogText(text, max * 2 + 16);
  return truncateCodePoints(line.replace(/^[\s[\]]+|[\s[\]]+$/g, ''), max);
}

/** Keeps lines and tabs, and takes out what can't be seen. */
export function sanitizePromptText(text: string): string {
  return sanitizeTerminalText(text.replace(/\r\n?/g, '\n')).replace(/[\u200b\u2060\ufeff]/g, '');
}

export function sanitizeDisplayText(text: string, max: number): string {
  return truncateCodePoints(sanitizePromptText(text).trim(), max);
}

export function sanitizeSenderName(name: string): string {
  return sanitizeQuotedText(name.replace(/[[\]]/g, ' '), 64) || 'unknown';
}

/** For the output of `tarn channel`. */
export function sanitizeChannelCommandValue(text: string): string {
  return sanitizeLogText(text, 500);
}
