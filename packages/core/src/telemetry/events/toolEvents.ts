// Tools, searches, loops, subagents and workflows.
import type { ToolCallDecision } from '../decisions.ts';
import { defineEvent, onlyGiven } from './defineEvent.ts';

/** Made where a call ends, be it asked for by the model or by the user. */
export const ToolCallEvent = defineEvent('tool_call', (fields: ToolCallFields) => fields);
/**
 * The record has the fields exactly as the caller gave them, after the name and the time. No
 * defaults are filled in and undefined values are not removed.
 */
export type ToolCallEvent = InstanceType<typeof ToolCallEvent>;

/**
 * Only the top level is copied into the record. Nested objects such as function_args and metadata
 * are shared with the caller.
 */
export interface ToolCallFields {
  call_id: string;
  prompt_id: string;
  /** The model's own text: it may name no tool at all. */
  function_name?: string;
  /**
   * Kept by reference, so arguments changed after the record was made would show up changed in it.
   */
  function_args?: Record<string, unknown>;
  duration_ms: number;
  status: 'success' | 'error' | 'cancelled';
  execution_status?: string;
  /**
   * Not derived from status: the caller has to set both so that they agree.
   */
  success?: boolean;
  error?: string;
  error_type?: string;
  /** "native" or "mcp". */
  tool_type?: string;
  mcp_server_name?: string;
  response_id?: string;
  decision?: ToolCallDecision;
  metadata?: { model_added_lines?: number; model_removed_lines?: number };
}

/**
 * Carries the same name twice, under eventName and 'event.name', so that readers of either find
 * it. It is a class of its own because defineEvent would set only the second.
 */
export class ToolOutputTruncatedEvent {
  readonly eventName = 'tool_output_truncated';
  readonly 'event.timestamp' = new Date().toISOString();
  /**
   * Reads eventName, so it has to stay below it: initializers run from top to bottom, and above it
   * the value would still be undefined.
   */
  readonly 'event.name' = this.eventName;
  readonly tool_name: string;
  readonly original_content_length: number;
  readonly truncated_content_length: number;
  readonly threshold: number;
  /**
   * Infinity is a valid number here, but JSON has no such number: JSON.stringify writes it as
   * null.
   */
  readonly lines: number;
  readonly prompt_id: string;

  constructor(
    promptId: string,
    details: {
      toolName: string;
      originalContentLength: number;
      truncatedContentLength: number;
      threshold: number;
      /** May be infinite. */
      lines: number;
    },
  ) {
    this.tool_name = details.toolName;
    this.original_content_length = details.originalContentLength;
    this.truncated_content_length = details.truncatedContentLength;
    this.threshold = details.threshold;
    this.lines = details.lines;
    this.prompt_id = promptId;
  }
}

/**
 * Only the tool and the operation are required. The other four become keys in any case, with
 * undefined when not given, and to give a later one the caller must pass undefined for those
 * before it.
 */
export const FileOperationEvent = defineEvent(
  'file_operation',
  (
    tool_name: string,
    operation: string,
    lines?: number,
    mimetype?: string,
    extension?: string,
    programming_language?: string,
  ) => ({ tool_name, operation, lines, mimetype, extension, programming_language }),
);
export type FileOperationEvent = InstanceType<typeof FileOperationEvent>;

/**
 * Both flags are booleans in a row, so a swap would compile: the first is use_ripgrep, the second
 * use_builtin_ripgrep.
 */
export const RipgrepFallbackEvent = defineEvent(
  'ripgrep_fallback',
  (use_ripgrep: boolean, use_builtin_ripgrep: boolean, error?: string) => ({
    use_ripgrep,
    use_builtin_ripgrep,
    error,
  }),
);
export type RipgrepFallbackEvent = InstanceType<typeof RipgrepFallbackEvent>;

