/** What a daemon and the process that holds its chats say to each other. */
import type { ChannelWebhookTask } from '@tarn-code/channel-base/webhooks/webhookPrompt';
import type { ChannelStatus } from '../host/channelStatus.ts';

/** Each is answered by a `result` with its id. */
export type WorkerRequest =
  | { type: 'channel_loop_mcp_message'; sessionId: string; payload: object }
  | { type: 'channel_delivery'; delivery: WorkerDelivery }
  | { type: 'channel_webhook_task'; task: ChannelWebhookTask };

export type WorkerOrder =
  | (WorkerRequest & { id: string })
  /** The session has them, or can't have them. */
  | { type: 'loop_tools_settled'; sessionId: string };

/** A text for somebody in a chat. */
export interface WorkerDelivery {
  /** One that comes again is sent once. */
  deliveryId: string;
  target: { channelName: string; type: 'user' | 'chat'; id: string };
  text: string;
}

export type WorkerReport =
  | { type: 'startup_failures'; failures: StartupFailure[] }
  | { type: 'ready'; pid: number; channels: string[]; requestedChannels: string[] }
  /** How each channel is. */
  | { type: 'heartbeat'; channels: Record<string, ChannelStatus> }
  | { type: 'result'; id: string; value?: unknown; error?: { code?: string; message: string } }
  /** The agent shall have the tools for loops in this session. */
  | { type: 'loop_tools'; sessionId: string };

export interface StartupFailure {
  channel: string;
  message: string;
}

export const CHANNEL_WORKER_HEARTBEAT_INTERVAL_MS = 15_000;
