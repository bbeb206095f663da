// What happens between a prompt and its answer.
import type { ApprovalMode } from '../../config/approvalMode.ts';
import type { UsageMetadata } from '../../engine/contentGenerator/contentGenerator.ts';
import { defineEvent, onlyGiven, stamp } from './defineEvent.ts';

/**
 * prompt_length comes from the caller and is not counted here, so the record can tell the length
 * even when the prompt itself is left out. Optional arguments that are not given still become
 * keys, with the value undefined.
 */
export const UserPromptEvent = defineEvent(
  'user_prompt',
  (
    prompt_length: number,
    prompt_id: string,
    auth_type?: string,
    prompt?: string,
    /** The model that worked on the prompt, which the user may have named for this one only. */
    model?: string,
  ) => ({ prompt_length, prompt_id, auth_type, prompt, model }),
);
/**
 * defineEvent returns a value, which cannot be used as a type. This alias of the same name lets
 * other code write UserPromptEvent for an instance as well.
 */
export type UserPromptEvent = InstanceType<typeof UserPromptEvent>;

export const UserRetryEvent = defineEvent('user_retry', (prompt_id: string) => ({ prompt_id }));
export type UserRetryEvent = InstanceType<typeof UserRetryEvent>;

export const ApiRequestEvent = defineEvent(
  'api_request',
  (
    model: string,
    prompt_id: string,
    /** Exported as it is, so only to be given while prompt logging is on. */
    request_text?: string,
    subagent_name?: string,
  ) => ({ model, prompt_id, request_text, subagent_name }),
);
export type ApiRequestEvent = InstanceType<typeof ApiRequestEvent>;

/**
 * Arguments go by position, with the two strings prompt_id and auth_type side by side, so a swap
 * would compile. The usage is spread over five counters, and each one that is missing becomes 0:
 * without any usage the record shows 0 tokens, just as if the provider had counted none.
 */
export const ApiResponseEvent = defineEvent(
  'api_response',
  (
    response_id: string | undefined,
    model: string,
    duration_ms: number,
    prompt_id: string,
    auth_type?: string,
    usage?: UsageMetadata,
    /** Exported as it is, so only to be given while prompt logging is on. */
    response_text?: string,
    subagent_name?: string,
    /** Known for streamed answers. */
    ttft_ms?: number,
    status_code?: number,
  ) => ({
    response_id,
    model,
    duration_ms,
    prompt_id,
    auth_type,
    status_code,
    input_token_count: usage?.promptTokenCount ?? 0,
    output_token_count: usage?.candidatesTokenCount ?? 0,
    cached_content_token_count: usage?.cachedContentTokenCount ?? 0,
    thoughts_token_count: usage?.thoughtsTokenCount ?? 0,
    /** As the provider counts; 0 when it gives no total. */
    total_token_count: usage?.totalTokenCount ?? 0,
    ttft_ms,
    response_text,
    subagent_name,
  }),
);
export type ApiResponseEvent = InstanceType<typeof ApiResponseEvent>;

/**
 * Takes one object instead of a row of arguments, since most of its values are strings that could
 * be mixed up. Each detail is put under its exported name by hand, so a new one reaches the record
 * only once it is added to the result too.
 */
export const ApiErrorEvent = defineEvent(
  'api_error',
  (details: {
    responseId?: string;
    model: string;
    durationMs: number;
    promptId: string;
    authType?: string;
    errorMessage: string;
    errorType: string;
    statusCode?: number;
    subagentName?: string;
  }) => ({
    response_id: details.responseId,
    model: details.model,
    duration_ms: details.durationMs,
    prompt_id: details.promptId,
    auth_type: details.authType,
    error_message: details.errorMessage,
    error_type: details.errorType,
    status_code: details.statusCode,
    subagent_name: details.subagentName,
  }),
);
export type ApiErrorEvent = InstanceType<typeof ApiErrorEvent>;

export const ApiCancelEvent = defineEvent(
  'api_cancel',
  (
    model: string,
    prompt_id: string,
    auth_type?: string,
    /** How many wake-ups of a loop the user ended by this. */
    loop_wakeups_cancelled?: number,
  ) => ({ model, prompt_id, auth_type, loop_wakeups_cancelled }),
);
export type ApiCancelEvent = InstanceType<typeof ApiCancelEvent>;

/** A request is sent again because of its HTTP status. */
export const ApiRetryEvent = defineEvent(
  'api_retry',
  (fields: {
    model: string;
    /**
     * The fields are copied as the caller has them: a key left out stays out, while one given as
     * undefined remains as a key without a value.
     */
    prompt_id?: string;
    attempt_number: number;
    error_type?: string;
    status_code?: number;
    retry_delay_ms: number;
    subagent_name?: string;
  }) => fields,
);
export type ApiRetryEvent = InstanceType<typeof ApiRetryEvent>;

