import type { PendingPrompt, PromptTerminal } from './pendingPrompt.ts';

/** Keeps on the disk which prompts have begun and how they have ended. */
export interface PromptLedger {
  noteInFlight(sessionId: string, promptId: string): void;
  noteTerminal(sessionId: string, prompt: PendingPrompt, terminal: PromptTerminal): void;
}
