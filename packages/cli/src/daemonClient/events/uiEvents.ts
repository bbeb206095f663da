import type { UiEventBase } from './baseFields.ts';
import type { deviceFlowEvents } from './deviceFlowEvents.ts';
import type { mcpEvents } from './mcpEvents.ts';
import type { shapedSessionEvents } from './sessionEvents.ts';
import type { Normalize } from './shapedEvents.ts';
import type { workspaceEvents } from './workspaceEvents.ts';

/** What a program that shows a session works with. It never sees the daemon's own events. */
export type DaemonUiEvent =
  | TextDeltaEvent
  | UserAttachmentEvent
  | AssistantUsageEvent
  | ToolUpdateEvent
  | ToolDiscardedEvent
  | ShellOutputEvent
  | PermissionRequestEvent
  | PermissionResolvedEvent
  | TurnCompletedEvent
  | TurnFailedEvent
  | PromptCancelledEvent
  | SessionFactEvent
  | DebugEvent
  | EventOf<typeof shapedSessionEvents>
  | EventOf<typeof workspaceEvents>
  | EventOf<typeof mcpEvents>
  | EventOf<typeof deviceFlowEvents>;

/** The events that a table of normalisers gives. */
type EventOf<Table> = Table[keyof Table] extends Normalize<infer Event> ? Event : never;

export interface TextDeltaEvent extends UiEventBase {
  type: 'user.text.delta' | 'assistant.text.delta' | 'thought.text.delta';
  text: string;
  /** The call of the subagent that speaks. */
  parentToolCallId?: string;
  meta?: Readonly<Record<string, unknown>>;
}

/** A picture or a file beside the words of the user. */
export interface UserAttachmentEvent extends UiEventBase {
  type: 'user.attachment';
  attachment: { type: string } & Readonly<Record<string, unknown>>;
  meta?: Readonly<Record<string, unknown>>;
}

export interface TokenUsage {
  inputTokens: number;
  outputTokens: number;
  cachedTokens?: number;
}

export interface AssistantUsageEvent extends UiEventBase {
  type: 'assistant.usage';
  usage: TokenUsage;
  parentToolCallId?: string;
}

/** What is new about a call. What is missing has not changed. */
export interface ToolUpdateEvent extends UiEventBase {
  type: 'tool.update';
  toolCallId: string;
  status?: string;
  title?: string;
  toolName?: string;
  toolKind?: string;
  content?: unknown;
  locations?: unknown;
  rawInput?: unknown;
  rawOutput?: unknown;
  parentToolCallId?: string;
  provenance?: 'builtin' | 'mcp' | 'subagent';
  serverId?: string;
  /** What draws an interface in the place of a text, as the tool has given it. */
  a2uiCommands?: unknown;
  /** The latest lines of a command that still runs. */
  progress?: string;
}

/** The model had begun to write a call, and has thought better of it. */
export interface ToolDiscardedEvent extends UiEventBase {
  type: 'tool.discarded';
  toolCallId: string;
}

export interface ShellOutputEvent extends UiEventBase {
  type: 'shell.output';
  text: string;
  stream?: string;
}

export interface PermissionOption {
  optionId: string;
  label: string;
  description?: string;
  raw: Readonly<Record<string, unknown>>;
}

export interface PermissionRequestEvent extends UiEventBase {
  type: 'permission.request';
  requestId: string;
  sessionId?: string;
  title: string;
  options: PermissionOption[];
  toolCall?: unknown;
}

export interface PermissionResolvedEvent extends UiEventBase {
  type: 'permission.resolved';
  requestId: string;
  /** "selected:proceed_once", "cancelled" */
  outcome: string;
  voterClientId?: string;
}

export interface TurnCompletedEvent extends UiEventBase {
  type: 'turn.completed';
  stopReason: string;
  /** The prompt was withdrawn while another one was in its turn. */
  neverRan?: boolean;
  /** Behind it, the session can be branched. */
  answerRecordId?: string;
}

export interface TurnFailedEvent extends UiEventBase {
  type: 'turn.failed';
  code?: string;
  message: string;
}

export interface PromptCancelledEvent extends UiEventBase {
  type: 'prompt.cancelled';
  reason?: string;
}

/** How something stands: commands, mode, options, waiting prompts. It draws nothing by itself. */
export interface SessionFactEvent extends UiEventBase {
  type: 'session.fact';
  /** The type of the daemon's event, or the kind of the agent's update. */
  fact: string;
  data: unknown;
}

/** Something that this version doesn't understand. */
export interface DebugEvent extends UiEventBase {
  type: 'debug';
  debugReason: string;
  text: string;
}
