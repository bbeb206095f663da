import type { ApprovalMode } from '../config/approvalMode.ts';
import type { Content } from '../engine/content/contentTypes.ts';

/** The points in the agent's life at which hooks may run. */
export const HOOK_EVENT_NAMES = [
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'PostToolBatch',
  'Notification',
  'UserPromptSubmit',
  'UserPromptExpansion',
  'SessionStart',
  'Stop',
  'MessageDisplay',
  'SubagentStart',
  'SubagentStop',
  'PreCompact',
  'PostCompact',
  'SessionEnd',
  'SessionDelete',
  'PermissionRequest',
  'PermissionDenied',
  'StopFailure',
  'TodoCreated',
  'TodoCompleted',
  'InstructionsLoaded',
] as const;
export type HookEventName = (typeof HOOK_EVENT_NAMES)[number];

/** The approval mode as hooks read it. */
export type HookPermissionMode = 'default' | 'plan' | 'auto_edit' | 'auto' | 'yolo';

export function toPermissionMode(mode: ApprovalMode): HookPermissionMode {
  return mode === 'auto-edit' ? 'auto_edit' : mode;
}

/** Asks, over the session's message bus, for the hooks of an event to run. */
export interface HookExecutionRequest {
  type: 'hook-execution-request';
  eventName: string;
  /** The event's own fields; those that all events have are added by the hook system. */
  input: Record<string, unknown>;
  signal?: AbortSignal;
}

export interface HookExecutionResponse {
  type: 'hook-execution-response';
  success: boolean;
  /** What all hooks said together; missing when none said anything. */
  output?: HookOutput;
}

/** What a hook answers. Every member may be missing. */
export interface HookOutput {
  /** False: what the event belongs to is to stop. */
  continue?: boolean;
  stopReason?: string;
  suppressOutput?: boolean;
  systemMessage?: string;
  decision?: 'allow' | 'ask' | 'deny' | 'block';
  reason?: string;
  hookSpecificOutput?: { additionalContext?: string; [field: string]: unknown };
  terminalSequence?: string;
}

/** What all kinds of hook may say about themselves. */
interface HookFields {
  name?: string;
  description?: string;
  /** Milliseconds. */
  timeout?: number;
  /** Shown while the hook runs. */
  statusMessage?: string;
  /** It was written for another program, and knows the tools by the names that they have there. */
  toolNames?: 'claude';
}

export interface CommandHookConfig extends HookFields {
  type: 'command';
  command: string;
  /** `powershell`, or anything else for bash. */
  shell?: string;
  env?: Record<string, string>;
  /** What the author of an extension has named by a variable: another folder in each session. */
  workspacePath?: string;
  /** Runs in the background. Such a hook can't block. */
  async?: boolean;
}

export interface HttpHookConfig extends HookFields {
  type: 'http';
  url: string;
  headers?: Record<string, string>;
  /** The variables that header values may name. */
  allowedEnvVars?: string[];
  /** Runs once in a session. */
  once?: boolean;
}

export interface PromptHookConfig extends HookFields {
  type: 'prompt';
  prompt: string;
}

/** Lives inside the program: no settings file can hold one. */
export interface FunctionHookConfig extends HookFields {
  type: 'function';
  id?: string;
  callback: FunctionHookCallback;
  /** Shown when the hook fails. */
  errorMessage?: string;
  onHookSuccess?: () => void;
}

export type HookConfig = CommandHookConfig | HttpHookConfig | PromptHookConfig | FunctionHookConfig;
export type HookType = HookConfig['type'];

export type FunctionHookCallback = (
  input: HookInput,
  context: FunctionHookContext,
) => Promise<HookOutput | undefined> | HookOutput | undefined;

export interface FunctionHookContext {
  signal?: AbortSignal;
  messages?: readonly Content[];
  toolUseId?: string;
}

/** Where a hook comes from, in the order in which they run. */
export const HOOK_SOURCES = ['user', 'project', 'system', 'extensions', 'session'] as const;
export type HookSource = (typeof HOOK_SOURCES)[number];

/** What a hook is told. The fields of the event follow those that all events have. */
export interface HookInput {
  session_id: string;
  source_type?: string;
  source_id?: string;
  transcript_path: string;
  cwd: string;
  hook_event_name: HookEventName;
  timestamp: string;
  [field: string]: unknown;
}

/** How the run of one hook has ended. */
export interface HookExecutionResult {
  hookConfig: HookConfig;
  eventName: HookEventName;
  success: boolean;
  /** A hook that blocks has done its work, though it is no success. */
  outcome?: 'success' | 'blocking';
  output?: HookOutput;
  /** Present when the hook has judged nothing. */
  error?: Error;
  stdout?: string;
  stderr?: string;
  exitCode?: number;
  /** Milliseconds. */
  duration: number;
}

/** What the user gets to see of hooks. */
export interface HookMessage {
  /** A `status` stands until the next one; an empty text takes it away. */
  type: 'system' | 'info' | 'warning' | 'error' | 'status';
  text: string;
  hookName?: string;
  event?: HookEventName;
  /** From a hook for which the session has not waited: its event may be long past. */
  isLate?: true;
}

export function isHookEventName(name: string): name is HookEventName {
  return HOOK_EVENT_NAMES.some(each => each === name);
}

/** The hook's name for logs and people. */
export function getHookId(hook: HookConfig): string {
  if (hook.name) return hook.name;
  switch (hook.type) {
    case 'command':
      return hook.command || 'unknown-command';
    case 'http':
      return hook.url || 'unknown-url';
    case 'function':
      return hook.id || 'unknown-function';
    case 'prompt':
      return 'prompt-hook';
    default:
      return 'unknown';
  }
}

/** Tells hooks apart that have the same name. */
export function getHookKey(hook: HookConfig): string {
  const value = readValue(hook);
  if (value === undefined) return hook.name || 'unknown';
  return hook.name ? `${hook.name}:${value}` : value;
}

function readValue(hook: HookConfig): string | undefined {
  switch (hook.type) {
    case 'command':
      return hook.command;
    case 'http':
      return hook.url;
    case 'function':
      return hook.id || 'function';
    case 'prompt':
      return hook.prompt;
    default:
      return undefined;
  }
}
