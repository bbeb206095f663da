import { randomUUID } from 'node:crypto';
import {
  type ChannelDeliveryTarget,
  isChannelDeliveryTarget,
} from '@tarn-code/acp-bridge/client/channelDelivery';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { WorkerDelivery } from '../../channels/worker/workerMessages.ts';
import { ChannelDeliveryError } from './channelErrors.ts';

/** Where a text is to go: exactly the name of the channel, "user" or "chat", and an id. */
export function parseChannelDelivery(given: unknown): ChannelDeliveryTarget {
  if (isChannelDeliveryTarget(given)) return given;
  throw new ChannelDeliveryError('channel_delivery_invalid');
}

export function normalizeChannelDelivery(
  target: ChannelDeliveryTarget,
  text: unknown,
  deliveryId: string = randomUUID(),
): WorkerDelivery {
  const isUsable = typeof text === 'string' && text.trim() !== '' && text.length <= MAX_TEXT_CHARS;
  if (isUsable) return { deliveryId, target, text };
  throw new ChannelDeliveryError(
    'channel_delivery_invalid',
    `The text must have 1 to ${MAX_TEXT_CHARS} characters.`,
  );
}

/** Nobody is there to write a shorter one. The whole answer stands in the session. */
export function shortenAnswer(text: string): string {
  return text.length <= MAX_TEXT_CHARS ? text : `${cutText(text, MAX_TEXT_CHARS - 1)}…`;
}

const MAX_TEXT_CHARS = 20_000;
