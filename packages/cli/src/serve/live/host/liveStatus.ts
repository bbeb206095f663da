import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { LiveBlocker } from './blockers.ts';
import type { HostHello } from './hostFrames.ts';

export type LiveMode = 'resume' | 'new';
/** What the voice model is doing for the user. */
export type TalkState = 'listening' | 'thinking' | 'speaking';

/** A session that the agent of the call has started. */
export interface LiveWorker {
  workspaceCwd: string;
  workspaceId: string;
  sessionId: string;
}

/** A question of the agent. It is answered on a screen, never by speech. */
export interface LivePermission {
  sessionId: string;
  requestId: string;
  title: string;
}

/** How things stand, for clients. */
export interface LiveStatus {
  v: 1;
  /** A call can be started, or goes on. */
  available: boolean;
  state: 'idle' | 'starting' | 'stopping' | TalkState;
  shortcut: string;
  blocker?: LiveBlocker;
  /** Why nothing can be started, or why the last call has ended. */
  message?: string;
  callId?: string;
  /** In which session it stands what was said. */
  sessionId?: string;
  inputMuted?: boolean;
  outputMuted?: boolean;
  caption?: string;
  statusText?: string;
  pendingPermission?: LivePermission;
  workers?: readonly LiveWorker[];
  requirements?: Pick<HostHello, 'permissions' | 'selfChecks'>;
  host?: { version: string };
}

export type HostStatus = Omit<LiveStatus, 'sessionId' | 'workers'>;

/** The host learns no more than it shows. */
export function projectStatusForHost(status: LiveStatus): HostStatus {
  const { sessionId: _session, workers: _workers, ...shown } = status;
  return shown;
}

export class LiveUnavailableError extends ServeError {
  override readonly name = 'LiveUnavailableError';
  readonly liveStatus: LiveStatus;

  constructor(liveStatus: LiveStatus) {
    const message = liveStatus.message ?? 'Live Voice is not available.';
    super(message, { status: 503, code: 'live_unavailable', fields: { status: liveStatus } });
    this.liveStatus = liveStatus;
  }
}
