/** A piece of a prompt or an answer, as the Agent Client Protocol has them. */
export type ContentBlock = { type: string } & Readonly<Record<string, unknown>>;

export interface PromptRequest {
  prompt: readonly ContentBlock[];
  /** One that the caller has chosen; else the daemon gives it. */
  promptId?: string;
  _meta?: Readonly<Record<string, unknown>>;
}

/** The prompt runs or waits. Its events come behind `lastEventId`. */
export interface AcceptedPrompt {
  promptId: string;
  lastEventId: number;
  eventEpoch?: string;
}

export interface TurnResult {
  /** "end_turn", "cancelled", "max_tokens" … */
  stopReason: string;
  /** From here the session can be branched. */
  branchPoint?: { assistantRecordUuid: string; checkpointUuid: string };
}

export interface PermissionVote {
  outcome: { outcome: 'selected'; optionId: string } | { outcome: 'cancelled' };
  [field: string]: unknown;
}

export interface PendingPrompt {
  promptId: string;
  text: string;
  state: 'queued' | 'running';
  content?: readonly ContentBlock[];
  queuedAt?: number;
  originatorClientId?: string;
}

/** What was said while the agent works. */
export interface MidTurnMessage {
  messageId: string;
  text?: string;
  content?: readonly ContentBlock[];
  [field: string]: unknown;
}

export interface MidTurnMessages {
  messages: MidTurnMessage[];
  /** The agent has them. */
  settledMessageIds?: string[];
  /** They have become prompts of their own. */
  promotedMessageIds?: string[];
  [field: string]: unknown;
}
