/**
 * What the rest of the system asks of services that no folder makes yet. Each record goes when its
 * folder comes: the row in `sessionServices.ts` then names the real class.
 */

/** Work that goes on beside the conversation and ends with the session. */
export interface BackgroundRegistry {
  abortAll(): void | Promise<void>;
  /** Whether a task that was ended still has something to write down. */
  hasUnfinalizedTasks?(): boolean;
  getAll?(): ReadonlyArray<{
    id: string;
    status: string;
    subagentType?: string;
    /** Milliseconds since 1970. */
    startTime: number;
    description: string;
    /** `agent` for a subagent. */
    kind?: string;
    /** False while the call that started it is waited for. */
    isBackgrounded?: boolean;
  }>;
}
