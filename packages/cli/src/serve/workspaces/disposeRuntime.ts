import { withTimeLimit } from '@tarn-code/core/utils/async/timeLimit';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { DaemonLog } from '../log/daemonLog.ts';
import { endHostedServices } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from './workspaceRuntime.ts';

export type DisposalReason = 'trust_reconfigured' | 'workspace_removed' | 'daemon_shutdown';

/**
 * What clients read as the end of their sessions. After "workspace_changed" they open them again when the
 * user goes on. At the end of the daemon they are told nothing, and look for its successor.
 */
const CLOSE_REASONS: Readonly<Record<DisposalReason, string | undefined>> = {
  trust_reconfigured: 'workspace_changed',
  workspace_removed: 'workspace_removed',
  daemon_shutdown: undefined,
};

/** Ends all that a runtime has. What fails or takes too long is logged, and keeps nothing else from its end. */
export async function disposeRuntime(
  { log }: { log: DaemonLog },
  runtime: WorkspaceRuntime,
  reason: DisposalReason,
): Promise<void> {
  const { bridge, workspaceCwd, generationGuard } = runtime;
  generationGuard.close();
  const noteFailure = (name: string, error: unknown) =>
    log.error(`${name} did not end: ${getErrorMessage(error)}`);
  const end = async (name: string, work: Promise<unknown>, limitMs: number) => {
    const makeError = () => new Error(`Given up after ${limitMs} ms.`);
    await withTimeLimit(work, limitMs, makeError).catch(error => noteFailure(name, error));
  };
  const closeReason = CLOSE_REASONS[reason];
  const shutdown = bridge.shutdown({
    timeoutMs: BRIDGE_LIMIT_MS,
    ...(closeReason !== undefined && { closeReason }),
  });
  // The bridge keeps to its limit by ending agents by force, for which it needs a moment.
  await end(workspaceCwd, shutdown, BRIDGE_LIMIT_MS + GRACE_MS);
  await end('services', endHostedServices(runtime, noteFailure), SERVICES_LIMIT_MS);
}

const BRIDGE_LIMIT_MS = 10_000;
const GRACE_MS = 2_000;
const SERVICES_LIMIT_MS = 5_000;
