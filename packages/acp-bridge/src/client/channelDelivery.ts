/*
 * Carries a delivery request of an agent to the host and tells the outcome twice: as an event to
 * the clients of the session, and as the answer to the agent. An invalid request is refused before
 * anything is delivered or published. A delivery that is rejected, or that resolves to something
 * unknown, becomes a failed result, so clients hear of it too.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';
import { SESSION_EVENTS } from '../events/eventTypes.ts';
import {
  type ChannelDeliveryErrorCode,
  describeChannelDeliveryError,
} from '../protocol/bridgeOptions.ts';
import type { AgentServices } from './agentServices.ts';
import { invalidParams } from './requestRefusals.ts';

/** The answer to a prompt, for somebody in a chat. */
export interface ChannelDeliveryRequest {
  sessionId: string;
  deliveryId: string;
  target: ChannelDeliveryTarget;
  text: string;
}

export interface ChannelDeliveryTarget {
  channelName: string;
  type: 'user' | 'chat';
  id: string;
}

export type ChannelDeliveryResult =
  | { status: 'delivered' | 'skipped' }
  | { status: 'failed'; code: ChannelDeliveryErrorCode; error: string };

/** Has the answer delivered, and tells all clients of the session what has become of it. */
export async function deliverToChannel(
  deliver: NonNullable<AgentServices['channelDelivery']>,
  { sessionId, events }: SessionEntry,
  params: unknown,
): Promise<ChannelDeliveryResult> {
  // A missing text becomes an empty one, so a single check refuses both.
  const [deliveryId, text] = ['deliveryId', 'text'].map(name => readText(params, name) ?? '');
  const target = readMember(params, 'target');
  if (!deliveryId || !text || !isChannelDeliveryTarget(target)) {
    throw invalidParams('Invalid channel delivery request.');
  }
  // Of a rejection only the code is kept. One with 'channel_delivery_timeout' gives a failed
  // result with that code and the general error text; its own message reaches neither clients nor
  // the agent.
  const result = await deliver({ sessionId, deliveryId, target, text }).then(
    normalizeChannelDeliveryHostResult,
    error => normalizeChannelDeliveryHostResult({ code: readText(error, 'code') }),
  );
  events.publish({
    type: SESSION_EVENTS.channelDeliveryResult,
    data: { sessionId, deliveryId, ...describeSource(params), ...result },
  });
  return result;
}

function describeSource(params: unknown): object {
  const [promptId, taskId] = ['promptId', 'taskId'].map(name => readText(params, name));
  // A task id decides the source. With one the delivery counts as scheduled, and a prompt id named
  // beside it is left out.
  if (taskId === undefined) {
    return { source: 'prompt', ...(promptId !== undefined && { promptId }) };
  }
  return { source: 'scheduled', taskId, firedAt: readMember(params, 'firedAt') };
}

/**
 * Strict on purpose of its shape: a key beyond the three refuses the whole target, and both texts
 * need 1 to 256 characters.
 */
export function isChannelDeliveryTarget(value: unknown): value is ChannelDeliveryTarget {
  if (!isRecord(value)) return false;
  const { channelName, type, id, ...others } = value;
  return (
    Object.keys(others).length === 0 &&
    (type === 'user' || type === 'chat') &&
    [channelName, id].every(
      text => typeof text === 'string' && text !== '' && text.length <= MAX_TARGET_CHARS,
    )
  );
}

export function normalizeChannelDeliveryHostResult(result: unknown): ChannelDeliveryResult {
  const status = readText(result, 'status');
  // Only the status is passed on here; other members of a successful result are dropped.
  if (status === 'delivered' || status === 'skipped') return { status };
  // From here on everything is a failure, even an unknown status. A code that is not known becomes
  // 'channel_delivery_failed'.
  const { code } = describeChannelDeliveryError(readText(result, 'code'));
  // An empty error text is replaced as well as a missing one.
  const error = readText(result, 'error') || 'Channel delivery failed.';
  return { status: 'failed', code, error: error.slice(0, MAX_CHANNEL_DELIVERY_ERROR_CHARS) };
}

const MAX_TARGET_CHARS = 256;
const MAX_CHANNEL_DELIVERY_ERROR_CHARS = 500;
