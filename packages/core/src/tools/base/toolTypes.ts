/**
 * The vocabulary shared by tools, scheduler, permission flow and every front end.
 */
import type { ArgsError, Part, PartUnion } from '../../engine/content/contentTypes.ts';

export const Kind = {
  Read: 'read',
  Edit: 'edit',
  Delete: 'delete',
  Move: 'move',
  Search: 'search',
  Execute: 'execute',
  Think: 'think',
  Fetch: 'fetch',
  Other: 'other',
} as const;
export type Kind = (typeof Kind)[keyof typeof Kind];

export interface ToolLocation {
  path: string;
  line?: number;
}

export type PermissionDecision = 'allow' | 'ask' | 'deny';

/** A result that the transcript will have once all calls of the answer are done. */
export interface EarlierResult {
  recordId: string;
  toolName: string;
  parts: readonly Part[];
}

export interface ToolResult {
  /** What the model receives. */
  llmContent: PartUnion;
  /** What the user is shown. */
  returnDisplay: ToolResultDisplay;
  /** Present when the call failed. */
  error?: { message: string; type?: ToolErrorType };
  /** Files to which the tool already saved its full output. */
  persistedOutputFiles?: string[];
  /** Files that clients of the session may list, show and open. */
  artifacts?: ToolCallResponseInfo['artifacts'];
  /** Tells the user that the tool had pages of a PDF described by another model. */
  pdfVisionBridgeNotice?: string;
}

/** A string is Markdown when the tool says so. Other structured displays belong to their tools. */
export type ToolResultDisplay = string | FileDiffDisplay | StructuredDisplay;

export interface FileDiffDisplay {
  fileDiff: string;
  fileName: string;
  /** Where it lies, for editors. Sessions of earlier versions lack it. */
  filePath?: string;
  /** Null for a file that did not exist. */
  originalContent: string | null;
  newContent: string;
  diffStat?: DiffStat;
}

export interface DiffStat {
  linesAdded: number;
  linesRemoved: number;
}

export interface StructuredDisplay {
  type: string;
  [key: string]: unknown;
}

export function isFileDiffDisplay(display: unknown): display is FileDiffDisplay {
  if (typeof display !== 'object' || display === null) return false;
  const { fileDiff, fileName, newContent, originalContent } = display as Partial<FileDiffDisplay>;
  return (
    [fileDiff, fileName, newContent].every(text => typeof text === 'string') &&
    (originalContent === null || typeof originalContent === 'string')
  );
}

export const ToolErrorType = {
  INVALID_TOOL_PARAMS: 'invalid_tool_params',
  EXECUTION_FAILED: 'execution_failed',
  EXECUTION_DENIED: 'execution_denied',
  EXECUTION_TIMEOUT: 'execution_timeout',
  FILE_NOT_FOUND: 'file_not_found',
  PATH_NOT_IN_WORKSPACE: 'path_not_in_workspace',
  PERMISSION_DENIED: 'permission_denied',
  MCP_TOOL_ERROR: 'mcp_tool_error',
  NOTEBOOK_CELL_NOT_FOUND: 'notebook_cell_not_found',
  NOTEBOOK_INVALID_JSON: 'notebook_invalid_json',
  TASK_STOP_NOT_RUNNING: 'task_stop_not_running',
} as const;
export type ToolErrorType = (typeof ToolErrorType)[keyof typeof ToolErrorType];

export const ToolConfirmationOutcome = {
  ProceedOnce: 'proceed_once',
  ProceedOnceAndSwitchToDefault: 'proceed_once_and_switch_to_default',
  ProceedAlways: 'proceed_always',
  ProceedAlwaysServer: 'proceed_always_server',
  ProceedAlwaysTool: 'proceed_always_tool',
  ProceedAlwaysProject: 'proceed_always_project',
  ProceedAlwaysUser: 'proceed_always_user',
  ModifyWithEditor: 'modify_with_editor',
  RestorePrevious: 'restore_previous',
  Cancel: 'cancel',
} as const;
export type ToolConfirmationOutcome =
  (typeof ToolConfirmationOutcome)[keyof typeof ToolConfirmationOutcome];

