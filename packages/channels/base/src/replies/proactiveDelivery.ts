/** Messages that a program sends to a chat, without anybody there having written. */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { SessionTarget } from '../routing/sessionTarget.ts';

/** What can be sent to. */
export interface ProactiveChannel {
  readonly name: string;
  supportsProactiveSend(): boolean;
  supportsProactiveTarget(target: SessionTarget): boolean;
  pushProactive(target: SessionTarget, text: string): Promise<void>;
  noteSaid(target: SessionTarget): void;
}

export interface ProactiveTarget {
  channelName: string;
  type: 'user' | 'chat';
  id: string;
}

/** "permanent": to try again is of no use. */
export class ChannelProactiveDeliveryError extends Error {
  override readonly name = 'ChannelProactiveDeliveryError';
  readonly code = CHANNEL_PROACTIVE_DELIVERY_ERROR_CODE;
  readonly disposition: 'permanent' | 'transient';

  constructor(message: string, disposition: 'permanent' | 'transient', cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.disposition = disposition;
  }
}

/** Also true for one that has come from another process. */
export function isChannelProactiveDeliveryError(
  error: unknown,
): error is Pick<ChannelProactiveDeliveryError, 'code' | 'disposition' | 'message'> {
  return (
    (isRecord(error) || error instanceof Error) &&
    Reflect.get(error, 'code') === CHANNEL_PROACTIVE_DELIVERY_ERROR_CODE &&
    ['permanent', 'transient'].includes(Reflect.get(error, 'disposition')) &&
    typeof Reflect.get(error, 'message') === 'string'
  );
}

/** Fails with a `ChannelProactiveDeliveryError` and nothing else. */
export async function deliverProactive(
  channel: ProactiveChannel,
  target: ProactiveTarget,
  text: string,
): Promise<void> {
  const refuse = (reason: string): never => {
    throw new ChannelProactiveDeliveryError(`Channel "${channel.name}" ${reason}`, 'permanent');
  };
  const { channelName, type, id } = target;
  if (channelName !== channel.name) refuse('does not own delivery target.');
  if (!channel.supportsProactiveSend()) refuse('does not support proactive delivery.');
  const isKnownType = type === 'user' || type === 'chat';
  if (!isKnownType || typeof id !== 'string' || !id.trim()) {
    refuse('received an invalid proactive target.');
  }
  if (typeof text !== 'string' || !text.trim()) refuse('received empty proactive text.');
  const place = { channelName, senderId: id, chatId: id, isGroup: type === 'chat' };
  if (!channel.supportsProactiveTarget(place)) refuse('does not support this proactive target.');
  try {
    await channel.pushProactive(place, text);
  } catch (error) {
    if (isChannelProactiveDeliveryError(error)) throw error;
    throw new ChannelProactiveDeliveryError(getErrorMessage(error), 'transient', error);
  } finally {
    channel.noteSaid(place);
  }
}

const CHANNEL_PROACTIVE_DELIVERY_ERROR_CODE = 'channel_proactive_delivery_failed';
