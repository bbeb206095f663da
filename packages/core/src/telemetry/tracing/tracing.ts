/** The border between the work and its traces. While telemetry is off, the work runs and nothing else. */
import type { ConversationEvent } from '../../engine/conversation/conversation.ts';
import type { TelemetryConfig } from '../telemetryConfig.ts';

export interface InteractionOptions {
  promptId: string;
  /** "userQuery", "acp_prompt" of an editor, or what has opened a turn by itself. */
  messageType: string;
  model: string;
  /** Only exported when the user wants that. */
  prompt?: string;
}

export interface InteractionConfig extends TelemetryConfig {
  getTelemetryUserId(): string | undefined;
  getApprovalMode(): string;
  getJsonSchema?(): unknown;
}

/** Told of all that happens in a conversation, so that its answer can be exported. */
export type ObserveConversation = (event: ConversationEvent) => void;

/** As other programs hand it on. */
export interface W3cTraceContext {
  traceparent?: string | undefined;
  tracestate?: string | undefined;
}

export interface DaemonOperation {
  name: string;
  sessionId: string;
  attributes?: Record<string, string>;
  /** The request on whose behalf it runs. */
  parent?: W3cTraceContext | undefined;
}

export interface Tracing {
  /** One prompt with all that it leads to; for an agent, its task. */
  runInInteractionSpan<Result extends { reason: string }>(
    config: InteractionConfig,
    options: InteractionOptions,
    run: (observe?: ObserveConversation) => Promise<Result>,
  ): Promise<Result>;
  /** The hooks of one event. Those around tools have spans of the scheduler. */
  runInHookSpan<Result extends { success: boolean }>(
    event: string,
    run: () => Promise<Result>,
  ): Promise<Result>;
  /** What another program has asked for, as a part of that one's trace. */
  runInDaemonSpan<Result>(operation: DaemonOperation, run: () => Promise<Result>): Promise<Result>;
}

export function setTracing(value: Tracing | undefined): void {
  installed = value;
}

let installed: Tracing | undefined;

export function runInInteractionSpan<Result extends { reason: string }>(
  config: InteractionConfig,
  options: () => InteractionOptions,
  run: (observe?: ObserveConversation) => Promise<Result>,
): Promise<Result> {
  return installed ? installed.runInInteractionSpan(config, options(), run) : run();
}

export function runInHookSpan<Result extends { success: boolean }>(
  event: string,
  run: () => Promise<Result>,
): Promise<Result> {
  return installed ? installed.runInHookSpan(event, run) : run();
}

export function runInDaemonSpan<Result>(
  operation: DaemonOperation,
  run: () => Promise<Result>,
): Promise<Result> {
  return installed ? installed.runInDaemonSpan(operation, run) : run();
}