export interface ToolConfirmationPayload {
  /** The user's inline rewrite of an edit's proposed content. */
  newContent?: string;
  /** Replacement arguments supplied by a host. */
  updatedInput?: Record<string, unknown>;
  answers?: Record<string, unknown>;
  /** Rules to keep in place of the details' own. */
  permissionRules?: string[];
  /** What the user says about a call that is refused. The model reads it. */
  cancelMessage?: string;
  /** The user was not asked about the call, because he had refused one before it. */
  isSkipped?: boolean;
  /** No answer came from the user. The words are the program's, and the model goes on with them. */
  isUnanswered?: boolean;
}

export type ToolConfirmationHandler = (
  outcome: ToolConfirmationOutcome,
  payload?: ToolConfirmationPayload,
) => Promise<void>;

interface ConfirmationBase {
  title: string;
  onConfirm: ToolConfirmationHandler;
  /** Front ends offer no choice that allows always. */
  hideAlwaysAllow?: boolean;
  /** Set when the `auto` approval mode could not decide and fell back to asking. */
  autoModeFallback?: { reason: string; message: string };
  /** Speaks against a hasty yes. */
  warnings?: string[];
}

export interface InfoConfirmationDetails extends ConfirmationBase {
  type: 'info';
  prompt: string;
  /** What is to run, when that is a program of many lines. */
  script?: string;
  urls?: string[];
  permissionRules?: string[];
}

export interface EditConfirmationDetails extends ConfirmationBase {
  type: 'edit';
  fileName: string;
  filePath: string;
  fileDiff: string;
  originalContent?: string | null;
  newContent: string;
  hideModify?: boolean;
  skipIdeDiff?: boolean;
}

export interface ExecConfirmationDetails extends ConfirmationBase {
  type: 'exec';
  /** The root program: the scope of an always-allow choice without `Bash(…)` rules. */
  rootCommand: string;
  command: string;
  /** Where it would run. */
  directory?: string;
  isBackground?: boolean;
  permissionRules?: string[];
}

export interface McpConfirmationDetails extends ConfirmationBase {
  type: 'mcp';
  serverName: string;
  toolName: string;
  toolDisplayName: string;
  permissionRules?: string[];
  /** The user's own server of that name is another: rules for all projects don't count. */
  replacesOwn?: boolean;
}

export interface PlanConfirmationDetails extends ConfirmationBase {
  type: 'plan';
  plan: string;
  /** The work then goes on in a mode that asks. */
  asksBeforeEdits?: boolean;
}

export interface AskUserQuestionConfirmationDetails extends ConfirmationBase {
  type: 'ask_user_question';
  questions: UserQuestion[];
}

export interface UserQuestion {
  question: string;
  header: string;
  options: Array<{ label: string; description: string }>;
  multiSelect: boolean;
}

export type ToolCallConfirmationDetails =
  | InfoConfirmationDetails
  | EditConfirmationDetails
  | ExecConfirmationDetails
  | McpConfirmationDetails
  | PlanConfirmationDetails
  | AskUserQuestionConfirmationDetails;
export type ToolConfirmationDetailsType = ToolCallConfirmationDetails['type'];

/** The goal and turn that own a call. */
export interface ToolCallGoalContext {
  goalId: string;
  turnId: string;
}

/** One tool call as asked for. */
export interface ToolCallRequestInfo {
  callId: string;
  /** The provider's own id, when it differs. */
  providerCallId?: string;
  name: string;
  /** The arguments as the model gave them; never changed. */
  args: Record<string, unknown>;
  isClientInitiated: boolean;
  prompt_id: string;
  response_id?: string;
  /** The model's answer was cut off, so the arguments may be incomplete. */
  wasOutputTruncated?: boolean;
  goalContext?: ToolCallGoalContext;
  /** The provider sent a call again that was answered already; it is answered, never run. */
  isReplay?: boolean;
  /** The arguments did not parse; the call is answered with this error, never run. */
  argsError?: ArgsError;
}

export type ToolExecutionStatus =
  'not_started' | 'completed' | 'failed' | 'timed_out' | 'interrupted';

/** The answer to one call. */
export interface ToolCallResponseInfo {
  callId: string;
  /** A function response that answers the call, possibly with further parts. */
  responseParts: Part[];
  resultDisplay?: ToolResultDisplay;
  error?: Error;
  errorType?: ToolErrorType;
  executionStatus?: ToolExecutionStatus;
  contentLength?: number;
  persistedOutputFiles?: string[];
  artifacts?: Array<{ kind: string; [key: string]: unknown }>;
  visionBridgeNotice?: string;
  /** What the user said when refusing the call. */
  refusalReason?: string;
}
