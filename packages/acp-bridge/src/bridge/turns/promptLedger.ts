import type { PendingPrompt, PromptTerminal } from './pendingPrompt.ts';

export interface RecalledPrompt {
  promptId: string;
  /** "interrupted": it was cut off together with its daemon. */
  outcome: 'completed' | 'cancelled' | 'error' | 'interrupted';
  endedAt: number;
  stopReason?: string | undefined;
  /** Of an error. */
  code?: string | undefined;
}

/** Keeps on the disk which prompts were accepted and how they have ended. */
export interface PromptLedger {
  noteInFlight(sessionId: string, promptId: string): void;
  /**
   * How the newest prompts of a stored session have ended, oldest first. Those that a daemon before this one
   * has left behind end here.
   */
  recallEnded(sessionId: string): readonly RecalledPrompt[];
  noteTerminal(sessionId: string, prompt: PendingPrompt, terminal: PromptTerminal): void;
}
