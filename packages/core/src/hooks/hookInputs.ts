/** The fields that each event adds to a hook's input, in the order in which hooks get them. */
import type { TodoItem } from '../tools/todo/todoItem.ts';
import type { HookEventName, HookPermissionMode } from './hookTypes.ts';

/**
 * Shared by the events about a single tool call. `tool_name` is also what their matchers are
 * compared with.
 */
interface ToolCallFields {
  tool_name: string;
  tool_input: Record<string, unknown>;
}

interface TodoFields {
  /**
   * The whole list, not only the item that the event is about. Telemetry leaves it out.
   */
  all_todos: readonly TodoItem[];
  /** `validation`: before the list is written, when a hook can still refuse it. */
  phase: 'validation' | 'postWrite';
}

/**
 * Maps each event to its own fields only; the session id, the working directory and the like are
 * added by `HookEventHandler`. These are types without checks at run time, and `fire` takes any
 * object.
 */
export interface HookEventFields {
  PreToolUse: { permission_mode?: HookPermissionMode } & ToolCallFields & {
      /**
       * The handler also hands this id to the runner, beside the input.
       */
      tool_use_id: string;
      tool_call_id?: string;
    };
  PostToolUse: { permission_mode?: HookPermissionMode } & ToolCallFields & {
      tool_response: Record<string, unknown>;
      tool_use_id: string;
      tool_call_id?: string;
    };
  /**
   * Unlike its two siblings above, this event requires a permission mode. It has an `error` in
   * place of a `tool_response`.
   */
  PostToolUseFailure: {
    permission_mode: HookPermissionMode;
    tool_use_id: string;
    tool_call_id?: string;
  } & ToolCallFields & { error: string; is_interrupt: boolean };
  /**
   * Covers several calls at once, so there is no single tool name and matchers don't apply.
   */
  PostToolBatch: { permission_mode: HookPermissionMode; tool_calls: readonly object[] };
  Notification: { message: string; notification_type: string; title?: string };
  UserPromptSubmit: { prompt: string; submitted_prompt?: string };
  UserPromptExpansion: { command_name: string; command_args: string; prompt: string };
  SessionStart: {
    permission_mode: HookPermissionMode;
    /**
     * Matchers are held against this field, for example `clear|startup`.
     */
    source: string;
    model: string;
    agent_type?: string;
  };
  /**
   * All fields are optional, because the handler fills in `stop_hook_active` and
   * `last_assistant_message` when they are left out.
   */
  Stop: StopFields;
  MessageDisplay: { message_id: string; displayed_text: string; is_final: boolean };
  SubagentStart: {
    permission_mode?: HookPermissionMode;
    agent_id: string;
    agent_type: string;
  };
  /**
   * The handler adds no defaults for these fields, hence most are required here although they are
   * optional for `Stop`.
   */
  SubagentStop: {
    permission_mode?: HookPermissionMode;
    stop_hook_active: boolean;
    agent_id: string;
    agent_type: string;
    agent_transcript_path: string;
    last_assistant_message: string;
  };
  PreCompact: { trigger: string; custom_instructions: string };
  PostCompact: { trigger: string; compact_summary: string };
  /**
   * The reason isn't among the matcher fields, so a hook can't choose by it through a matcher and
   * has to read it from the input.
   */
  SessionEnd: { reason: SessionEndReason };
  SessionDelete: { deleted_session_id: string };
  PermissionRequest: { permission_mode?: HookPermissionMode } & ToolCallFields & {
      /** The rules that an answer for always would save. */
      permission_suggestions?: readonly string[];
    };
  PermissionDenied: ToolCallFields & {
    tool_use_id: string;
    tool_call_id?: string;
    reason: string;
  };
  /**
   * Hooks can be chosen by `error`, but their answers are discarded when the results are
   * aggregated.
   */
  StopFailure: { error: string; error_details?: string; last_assistant_message?: string };
  TodoCreated: { todo_id: string; todo_content: string; todo_status: string } & TodoFields;
  TodoCompleted: { todo_id: string; todo_content: string; previous_status: string } & TodoFields;
  InstructionsLoaded: {
    file_path: string;
    memory_type: string;
    load_reason: string;
    trigger_file_path?: string;
    parent_file_path?: string;
  };
}

export interface StopFields {
  stop_hook_active?: boolean;
  last_assistant_message?: string;
  /**
   * This and the next two have the shape that `buildContextUsage` returns, which gives nothing at
   * all while a number is unknown. The usage is a fraction: 50,000 tokens in a window of 200,000
   * make 0.25.
   */
  context_usage?: number;
  context_limit?: number;
  input_tokens?: number;
}

export type SessionEndReason = 'exit' | 'clear' | 'resume' | 'other';

/** The field that matchers are held against. Hooks of the other events always take part. */
export const MATCHER_FIELDS: Readonly<Partial<Record<HookEventName, string>>> = {
  PreToolUse: 'tool_name',
  PostToolUse: 'tool_name',
  PostToolUseFailure: 'tool_name',
  PermissionRequest: 'tool_name',
  PermissionDenied: 'tool_name',
  SessionStart: 'source',
  PreCompact: 'trigger',
  PostCompact: 'trigger',
  Notification: 'notification_type',
  SubagentStart: 'agent_type',
  SubagentStop: 'agent_type',
  StopFailure: 'error',
  InstructionsLoaded: 'file_path',
  UserPromptExpansion: 'command_name',
};
