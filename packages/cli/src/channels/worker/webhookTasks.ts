/*
 * Turns the error text of a refused webhook task into a code by trying a list of patterns in
 * order; the first match wins, and unmatched text gets a general code.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

export type WebhookFailureCode =
  | 'channel_webhook_target_unavailable'
  | 'channel_webhook_invalid_task'
  | 'channel_worker_unavailable'
  | 'channel_webhook_enqueue_failed';

/** A channel refuses a task by a sentence, which tells the caller what he can do about it. */
export function classifyWebhookTaskValidationError(error: unknown): WebhookFailureCode {
  const message = getErrorMessage(error);
  const known = FAILURES.find(([pattern]) => pattern.test(message));
  return known?.[1] ?? 'channel_webhook_enqueue_failed';
}

/**
 * The patterns depend on the exact wording of the errors: a reworded sentence falls back to
 * `channel_webhook_enqueue_failed`. For example, `Channel "a" is not running.` gives
 * `channel_worker_unavailable`.
 */
const FAILURES: ReadonlyArray<[RegExp, WebhookFailureCode]> = [
  [
    /^Webhook tasks (?:require unattended approval mode|are not supported when sessionScope is single)\.$/,
    'channel_webhook_target_unavailable',
  ],
  [
    /^Channel does not support proactive webhook messages(?: for this chat target)?\.$/,
    'channel_webhook_target_unavailable',
  ],
  [
    /^(?:Unknown webhook (?:source|target) "|Webhook task belongs to )/,
    'channel_webhook_invalid_task',
  ],
  [/^Channel "[\s\S]+" is not running\.$/, 'channel_worker_unavailable'],
];
