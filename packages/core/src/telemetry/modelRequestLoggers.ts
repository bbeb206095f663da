// Reports of what happens between this program and a provider, by the rules of `loggers.ts`.
import type { SubagentIdentity } from '../runtime/asyncContexts.ts';
import type * as conversation from './events/conversationEvents.ts';
import * as names from './events/eventNames.ts';
import { makeLogFunction, onlyFilled } from './logFunction.ts';
import { describeSubagent, reportUiEvent, toUiEvent } from './uiEvents.ts';
import { apiActivityTracker } from './usage/apiActivityTracker.ts';
import { recordTokenUsage } from './usage/tokenUsage.ts';
import { uiTelemetryService } from './usage/uiTelemetry.ts';

/**
 * Gives neither `ui`, `usage` nor `metrics`: requests enter the counters only once they are
 * answered or have failed.
 */
export const logApiRequest = makeLogFunction<conversation.ApiRequestEvent, [sessionId?: string]>({
  name: names.EVENT_API_REQUEST,
  attributes: (event, _config, sessionId) => ({ ...event, ...ofSession(sessionId) }),
  time: 'call',
  body: event => `API request to ${event.model}.`,
});

/**
 * What callers may add to the event: the session it belongs to and the subagent that asked. `ui`
 * receives both, while `attributes` uses only the session.
 */
type RequestOwner = [sessionId?: string, subagent?: SubagentIdentity];

export const logApiResponse = makeLogFunction<conversation.ApiResponseEvent, RequestOwner>({
  ui: (config, event, sessionId, subagent) => {
    // The text of the answer is left out of what the UI event carries; the figures stay.
    const { response_text: _, ...fields } = event;
    // Spread last, so what describes the subagent wins over fields of the same name in the event.
    const counted = { ...fields, ...describeSubagent(subagent) };
    reportUiEvent(config, names.EVENT_API_RESPONSE, counted, sessionId);
    // Gets the event itself, not the shortened copy.
    recordTokenUsage(config, event);
  },
  usage: (logger, event) => logger.logApiResponseEvent(event),
  name: names.EVENT_API_RESPONSE,
  attributes: (event, _config, sessionId) => ({ ...event, ...ofSession(sessionId) }),
  time: 'record',
  body: event => `API response from ${event.model}. Duration: ${event.duration_ms}ms.`,
  // Latency is recorded for every answer, but the phases only if the time to the first token is
  // known. With a duration of 5,000 ms and a first token after 800 ms, 'first_token' gets 800 and
  // 'answer' 4,200, so the phases add up to the whole.
  metrics: (sdk, config, { duration_ms, model, status_code, ttft_ms }) => {
    sdk.recordApiResponseMetrics(config, duration_ms, { model, status_code });
    if (ttft_ms === undefined) return;
    sdk.recordApiRequestBreakdown(config, ttft_ms, { model, phase: 'first_token' });
    sdk.recordApiRequestBreakdown(config, duration_ms - ttft_ms, { model, phase: 'answer' });
  },
});

export const logApiError = makeLogFunction<conversation.ApiErrorEvent, RequestOwner>({
  ui: (config, event, sessionId, subagent) => {
    // Feeds the tracker that the periodic report drains into `tarn-code.api.activity.count`. That
    // is separate from `recordApiErrorMetrics` below, which counts the same failure together with
    // its model and status.
    apiActivityTracker.recordError();
    const counted = { ...event, ...describeSubagent(subagent) };
    reportUiEvent(config, names.EVENT_API_ERROR, counted, sessionId);
  },
  usage: (logger, event) => logger.logApiErrorEvent(event),
  name: names.EVENT_API_ERROR,
  // Providers quote what they refuse.
  attributes: ({ error_message, ...fields }, config, sessionId) => ({
    ...fields,
    ...ofSession(sessionId),
    ...(config.getTelemetryLogPromptsEnabled() && { error_message }),
  }),
  time: 'record',
  // Names the type of the error and not its message, because the message may quote the prompt and
  // is exported only if the setting for prompts allows it.
  body: event => `API error for ${event.model}: ${event.error_type}.`,
  // Status and type may be missing here; `recordApiErrorMetrics` fills in its own words for them.
  metrics: (sdk, config, { duration_ms, model, status_code, error_type }) =>
    sdk.recordApiErrorMetrics(config, duration_ms, { model, status_code, error_type }),
});

