import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import type { PermissionResponse, SessionOptions } from '../channelBridge.ts';

export interface DaemonSessionRequest extends SessionOptions {
  cwd: string;
  /** A stored session to go on with. */
  sessionId?: string;
}

/** What the bridge needs of a session of a daemon. The program makes it with its client library. */
export interface DaemonSession {
  readonly sessionId: string;
  /** What happens in it, for as long as it lives. A lost connection is made again. */
  events(signal: AbortSignal): AsyncIterable<DaemonEventEnvelope>;
  /** Completes when the turn has ended. Cancelling the signal withdraws the prompt. */
  prompt(prompt: DaemonPrompt, signal: AbortSignal): Promise<{ stopReason: string }>;
  /** The whole text of a turn that has ended. */
  getAnswer(promptId: string): Promise<string | undefined>;
  /** Ends the turn of this prompt and of no other one. False when there is none any more. */
  withdraw(promptId: string): Promise<boolean>;
  respondToPermission(requestId: string, response: PermissionResponse): Promise<boolean>;
  /** Gives the daemon a picture, and what stands for it in a prompt. */
  upload(bytes: Uint8Array<ArrayBuffer>, name: string, mimeType: string): Promise<object>;
  ask(question: string, signal?: AbortSignal): Promise<string | undefined>;
  /** Leaves it. The daemon closes a session in which nothing goes on. */
  release(): Promise<void>;
}

export interface DaemonPrompt {
  promptId: string;
  content: readonly object[];
  /** What people who watch the session see. */
  displayText?: string;
}
