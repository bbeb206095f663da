import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { sanitizePromptText, sanitizeQuotedText, sanitizeSenderName } from '../text/guards.ts';

/**
 * What the model reads. Messages that came during one turn are read together. Where several people talk in
 * the session, each message says whose it is.
 */
export function makePromptText(envelopes: readonly ChannelEnvelope[], isShared: boolean): string {
  return envelopes.map(envelope => describeMessage(envelope, isShared)).join('\n\n');
}

function describeMessage(envelope: ChannelEnvelope, isShared: boolean): string {
  const { senderId, senderName, referencedText, metadata, alreadyPrefixed } = envelope;
  const text = sanitizePromptText(envelope.text);
  const isNamed = isShared && !alreadyPrefixed;
  const quoted = referencedText && sanitizeQuotedText(referencedText, QUOTED_LIMIT);
  return [
    ...(quoted ? [`In reply to: "${quoted}"`] : []),
    ...(metadata ? [metadata] : []),
    // Each line could otherwise pass for one of somebody else.
    isNamed
      ? `[${sanitizeSenderName(senderName || senderId)}] ${text.replace(/\n(?=[^\S\n]*\[)/g, '\n> ')}`
      : text,
  ].join('\n');
}

export function getDisplayText(envelopes: readonly ChannelEnvelope[]): string {
  return envelopes.map(({ text, displayText = text }) => displayText).join('\n\n');
}

const QUOTED_LIMIT = 500;
