/*
 * Keeps count of the sessions admitted per workspace and refuses new ones once the total reaches
 * the limit or the workspace is draining. A caller admits first, makes the session and later calls
 * the function it was given to free the place.
 */
import { ServeError, WorkspaceDrainingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import { hostedService } from '../../services/hostedService.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { deriveDefaultMaxTotalSessions } from './memoryBudget.ts';

/** Sessions of all workspaces. They count from the request on, so many at once can't pass the limit. */
export class TotalSessionAdmissionController {
  /**
   * Workspaces without sessions have no entry; a count that falls to zero is removed.
   */
  private readonly admitted = new Map<string, number>();
  private readonly draining = new Set<string>();
  private readonly getLimit: () => number | undefined;

  constructor(getLimit: () => number | undefined) {
    this.getLimit = getLimit;
  }

  /** Fails when there is no room. Gives what frees the place, when the session has ended or never began. */
  admit(workspaceCwd: string): () => void {
    if (this.draining.has(workspaceCwd)) throw new WorkspaceDrainingError(workspaceCwd);
    const { limit, total } = this;
    // Check and increment run without an await between them, so two requests can't both take the
    // last place.
    if (limit !== undefined && total >= limit) throw new TotalSessionLimitExceededError(limit);
    this.change(workspaceCwd, 1);
    // To be called once per session: each call subtracts one, so a second would free the place of
    // another session.
    return () => this.change(workspaceCwd, -1);
  }

  get limit(): number | undefined {
    return this.getLimit();
  }

  get total(): number {
    return [...this.admitted.values()].reduce((sum, count) => sum + count, 0);
  }

  beginWorkspaceDrain(workspaceCwd: string): void {
    // Stops new admissions only; sessions already admitted keep their places until released.
    this.draining.add(workspaceCwd);
  }

  cancelWorkspaceDrain(workspaceCwd: string): void {
    this.draining.delete(workspaceCwd);
  }

  isDraining(workspaceCwd: string): boolean {
    return this.draining.has(workspaceCwd);
  }

  /** `inFlight`: those that are being made or restored. */
  snapshotForWorkspace({ workspaceCwd, bridge }: WorkspaceRuntime): { inFlight: number } {
    const admitted = this.admitted.get(workspaceCwd) ?? 0;
    // Three admitted with two known to the bridge leaves one in flight. The floor of zero covers a
    // bridge that counts more than were admitted here.
    return { inFlight: Math.max(0, admitted - bridge.sessionCount) };
  }

  private change(workspaceCwd: string, difference: number): void {
    const count = (this.admitted.get(workspaceCwd) ?? 0) + difference;
    if (count > 0) this.admitted.set(workspaceCwd, count);
    else this.admitted.delete(workspaceCwd);
  }
}

/**
 * The limit is worked out at each admission. With neither option set, two workspaces give 40 and a
 * third raises it to 60.
 */
export const totalSessionAdmission = hostedService(
  'places of sessions',
  ({ options, registry }: ServeDaemon) =>
    new TotalSessionAdmissionController(
      () =>
        options.maxTotalSessions ??
        deriveDefaultMaxTotalSessions(options.maxSessions, registry.listEntries().length),
    ),
);

export class TotalSessionLimitExceededError extends ServeError {
  override readonly name = 'TotalSessionLimitExceededError';

  constructor(limit: number) {
    super(
      `All workspaces together already have ${limit} open sessions. Close one of them, or start the daemon with a higher --max-total-sessions.`,
      { status: 429, code: 'total_session_limit', fields: { limit } },
    );
  }
}
