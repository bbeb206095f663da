/** What an agent tells of its work, for transcripts, displays and the front end that answers its questions. */
import type { RetryInfo } from '../../engine/client/turnEvents.ts';
import type { Part } from '../../engine/content/contentTypes.ts';
import type { BoundaryArtifact } from '../../engine/content/resultBoundaryDiagnostics.ts';
import type { UsageMetadata } from '../../engine/contentGenerator/contentGenerator.ts';
import type { WaitingToolCall } from '../../engine/scheduler/toolCallRecords.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { LoopType } from '../../telemetry/events/toolEvents.ts';
import type {
  ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
  ToolConfirmationPayload,
  ToolResultDisplay,
} from '../../tools/base/toolTypes.ts';
import type { AgentStatus } from './agentStatus.ts';

export type AgentTerminateMode =
  'GOAL' | 'MAX_TURNS' | 'TIMEOUT' | 'ERROR' | 'LOOP_DETECTED' | 'CANCELLED' | 'SHUTDOWN';

/** Comes with each event. */
interface EventFrame {
  subagentId: string;
  /** Milliseconds since 1970. */
  timestamp: number;
}

export interface WaitingApprovalEvent extends EventFrame {
  callId: string;
  name: string;
  args: Record<string, unknown>;
  confirmationDetails: ToolCallConfirmationDetails;
  respond: (outcome: ToolConfirmationOutcome, payload?: ToolConfirmationPayload) => Promise<void>;
  /** The same as front ends know it. */
  call: WaitingToolCall;
}

export interface AgentEvents {
  start: EventFrame & { name: string };
  finish: EventFrame & {
    terminateMode: AgentTerminateMode;
    finalText: string;
    loopType?: LoopType;
    /** Why the agent did not finish. */
    message?: string;
  };
  error: EventFrame & { error: string };
  /** A call starts, or is refused before it runs. */
  tool_call: EventFrame & {
    round: number;
    callId: string;
    name: string;
    args: Record<string, unknown>;
    /** One line, or why the call is refused. */
    description: string;
    isOutputMarkdown: boolean;
  };
  tool_result: EventFrame & {
    round: number;
    callId: string;
    name: string;
    success: boolean;
    error?: string;
    isDenied?: true;
    /** They go back to the model. */
    responseParts: readonly Part[];
    resultDisplay: ToolResultDisplay | undefined;
    /** While the diagnostics of results are on. */
    boundaryArtifact?: BoundaryArtifact;
    durationMs: number;
  };
  tool_waiting_approval: WaitingApprovalEvent;
  /** The question was answered, or the call is gone. */
  tool_approval_settled: EventFrame & { callId: string };
  tool_output_update: EventFrame & { callId: string; output: ToolResultDisplay };
  /** All calls of an answer have their responses. */
  tool_responses_finalized: EventFrame & { round: number; responseParts: readonly Part[] };
  /** An answer of the model is complete. */
  round_text: EventFrame & {
    round: number;
    text: string;
    parts: readonly Part[];
    /** As the provider counts them, if it does. */
    tokens?: UsageMetadata;
  };
  /** The provider has refused the request, and is asked again later. */
  request_delayed: EventFrame & { retryInfo: RetryInfo };
  stream_text: EventFrame & { round: number; text: string; thought: boolean };
  usage: EventFrame & {
    round: number;
    inputTokens: number;
    outputTokens: number;
    thoughtTokens: number;
    cachedTokens: number;
    totalTokens: number;
  };
  /** A message has reached the agent while it works. */
  external_message: EventFrame & { kind: string; text: string };
  status_change: {
    agentId: string;
    previousStatus: AgentStatus;
    newStatus: AgentStatus;
    roundCancelledByUser?: true;
    timestamp: number;
  };
}

export type AgentEventName = keyof AgentEvents;
export type AgentListener<Name extends AgentEventName> = (payload: AgentEvents[Name]) => void;

/** Delivers at once, in the order in which the listeners came. */
export class AgentEventEmitter {
  private readonly listeners: { [Name in AgentEventName]?: Array<AgentListener<Name>> } = {};

  /** Gives a function that takes the listener away. */
  on<Name extends AgentEventName>(event: Name, listener: AgentListener<Name>): () => void {
    this.setListeners(event, [...this.rawListeners(event), listener]);
    return () => this.off(event, listener);
  }

  off<Name extends AgentEventName>(event: Name, listener: AgentListener<Name>): void {
    this.setListeners(
      event,
      this.rawListeners(event).filter(other => other !== listener),
    );
  }

  /** Those of this moment. */
  rawListeners<Name extends AgentEventName>(event: Name): ReadonlyArray<AgentListener<Name>> {
    return this.listeners[event] ?? [];
  }

  emit<Name extends AgentEventName>(event: Name, payload: AgentEvents[Name]): void {
    for (const listener of this.rawListeners(event)) {
      try {
        listener(payload);
      } catch (error) {
        // A listener that fails must not stop the agent.
        logger.error(`A listener for ${event} failed:`, error);
      }
    }
  }

  private setListeners<Name extends AgentEventName>(
    event: Name,
    listeners: Array<AgentListener<Name>>,
  ): void {
    const table: { [Key in Name]?: Array<AgentListener<Key>> } = this.listeners;
    table[event] = listeners;
  }
}

const logger = createDebugLogger('AGENT_EVENTS');