/**
 * There are no `metrics`, so a cancelled request adds neither to the request counter nor to the
 * latencies through this function.
 */
export const logApiCancel = makeLogFunction<conversation.ApiCancelEvent>({
  // Takes the session from the config, since this log function has no parameter for another one.
  ui: (config, event) =>
    uiTelemetryService.addEvent(toUiEvent(names.EVENT_API_CANCEL, event), config.getSessionId()),
  usage: (logger, event) => logger.logApiCancelEvent(event),
  name: names.EVENT_API_CANCEL,
  // The model is exported under two keys, `model` from the event and `model_name`. Queries may
  // rely on either.
  attributes: event => ({ ...event, model_name: event.model }),
  time: 'call',
  body: event => `API request cancelled for ${event.model}.`,
});

/**
 * A retry reaches two counters: at once `tarn-code.api.retry.count`, with its model, and through
 * the tracker the activity counter of the periodic report, without it. Do not add the two
 * together.
 */
export const logApiRetry = makeLogFunction<conversation.ApiRetryEvent>({
  ui: () => apiActivityTracker.recordRetry(),
  usage: (logger, event) => logger.logApiRetryEvent(event),
  name: names.EVENT_API_RETRY,
  time: 'record',
  // A retry after status 429 reads "(status 429)"; one without a status, such as after a lost
  // connection, reads "(status unknown)".
  body: ({ attempt_number, model, status_code }) =>
    `API retry attempt ${attempt_number} for ${model} (status ${status_code ?? 'unknown'}).`,
  metrics: (sdk, config, { model }) => sdk.recordApiRetry(config, { model }),
});

/**
 * Concerns answers that came but could not be used, so it leaves the tracker of failed and
 * repeated requests alone.
 */
export const logContentRetry = makeLogFunction<conversation.ContentRetryEvent>({
  usage: (logger, event) => logger.logContentRetryEvent(event),
  name: names.EVENT_CONTENT_RETRY,
  time: 'record',
  body: event => `Content retry attempt ${event.attempt_number} due to ${event.error_type}.`,
  metrics: (sdk, config) => sdk.recordContentRetry(config),
});

/**
 * Counts the prompt once, however many attempts it took; the attempts appear only in the event and
 * its text.
 */
export const logContentRetryFailure = makeLogFunction<conversation.ContentRetryFailureEvent>({
  usage: (logger, event) => logger.logContentRetryFailureEvent(event),
  name: names.EVENT_CONTENT_RETRY_FAILURE,
  time: 'record',
  body: event => `All content retries failed after ${event.total_attempts} attempts.`,
  metrics: (sdk, config) => sdk.recordContentRetryFailure(config),
});

/**
 * Goes to the usage log and the exported events but has no counter, and the same holds for
 * malformed JSON below.
 */
export const logProtocolTagSanitized = makeLogFunction<conversation.ProtocolTagSanitizedEvent>({
  usage: (logger, event) => logger.logProtocolTagSanitizedEvent(event),
  name: names.EVENT_PROTOCOL_TAG_SANITIZED,
  time: 'record',
  body: event =>
    `Suppressed a standalone closing ${event.tag_name} tag and preserved ${event.tool_call_count} tool call(s).`,
});

export const logMalformedJsonResponse = makeLogFunction<conversation.MalformedJsonResponseEvent>({
  usage: (logger, event) => logger.logMalformedJsonResponseEvent(event),
  name: names.EVENT_MALFORMED_JSON_RESPONSE,
  time: 'record',
  body: event => `Malformed JSON response from ${event.model}.`,
});

/**
 * The callers spread the result after the fields of the event, so a session given by the caller
 * wins over a `session.id` in the event.
 */
function ofSession(sessionId: string | undefined) {
  return onlyFilled({ 'session.id': sessionId });
}
