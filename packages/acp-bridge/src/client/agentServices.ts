import type { LiveTaskToolName } from '../protocol/bridgeOptions.ts';
import type { ChannelDeliveryRequest } from './channelDelivery.ts';
import type { SubSessionRequest } from './subSessionRequest.ts';

/** What the daemon does for its agents. They are offered only what is there. */
export interface AgentServices {
  /** Decides on each tool call of a session. */
  toolGuard?: (call: GuardedToolCall) => Promise<unknown>;
  channelDelivery?: (request: ChannelDeliveryRequest) => Promise<unknown>;
  /** Starts another session for the model of the caller. */
  createSubSession?: (callerSessionId: string, request: SubSessionRequest) => Promise<object>;
  createScheduledTask?: (callerSessionId: string, task: unknown) => Promise<unknown>;
  /** Hands a message to a tool server that a client hosts, and gives its answer. */
  clientMcpMessage?: (message: ClientMcpMessage) => Promise<unknown>;
  /** Each member is there while a spoken call has a use for it. */
  live?: LiveHandlers;
}

export interface GuardedToolCall {
  callId: string;
  toolName: string;
  args: Record<string, unknown>;
  signal: AbortSignal;
  /** The folder that the daemon has given the session. */
  effectiveCwd: string;
  promptId?: string;
  workingDirectory?: string;
}

export interface ClientMcpMessage {
  server: string;
  payload: unknown;
  sessionId?: string;
}

export interface LiveHandlers {
  captureScreenContext?: (callerSessionId: string) => Promise<unknown>;
  runTaskTool?: (
    callerSessionId: string,
    name: LiveTaskToolName,
    args: Record<string, unknown>,
  ) => Promise<unknown>;
  speakToUser?: (callerSessionId: string, message: string) => Promise<void>;
}
