// A browser loads this file, too, so it imports nothing.

export const MAX_LIVE_SCREEN_CONTEXT_TEXT_CHARS = 32_000;
export const MAX_LIVE_SPEAK_TO_USER_MESSAGE_CHARS = 32_000;

/** What a spoken call may do with the tasks of its user. */
export const LIVE_TASK_TOOL_NAMES = [
  'list_threads',
  'read_thread',
  'wait_threads',
  'send_message_to_thread',
  'create_thread',
] as const;

export type LiveTaskToolName = (typeof LIVE_TASK_TOOL_NAMES)[number];

const CHANNEL_DELIVERY_ERRORS = {
  channel_worker_unavailable: { message: 'Channel worker is unavailable.', status: 503 },
  channel_delivery_timeout: { message: 'Channel delivery timed out.', status: 504 },
  channel_delivery_invalid: { message: 'Channel delivery is invalid.', status: 400 },
  channel_delivery_rejected: { message: 'Channel delivery was rejected.', status: 502 },
  channel_delivery_queue_full: { message: 'Channel delivery queue is full.', status: 503 },
  channel_delivery_failed: { message: 'Channel delivery failed.', status: 502 },
} as const;

export type ChannelDeliveryErrorCode = keyof typeof CHANNEL_DELIVERY_ERRORS;

export const CHANNEL_DELIVERY_ERROR_CODES = Object.keys(
  CHANNEL_DELIVERY_ERRORS,
) as readonly ChannelDeliveryErrorCode[];

export interface ChannelDeliveryError {
  code: ChannelDeliveryErrorCode;
  message: string;
  /** As in HTTP. */
  status: number;
}

/** Codes that nobody knows are told as a plain failure. */
export function describeChannelDeliveryError(given: unknown): ChannelDeliveryError {
  const code = CHANNEL_DELIVERY_ERROR_CODES.find(known => known === given);
  const known = code ?? 'channel_delivery_failed';
  return { code: known, ...CHANNEL_DELIVERY_ERRORS[known] };
}
