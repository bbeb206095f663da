/** The names under which events are exported. Dashboards and stored transcripts rely on them. */
export const EVENT_USER_PROMPT = 'tarn-code.user_prompt';
/**
 * The record itself is stamped 'user_retry', without the prefix. Comparing its 'event.name' with
 * this constant is therefore false; the same holds for the other records that are stamped with a
 * short name.
 */
export const EVENT_USER_RETRY = 'tarn-code.user_retry';
export const EVENT_SLASH_COMMAND = 'tarn-code.slash_command';
export const EVENT_MODEL_SLASH_COMMAND = 'tarn-code.model_slash_command';
export const EVENT_IDE_CONNECTION = 'tarn-code.ide_connection';
export const EVENT_AUTH = 'tarn-code.auth';
export const EVENT_SKILL_LAUNCH = 'tarn-code.skill_launch';

export const EVENT_API_REQUEST = 'tarn-code.api_request';
export const EVENT_API_RESPONSE = 'tarn-code.api_response';
export const EVENT_API_ERROR = 'tarn-code.api_error';
export const EVENT_API_CANCEL = 'tarn-code.api_cancel';
export const EVENT_API_RETRY = 'tarn-code.api_retry';
export const EVENT_CONTENT_RETRY = 'tarn-code.content_retry';
export const EVENT_CONTENT_RETRY_FAILURE = 'tarn-code.content_retry_failure';
export const EVENT_PROTOCOL_TAG_SANITIZED = 'tarn-code.protocol_tag_sanitized';
export const EVENT_MALFORMED_JSON_RESPONSE = 'tarn-code.malformed_json_response';
export const EVENT_CHAT_COMPRESSION = 'tarn-code.chat_compression';
/**
 * The matching record has its short name, 'conversation_finished', under event_name instead of
 * 'event.name'.
 */
export const EVENT_CONVERSATION_FINISHED = 'tarn-code.conversation_finished';

export const EVENT_TOOL_CALL = 'tarn-code.tool_call';
export const EVENT_TOOL_OUTPUT_TRUNCATED = 'tarn-code.tool_output_truncated';
export const EVENT_FILE_OPERATION = 'tarn-code.file_operation';
export const EVENT_RIPGREP_FALLBACK = 'tarn-code.ripgrep_fallback';
export const EVENT_RIPGREP_RUNTIME_RECOVERY = 'tarn-code.ripgrep_runtime_recovery';
export const EVENT_REPEATED_TOOL_FAILURE_GUARD = 'tarn-code.repeated_tool_failure_guard';
export const EVENT_SUBAGENT_EXECUTION = 'tarn-code.subagent_execution';
export const EVENT_HOOK_CALL = 'tarn-code.hook_call';

export const EVENT_EXTENSION_INSTALL = 'tarn-code.extension_install';
export const EVENT_EXTENSION_UNINSTALL = 'tarn-code.extension_uninstall';
export const EVENT_EXTENSION_UPDATE = 'tarn-code.extension_update';
export const EVENT_EXTENSION_ENABLE = 'tarn-code.extension_enable';
export const EVENT_EXTENSION_DISABLE = 'tarn-code.extension_disable';

export const EVENT_ARENA_SESSION_STARTED = 'tarn-code.arena_session_started';
export const EVENT_ARENA_AGENT_COMPLETED = 'tarn-code.arena_agent_completed';
export const EVENT_ARENA_SESSION_ENDED = 'tarn-code.arena_session_ended';

/**
 * PromptSuggestionEvent is stamped with this same full name, prefix included. The text is written
 * out in both places, so a change to one has to be made to the other.
 */
export const EVENT_PROMPT_SUGGESTION = 'tarn-code.prompt_suggestion';
export const EVENT_SPECULATION = 'tarn-code.speculation';
/**
 * The two workflow names differ in their records: the keyword record is stamped
 * 'workflow_keyword', the run record 'tarn-code.workflow_run'.
 */
export const EVENT_WORKFLOW_KEYWORD = 'tarn-code.workflow_keyword';
export const EVENT_WORKFLOW_RUN = 'tarn-code.workflow_run';
/**
 * The memory names have a further dot where other names have underscores, and their records are
 * stamped with the same full text.
 */
export const EVENT_MEMORY_EXTRACT = 'tarn-code.memory.extract';
export const EVENT_MEMORY_DREAM = 'tarn-code.memory.dream';
/**
 * This name is also the beginning of 'tarn-code.memory.recall.delivery'. A search by prefix finds
 * both events, so compare the whole name.
 */
export const EVENT_MEMORY_RECALL = 'tarn-code.memory.recall';
export const EVENT_MEMORY_RECALL_DELIVERY = 'tarn-code.memory.recall.delivery';

export const EVENT_SESSION_START = 'tarn-code.session_start';
export const EVENT_SESSION_END = 'tarn-code.session_end';
export const EVENT_DAEMON_ERROR = 'tarn-code.daemon_error';
