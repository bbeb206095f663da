/** What programs read from a run: the lines of "stream-json" and the entries of the "json" document. */
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';

export interface Usage {
  input_tokens: number;
  output_tokens: number;
  cache_read_input_tokens?: number;
  total_tokens?: number;
}

export interface TextBlock {
  type: 'text';
  text: string;
}

export interface ThinkingBlock {
  type: 'thinking';
  thinking: string;
}

/**
 * The `id` ties things together: a tool result names it in `tool_use_id`, and what a subagent says
 * names it in `parent_tool_use_id`.
 */
export interface ToolUseBlock {
  type: 'tool_use';
  id: string;
  name: string;
  input: Record<string, unknown>;
}

/**
 * In the stream, a call whose answer was cut off gets a result as well, so a reader can expect one
 * for a call that never ran.
 */
export interface ToolResultBlock {
  type: 'tool_result';
  tool_use_id: string;
  is_error: boolean;
  content: string;
}

/** What an assistant message is made of. */
export type ContentBlock = TextBlock | ThinkingBlock | ToolUseBlock;

/**
 * One answer may be spread over several of these, for instance one for thinking, one for text and
 * one for calls, so a reader must not take each as a full answer.
 */
export interface CLIAssistantMessage {
  type: 'assistant';
  uuid: string;
  session_id: string;
  /** The call that started the subagent which speaks; null for the main agent. */
  parent_tool_use_id: string | null;
  message: {
    id: string;
    type: 'message';
    role: 'assistant';
    model: string;
    content: ContentBlock[];
    /**
     * Null is also what a finished message has when it holds no call; it does not mean that more
     * is to come.
     */
    stop_reason: 'tool_use' | null;
    usage: Usage;
  };
}

export interface CLIUserMessage {
  type: 'user';
  uuid?: string;
  session_id: string;
  parent_tool_use_id: string | null;
  message: { role: 'user'; content: string | Array<TextBlock | ToolResultBlock> };
}

/**
 * The fields beyond the fixed ones depend on `subtype`; `recording_failure`, for example, adds
 * `error`. They are typed as unknown, so a reader has to check them.
 */
export interface CLISystemMessage {
  type: 'system';
  subtype: string;
  uuid: string;
  session_id: string;
  [field: string]: unknown;
}

export interface CLIStreamEventMessage {
  type: 'stream_event';
  uuid: string;
  session_id: string;
  parent_tool_use_id: string | null;
  event: StreamEvent;
}

/**
 * Of these, `goal_state` is written by the stream writer even without partial messages;
 * `tool_progress` and `active_goal` need them.
 */
export type StreamEvent =
  | {
      type: 'message_start';
      message: { id: string; role: 'assistant'; model: string; content: [] };
    }
  | { type: 'content_block_start'; index: number; content_block: ContentBlock }
  | { type: 'content_block_delta'; index: number; delta: BlockDelta }
  | { type: 'content_block_stop'; index: number }
  | { type: 'message_stop' }
  | { type: 'tool_progress'; tool_use_id: string; content: unknown }
  | { type: 'goal_state'; goal_state: unknown }
  | { type: 'active_goal'; active_goal: unknown };

/**
 * A piece belongs to the block with the same `index`. The input of a call travels as text here,
 * while the block itself holds an object.
 */
export type BlockDelta =
  | { type: 'text_delta'; text: string }
  | { type: 'thinking_delta'; thinking: string }
  | { type: 'input_json_delta'; partial_json: string };

export interface PermissionDenial {
  tool_name: string;
  tool_use_id: string;
  tool_input: Record<string, unknown>;
}

/**
 * `subtype` and `is_error` are fixed together in the two extensions, so checking either one tells
 * success from failure.
 */
interface ResultBase {
  type: 'result';
  uuid: string;
  session_id: string;
  duration_ms: number;
  duration_api_ms: number;
  num_turns: number;
  usage: Usage;
  permission_denials: PermissionDenial[];
  /** Only in the "json" document. */
  stats?: SessionMetrics;
}

export interface CLIResultMessageSuccess extends ResultBase {
  subtype: 'success';
  is_error: false;
  /** The last answer. */
  result?: string;
  /** What the model handed in, when the run had a schema for it. */
  structured_result?: unknown;
}

export interface CLIResultMessageError extends ResultBase {
  subtype: 'error_during_execution';
  is_error: true;
  /** Missing when only a subagent has failed, and the prompt goes on. */
  result?: string;
  error?: { message: string };
}

export type CLIResultMessage = CLIResultMessageSuccess | CLIResultMessageError;

/**
 * Control messages are left out on purpose of this union: the adapters send them through
 * `emitControlMessage`, so they can't land in the collected "json" document.
 */
export type CLIMessage =
  | CLIAssistantMessage
  | CLIUserMessage
  | CLISystemMessage
  | CLIStreamEventMessage
  | CLIResultMessage;

export interface PermissionSuggestion {
  decision: 'allow' | 'deny';
  label: string;
  description: string;
}

export interface CLIControlRequest {
  type: 'control_request';
  request_id: string;
  request: { subtype: string; [field: string]: unknown };
}

/**
 * The `request_id` sits inside `response`, unlike in a request, where it is at the top level. The
 * inner `subtype` decides between `payload` and `error`.
 */
export interface CLIControlResponse {
  type: 'control_response';
  response:
    | { subtype: 'success'; request_id: string; payload: object }
    | { subtype: 'error'; request_id: string; error: string };
}

export type ControlMessage = CLIControlRequest | CLIControlResponse;