/** A request is sent again because its answer was of no use, an empty stream for example. */
export const ContentRetryEvent = defineEvent(
  'content_retry',
  (attempt_number: number, error_type: string, retry_delay_ms: number, model: string) => ({
    attempt_number,
    error_type,
    retry_delay_ms,
    model,
  }),
);
export type ContentRetryEvent = InstanceType<typeof ContentRetryEvent>;

/**
 * The duration is optional and so comes last among the arguments, though it stands before the
 * model in the record. For example, (3, 'EMPTY_STREAM', 'm1', 900) gives total_attempts 3, model
 * 'm1' and total_duration_ms 900.
 */
export const ContentRetryFailureEvent = defineEvent(
  'content_retry_failure',
  (
    total_attempts: number,
    final_error_type: string,
    model: string,
    total_duration_ms?: number,
  ) => ({ total_attempts, final_error_type, total_duration_ms, model }),
);
export type ContentRetryFailureEvent = InstanceType<typeof ContentRetryFailureEvent>;

/**
 * The details are renamed one by one from camel case to the exported names. promptId and
 * responseId may be missing, and their keys then hold undefined.
 */
export const ProtocolTagSanitizedEvent = defineEvent(
  'protocol_tag_sanitized',
  (details: {
    model: string;
    promptId?: string;
    responseId?: string;
    tagName: string;
    toolCallCount: number;
  }) => ({
    model: details.model,
    prompt_id: details.promptId,
    response_id: details.responseId,
    tag_name: details.tagName,
    tool_call_count: details.toolCallCount,
  }),
);
export type ProtocolTagSanitizedEvent = InstanceType<typeof ProtocolTagSanitizedEvent>;

export const MalformedJsonResponseEvent = defineEvent(
  'malformed_json_response',
  (model: string) => ({ model }),
);
export type MalformedJsonResponseEvent = InstanceType<typeof MalformedJsonResponseEvent>;

/**
 * Returns a plain object, not an instance of a class. onlyGiven drops the fields that are
 * undefined and nothing else: cache_sharing_used: false and a token count of 0 stay, so a reader
 * can tell "not used" from "not known".
 */
export function makeChatCompressionEvent(fields: {
  tokens_before: number;
  tokens_after: number;
  compression_input_token_count?: number;
  compression_output_token_count?: number;
  cache_sharing_attempted?: boolean;
  cache_sharing_used?: boolean;
}) {
  return { ...stamp('chat_compression'), ...onlyGiven(fields) };
}
/**
 * Taken from the function's return type, as there is no class whose instance type could be used.
 */
export type ChatCompressionEvent = ReturnType<typeof makeChatCompressionEvent>;

/**
 * Written as a class of its own because its fields differ from stamped records: the name is under
 * event_name, with an underscore, and the values have camel case names. Code that handles records
 * by their 'event.name' has to treat this one separately.
 */
export class ConversationFinishedEvent {
  readonly event_name = 'conversation_finished';
  /**
   * Field initializers run for each new instance, so this is the time at which the record was
   * made, not the time at which the module was loaded.
   */
  readonly 'event.timestamp' = new Date().toISOString();
  readonly approvalMode: ApprovalMode;
  readonly turnCount: number;

  constructor(approvalMode: ApprovalMode, turnCount: number) {
    this.approvalMode = approvalMode;
    this.turnCount = turnCount;
  }
}

/** A suggested next prompt was taken, or not. */
export const PromptSuggestionEvent = defineEvent(
  'tarn-code.prompt_suggestion',
  (fields: {
    outcome: string;
    /**
     * Falls back to 'user_intent' when missing or undefined. The fallback is written after the
     * spread, or the spread would put the undefined back. An empty string is a value to the ??
     * operator and stays empty.
     */
    prompt_id?: string;
    accept_method?: string;
    accept_source?: string;
    time_to_accept_ms?: number;
    time_to_ignore_ms?: number;
    time_to_first_keystroke_ms?: number;
    suggestion_length?: number;
    similarity?: number;
    was_focused_when_shown?: boolean;
    reason?: string;
  }) => ({ ...fields, prompt_id: fields.prompt_id ?? 'user_intent' }),
);
export type PromptSuggestionEvent = InstanceType<typeof PromptSuggestionEvent>;

/**
 * The name already has the 'tarn-code.' prefix, unlike most names in these records, and is the
 * same text as EVENT_SPECULATION. The fields pass through without defaults, so a missing
 * boundary_type makes no key.
 */
export const SpeculationEvent = defineEvent(
  'tarn-code.speculation',
  (fields: {
    outcome: string;
    turns_used: number;
    files_written: number;
    tool_use_count: number;
    duration_ms: number;
    /** The kind of step at which running ahead had to stop. */
    boundary_type?: string;
    had_pipelined_suggestion: boolean;
  }) => fields,
);
export type SpeculationEvent = InstanceType<typeof SpeculationEvent>;
