/** What rooms that know no agents read of the work in the background. */
export interface BackgroundTaskList {
  getAll(): ReadonlyArray<{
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
