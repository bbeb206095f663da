/** The failures around the chats of a daemon, and how each is answered. */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { describeChannelDeliveryError } from '@tarn-code/acp-bridge/protocol/bridgeOptions';
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { StartupFailure } from '../../channels/worker/workerMessages.ts';

const CONTROL_STATUS = {
  channel_runtime_owner_mismatch: 409,
  channel_worker_not_enabled: 409,
  channel_worker_start_failed: 502,
  channel_worker_stop_failed: 500,
  channel_worker_unavailable: 503,
  channel_service_conflict: 409,
  channel_service_starting: 409,
  channel_not_found: 404,
  channel_settings_invalid: 400,
  channel_settings_invalid_secret: 400,
  channel_settings_conflict: 409,
} as const;

export type ChannelControlCode = keyof typeof CONTROL_STATUS;

export interface WorkspaceStartupFailure extends StartupFailure {
  workspaceCwd: string;
}

/** Processes of chats could not be brought into the state that was asked for. */
export class ChannelWorkerControlError extends ServeError {
  override readonly name = 'ChannelWorkerControlError';

  constructor(code: ChannelControlCode, message: string, details: ControlFailureDetails = {}) {
    const { cause, ...fields } = details;
    const text = sanitizeLogText(redactLogCredentials(message), MAX_ERROR_LENGTH);
    super(text, { status: CONTROL_STATUS[code], code, fields, cause });
  }
}

export interface ControlFailureDetails {
  /** The processes of before run again. */
  rolledBack?: boolean;
  rollbackError?: string;
  startupFailures?: readonly WorkspaceStartupFailure[];
  cause?: unknown;
}

/** A text did not reach its chat. */
export class ChannelDeliveryError extends ServeError {
  override readonly name = 'ChannelDeliveryError';

  constructor(given: string | undefined, message?: string) {
    const { code, status, message: known } = describeChannelDeliveryError(given);
    super(message ?? known, { code, status });
  }
}

const WEBHOOK_STATUS = {
  channel_webhook_invalid_task: 400,
  channel_webhook_target_unavailable: 409,
  channel_webhook_enqueue_timeout: 504,
  channel_worker_unavailable: 503,
  channel_webhook_queue_full: 503,
  channel_webhook_enqueue_failed: 500,
} as const;

export type ChannelWebhookCode = keyof typeof WEBHOOK_STATUS;

/** The task of another program was not taken. */
export class ChannelWebhookEnqueueError extends ServeError {
  override readonly name = 'ChannelWebhookEnqueueError';

  constructor(given: string | undefined, message: string) {
    const code = isWebhookCode(given) ? given : 'channel_webhook_enqueue_failed';
    super(message, { code, status: WEBHOOK_STATUS[code] });
  }
}

function isWebhookCode(code: string | undefined): code is ChannelWebhookCode {
  return code !== undefined && Object.hasOwn(WEBHOOK_STATUS, code);
}

const MAX_ERROR_LENGTH = 500;
