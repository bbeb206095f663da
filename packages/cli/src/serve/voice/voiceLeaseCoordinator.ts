import { ServeError, WorkspaceDrainingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

export type VoiceLeaseEnd = 'daemon_shutdown' | 'trust_reconfigured' | 'workspace_removed';

/** Why a dictation has to end although somebody still speaks. */
export class VoiceLeaseAbortError extends Error {
  override readonly name = 'VoiceLeaseAbortError';
  readonly kind: VoiceLeaseEnd;

  constructor(kind: VoiceLeaseEnd) {
    super(CLOSE_REASONS[kind]);
    this.kind = kind;
  }
}

const CLOSE_REASONS: Readonly<Record<VoiceLeaseEnd, string>> = {
  daemon_shutdown: 'Server shutting down',
  trust_reconfigured: 'Workspace trust reconfigured',
  workspace_removed: 'Workspace removed',
};

export function voiceLeaseCloseReason({ reason }: AbortSignal): string {
  return reason instanceof VoiceLeaseAbortError ? reason.message : CLOSE_REASONS.workspace_removed;
}

/** A place for one dictation. */
export interface VoiceLease {
  /** Fires when the dictation has to end. */
  signal: AbortSignal;
  /** Does nothing the second time. */
  release: () => void;
}

export class VoiceCapacityError extends ServeError {
  override readonly name = 'VoiceCapacityError';
  constructor() {
    super('Too many voice sessions in progress; try again shortly.', {
      status: 503,
      code: 'voice_capacity_exceeded',
      retryAfterSeconds: 5,
    });
  }
}

type VoiceWorkspace = Pick<WorkspaceRuntime, 'workspaceId' | 'workspaceCwd'>;

/** Dictations are few: each holds a connection to a service, and minutes of sound. */
export class VoiceLeaseCoordinator {
  private readonly leases = new Map<VoiceLease, { workspaceId: string; end: AbortController }>();
  private readonly draining = new Set<string>();

  acquire({ workspaceId, workspaceCwd }: VoiceWorkspace): VoiceLease {
    if (this.draining.has(workspaceId)) throw new WorkspaceDrainingError(workspaceCwd);
    if (
      this.leases.size >= MAX_DICTATIONS ||
      this.getWorkspaceActivity(workspaceId) >= MAX_WORKSPACE_DICTATIONS
    ) {
      throw new VoiceCapacityError();
    }
    const end = new AbortController();
    const lease: VoiceLease = {
      signal: end.signal,
      release: () => void this.leases.delete(lease),
    };
    this.leases.set(lease, { workspaceId, end });
    return lease;
  }

  beginWorkspaceDrain(workspaceId: string): void {
    this.draining.add(workspaceId);
  }

  cancelWorkspaceDrain(workspaceId: string): void {
    this.draining.delete(workspaceId);
  }

  getWorkspaceActivity(workspaceId: string): number {
    return [...this.leases.values()].filter(each => each.workspaceId === workspaceId).length;
  }

  /** Either it is gone, or it goes on with other rights. */
  endWorkspace(workspaceId: string): void {
    const isRemoved = this.draining.delete(workspaceId);
    this.revoke(isRemoved ? 'workspace_removed' : 'trust_reconfigured', workspaceId);
  }

  /** Ends the dictations of a workspace, or all. */
  revoke(kind: VoiceLeaseEnd, workspaceId?: string): void {
    for (const [lease, { workspaceId: owner, end }] of [...this.leases]) {
      if (workspaceId !== undefined && owner !== workspaceId) continue;
      end.abort(new VoiceLeaseAbortError(kind));
      lease.release();
    }
  }
}

export const voiceLeases = hostedService(
  'dictations',
  (_daemon: ServeDaemon) => new VoiceLeaseCoordinator(),
  leases => leases.revoke('daemon_shutdown'),
);

const MAX_DICTATIONS = 4;
const MAX_WORKSPACE_DICTATIONS = 2;
