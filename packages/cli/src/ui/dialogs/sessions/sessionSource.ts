import type { ResumedSessionData } from '@tarn-code/core/sessions/records/chatRecord';

/** What the picker shows of a session and searches in. */
export interface SessionEntry {
  sessionId: string;
  customTitle?: string;
  /** The first prompt. */
  prompt?: string;
  goalObjective?: string;
  gitBranch?: string | null;
  /** Who made it. */
  sourceType?: string;
  /** When it was last written, in milliseconds. */
  mtime: number;
}

/** What the picker needs of the session store. */
export interface SessionSource {
  listSessions(options: { size: number; cursor?: number }): Promise<{
    items: readonly SessionEntry[];
    hasMore: boolean;
    nextCursor?: number;
  }>;
  loadSession(
    sessionId: string,
  ): Promise<Pick<ResumedSessionData, 'conversation' | 'historyGaps'> | undefined>;
}
