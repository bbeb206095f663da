import type { PendingPrompt, PromptTerminal } from './pendingPrompt.ts';

/** Keeps on the disk which prompts have begun and how they have ended. */
export interface PromptLedger {
  noteInFlight(sessionId: string, promptId: string): void;
  /** Ends the prompts that a daemon before this one has left behind, and gives their ids. */
  settleInterrupted(sessionId: string): readonly string[];
  noteTerminal(sessionId: string, prompt: PendingPrompt, terminal: PromptTerminal): void;
}
