/*
 * Writes the block of text that tells the agent its channel identity and the scope of its
 * memories, with the channel's name standing in for what the settings leave out.
 */
import type { ChannelConfig } from '../config/channelConfig.ts';
import { sanitizeQuotedText } from '../text/guards.ts';

/** Who the agent is in this channel, and whose memories it may use. */
export function makeBoundaryPrompt(
  channelName: string,
  { identity = {}, memoryScope = {} }: Pick<ChannelConfig, 'identity' | 'memoryScope'>,
): string {
  // Defaults replace only undefined: without an identity, channel "ops" gives id and display name
  // "ops".
  const { id = channelName, displayName = channelName, description } = identity;
  const { namespace = channelName, mode = 'metadata-only' } = memoryScope;
  const quote = (text: string) => sanitizeQuotedText(text, 128);
  return [
    'Channel identity:',
    `- id: ${quote(id)}`,
    `- display name: ${quote(displayName)}`,
    ...(description ? [`- description: ${sanitizeQuotedText(description, 256)}`] : []),
    '',
    'Memory scope:',
    `- namespace: ${quote(namespace)}`,
    `- mode: ${mode}`,
    '- data from other channels must not be shared.',
  ].join('\n');
}
