/** A prompt that was admitted and has not ended yet. */
export interface PendingPrompt {
  readonly promptId: string;
  /** What clients show of it. */
  readonly text: string;
  /** The pictures and files that came with it. */
  readonly content?: unknown[];
  readonly queuedAt: number;
  startedAt?: number;
  state: 'queued' | 'running';
  readonly originatorClientId?: string;
  readonly abortController: AbortController;
  /** A client has withdrawn it while it ran. */
  removed: boolean;
  /** Its end was told; nothing may tell another one. */
  terminalPublished: boolean;
}

/** What a user says while the agent works. */
export interface MidTurnMessage {
  readonly messageId: string;
  readonly text: string;
  readonly content?: unknown[];
  readonly originatorClientId?: string;
  readonly isByAgent?: boolean;
}

export type PromptTerminal =
  | { kind: 'complete'; result: PromptResult }
  /** `neverRan`: it was withdrawn while it waited, and another prompt may be in its turn. */
  | { kind: 'cancelled'; neverRan?: boolean }
  /** `_meta`: what the agent adds, as in `PromptResult`. */
  | { kind: 'error'; error: { code?: string; message: string }; _meta?: unknown };

/** The agent's answer to a prompt. */
export interface PromptResult {
  stopReason?: string;
  _meta?: Record<string, unknown> | null;
}
