/** What keeps a session from being closed. The agent reports it to the daemon that started it. */
export const ACTIVE_WORK_HOLD_CATEGORIES = [
  ...(['prompt', 'goal', 'cron', 'notification'] as const),
  ...(['agent', 'shell', 'monitor', 'workflow', 'history'] as const),
] as const;

export type ActiveWorkCategory = (typeof ACTIVE_WORK_HOLD_CATEGORIES)[number];

export interface ActiveWorkHold {
  category: ActiveWorkCategory;
  /** Of the turn or task. */
  id: string;
}

export interface ActiveWorkReport {
  v: typeof ACTIVE_WORK_HEARTBEAT_VERSION;
  /** Counts from 1, so that an older report is not taken for news. */
  seq: number;
  /** All sessions that live; one without work has an empty list. */
  sessions: Array<{ sessionId: string; holds: ActiveWorkHold[] }>;
}

export const ACTIVE_WORK_HEARTBEAT_VERSION = 1;
/** One is enough to keep a session, so the rest may be left out. */
export const ACTIVE_WORK_MAX_SESSION_HOLDS = 256;
export const ACTIVE_WORK_MAX_SNAPSHOT_SESSIONS = 256;

/** A daemon may ask for another pace. */
export function clampActiveWorkIntervalMs(raw: unknown): number {
  if (typeof raw !== 'number' || !Number.isFinite(raw)) return 15_000;
  return Math.min(300_000, Math.max(5_000, Math.round(raw)));
}
