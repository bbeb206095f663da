import { keepForSession } from '../../config/sessionState.ts';
import type { FileHistorySnapshot } from '../fileHistory/snapshots.ts';

/** What a resumed session still has to get back. */
export interface RestoreState {
  sessionRestoreRuntime: SessionRestoreRuntime | undefined;
  /** Prepared by a host that loads only what it shows. */
  pendingSessionRestoreProjection: object | undefined;
  restoredFileHistory: boolean;
  goalRestoreActivation: (() => unknown) | undefined;
  rejectGoalRestoreActivation: ((reason: Error) => void) | undefined;
  pendingRecoveredAgentsNotice: string | undefined;
}

export interface SessionRestoreRuntime {
  fileHistorySnapshots?: readonly FileHistorySnapshot[];
  attributionSnapshot?: object;
}

export const restoreOf = keepForSession<RestoreState>(() => ({
  sessionRestoreRuntime: undefined,
  pendingSessionRestoreProjection: undefined,
  restoredFileHistory: false,
  goalRestoreActivation: undefined,
  rejectGoalRestoreActivation: undefined,
  pendingRecoveredAgentsNotice: undefined,
}));
