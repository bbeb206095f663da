/*
 * Replaces or removes the runtime of a registered workspace while the daemon goes on. The state of
 * the registry entry serves as the lock: both operations check it and change it before their first
 * `await`, so a second call finds it changed and is refused. Both end a runtime through
 * `endForGood`, which calls the followers before and after the disposal. A removal first lets
 * running work come to rest and can still be called off; a replacement doesn't wait, so its caller
 * has to choose the moment.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { ServeError, WorkspaceDrainingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { workspaceRuntimeRemoval } from '../runner/runtimeHooks.ts';
import { createPublishedRuntime } from '../runner/runtimePublication.ts';
import { type DisposalReason, disposeRuntime } from './disposeRuntime.ts';
import type { WorkspaceRegistryEntry } from './workspaceRegistry.ts';
import { WorkspaceRuntimeUnavailableError } from './workspaceResolvers.ts';
import type { WorkspaceRuntime } from './workspaceRuntime.ts';

/** A new runtime for the same workspace. When none can be built, the next change of the policy tries again. */
export async function replaceRuntime(
  daemon: ServeDaemon,
  entry: WorkspaceRegistryEntry,
): Promise<void> {
  const { registry, lifecycle, log } = daemon;
  const { workspaceCwd, current } = entry;
  // This is the one error that reaches the caller. Failures after it are kept in the entry and
  // logged.
  assertState(entry, 'active', 'blocked');
  entry.state = 'transitioning';
  try {
    // The former runtime ends before the next is built, so the two never serve the workspace
    // together. A blocked entry may have none.
    if (current) await endForGood(daemon, current.runtime, 'trust_reconfigured');
    entry.current = undefined;
    const provenance = entry.primary ? 'boot' : 'registered';
    const { runtime, policyRevision } = await createPublishedRuntime(daemon, {
      workspaceCwd,
      provenance,
    });
    // The daemon may have begun to shut down during the build. The new runtime is then ended and
    // not activated. `return await` keeps a failure of that inside this `try`.
    if (lifecycle.isSealed) return await disposeRuntime(daemon, runtime, 'daemon_shutdown');
    registry.activateReplacementRuntime(entry, runtime, policyRevision);
    log.info('workspace restarted', { workspaceCwd, trusted: runtime.trusted });
    await workspaceRuntimeRemoval.runtimeAdded(daemon, runtime);
  } catch (error) {
    // If the build failed, `current` is already empty, so `removeWorkspace` can take the entry out
    // without a drain.
    entry.state = 'blocked';
    entry.applyError = error instanceof Error ? error : new Error(String(error));
    log.error(`the workspace could not be restarted: ${getErrorMessage(error)}`, {
      workspaceCwd,
      error,
    });
  }
}

/**
 * Takes a workspace out while the others work on. What runs in it may come to its end first, unless it is
 * ended by `force`. When that takes too long, the workspace stays as it was.
 */
export async function removeWorkspace(
  daemon: ServeDaemon,
  entry: WorkspaceRegistryEntry,
  { force = false, drainLimitMs = DRAIN_LIMIT_MS }: { force?: boolean; drainLimitMs?: number } = {},
): Promise<void> {
  const { registry, log } = daemon;
  const { workspaceCwd, current } = entry;
  if (entry.primary) throw new WorkspaceNotRemovableError(workspaceCwd);
  // Asked before the general check, so that a second removal gets an error that says what is going
  // on.
  if (entry.state === 'draining') throw new WorkspaceDrainingError(workspaceCwd);
  assertState(entry, 'active', 'blocked');
  // Without a runtime there is nothing to drain or to end.
  if (!current) return registry.remove(entry);
  const { runtime } = current;
  entry.state = 'draining';
  await workspaceRuntimeRemoval.beginDrain(daemon, runtime);
  if (!force) {
    const activity = await waitForRest(daemon, runtime, drainLimitMs);
    if (activity) {
      // The followers take up their work again before the entry counts as active.
      await workspaceRuntimeRemoval.cancelDrain(daemon, runtime);
      entry.state = 'active';
      throw new WorkspaceBusyError(workspaceCwd, activity);
    }
  }
  await endForGood(daemon, runtime, 'workspace_removed');
  registry.remove(entry);
  log.info('workspace removed', { workspaceCwd });
}

/**
 * The order matters to the followers: `ending` still finds the runtime alive, `ended` comes when
 * its agent and services are gone.
 */
async function endForGood(
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
  reason: DisposalReason,
): Promise<void> {
  await workspaceRuntimeRemoval.ending(daemon, runtime);
  await disposeRuntime(daemon, runtime, reason);
  await workspaceRuntimeRemoval.ended(daemon, runtime);
}

/** Gives what still runs when the time is over. */
async function waitForRest(
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
  limitMs: number,
): Promise<Record<string, number> | undefined> {
  // `performance.now()` only moves forward, so setting the system clock neither shortens nor
  // lengthens the wait.
  const deadline = performance.now() + limitMs;
  for (;;) {
    const activity = workspaceRuntimeRemoval.getActivity(daemon, runtime);
    // Rest means that each count is 0, as in `{ prompts: 0, backgroundWork: 0 }`.
    if (Object.values(activity).every(count => count === 0)) return undefined;
    // Checked after the counts, so even a limit of 0 gets one look, and a workspace at rest is
    // never called busy. When the daemon is shutting down, the wait is given up at once and the
    // caller treats it as busy.
    if (performance.now() > deadline || daemon.lifecycle.isSealed) return activity;
    await sleep(POLL_MS, undefined, { ref: false });
  }
}

function assertState(
  entry: WorkspaceRegistryEntry,
  ...states: readonly WorkspaceRegistryEntry['state'][]
): void {
  if (!states.includes(entry.state)) throw new WorkspaceRuntimeUnavailableError(entry);
}

/**
 * Carries the counts of the last look, for instance `prompts: 1`, so that a client can tell what
 * holds up the removal.
 */
export class WorkspaceBusyError extends ServeError {
  override readonly name = 'WorkspaceBusyError';

  constructor(workspaceCwd: string, activity: Record<string, number>) {
    super(
      `Something is still running in ${workspaceCwd}. Wait for it, or remove the workspace by force.`,
      { status: 409, code: 'workspace_busy', fields: { workspaceCwd, activity } },
    );
  }
}

class WorkspaceNotRemovableError extends ServeError {
  override readonly name = 'WorkspaceNotRemovableError';

  constructor(workspaceCwd: string) {
    super(`The daemon was started for ${workspaceCwd}, which stays as long as it runs.`, {
      status: 409,
      code: 'workspace_not_removable',
      fields: { workspaceCwd },
    });
  }
}

/** The client library gives up after 30 s. */
const DRAIN_LIMIT_MS = 20_000;
const POLL_MS = 100;