export const RipgrepRuntimeRecoveryEvent = defineEvent(
  'ripgrep_runtime_recovery',
  (fields: {
    selection_mode: 'builtin' | 'system';
    retry_triggered: boolean;
    /**
     * Left out when undefined, which keeps "no result to tell" apart from false, a retry that did
     * not succeed. onlyGiven removes undefined only, so false stays.
     */
    retry_succeeded?: boolean;
    failure_kind: 'eagain' | 'max_buffer' | 'timeout' | 'spawn' | 'exit';
  }) => onlyGiven(fields),
);
export type RipgrepRuntimeRecoveryEvent = InstanceType<typeof RipgrepRuntimeRecoveryEvent>;

/**
 * The closed list of kinds, shared by LoopDetectedEvent and the outcome of a subagent. The texts
 * go into the records as they are, so renaming one changes the exported data.
 */
export type LoopType =
  | 'consecutive_identical_tool_calls'
  | 'shell_command_stagnation'
  | 'repetitive_thoughts'
  | 'read_file_loop'
  | 'action_stagnation'
  | 'turn_tool_call_cap'
  | 'global_tool_call_duplicate'
  | 'alternating_tool_call_pattern'
  | 'repetitive_content'
  | 'invalid_tool_params_stagnation'
  | 'repeated_tool_execution_failure';

export const LoopDetectedEvent = defineEvent(
  'loop_detected',
  (loop_type: LoopType, prompt_id: string) => ({ loop_type, prompt_id }),
);
export type LoopDetectedEvent = InstanceType<typeof LoopDetectedEvent>;

/** One decision of the guard that watches for calls which fail again and again. */
export const RepeatedToolFailureGuardEvent = defineEvent(
  'repeated_tool_failure_guard',
  (fields: {
    prompt_id: string;
    route: string;
    mode: string;
    phase_before: string;
    phase_after: string;
    decision: string;
    failure_count_bucket: string;
    batch_count_bucket: string;
    candidate_ordinal: number;
    /**
     * This and the other optional fields vanish from the record when undefined, so their presence
     * alone tells that there was a value. Null or an empty string would stay.
     */
    reset_reason?: string;
    terminal_status?: string;
    execution_status?: string;
    execution_error_type?: string;
    tool_type?: string;
  }) => onlyGiven(fields),
);
export type RepeatedToolFailureGuardEvent = InstanceType<typeof RepeatedToolFailureGuardEvent>;

/**
 * The outcome may be left out altogether: the default {} keeps the reads below from failing, and
 * the four fields are then undefined. They remain as keys, unlike in the guard's record, where
 * such fields are removed.
 */
export const SubagentExecutionEvent = defineEvent(
  'subagent_execution',
  (
    subagent_name: string,
    status: string,
    outcome: {
      terminate_reason?: string;
      /** Exported as it is, so only to be given while prompt logging is on. */
      result?: string;
      execution_summary?: unknown;
      loop_type?: LoopType;
    } = {},
  ) => ({
    subagent_name,
    status,
    terminate_reason: outcome.terminate_reason,
    result: outcome.result,
    execution_summary: outcome.execution_summary,
    loop_type: outcome.loop_type,
  }),
);
export type SubagentExecutionEvent = InstanceType<typeof SubagentExecutionEvent>;

/** A word in a prompt asked for a workflow. */
export const WorkflowKeywordEvent = defineEvent('workflow_keyword', () => ({}));
export type WorkflowKeywordEvent = InstanceType<typeof WorkflowKeywordEvent>;

/**
 * The three optional counters become 0 when missing, so that they can be summed without a check.
 * The defaults come after the spread; before it, a counter given as undefined would overwrite its
 * 0.
 */
export const WorkflowRunEvent = defineEvent(
  'tarn-code.workflow_run',
  (fields: {
    status: string;
    agents_dispatched: number;
    /** All that have ended, whether they worked, failed or came from an earlier run. */
    agents_completed: number;
    /**
     * A missing count and a true 0 look the same in the record.
     */
    agents_failed?: number;
    agents_cached?: number;
    agents_respawned?: number;
    phase_count: number;
    tokens_spent: number;
    duration_ms: number;
  }) => ({
    ...fields,
    agents_failed: fields.agents_failed ?? 0,
    agents_cached: fields.agents_cached ?? 0,
    agents_respawned: fields.agents_respawned ?? 0,
  }),
);
export type WorkflowRunEvent = InstanceType<typeof WorkflowRunEvent>;
