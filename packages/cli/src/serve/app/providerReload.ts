import type { ServeDaemon } from '../app/serveDaemon.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { type ReloadStatus, reloadModelProviders } from '../workspaces/workspaceService.ts';

/** Has the agents take over changed models and keys: all of them when the user's own settings have changed. */
export async function reloadModelProvidersAcrossWorkspaces(
  { registry, log }: ServeDaemon,
  changed: WorkspaceRuntime,
  { isOfUser }: { isOfUser: boolean },
): Promise<ReloadStatus> {
  const others = isOfUser ? registry.list().filter(runtime => runtime !== changed) : [];
  const [own, ...rest] = await Promise.allSettled(
    [changed, ...others].map(runtime => reloadModelProviders(runtime, log)),
  );
  if (own?.status === 'rejected') throw own.reason;
  const outcomes = [own, ...rest].map(each =>
    each?.status === 'fulfilled' ? each.value : ('failed' as const),
  );
  if (outcomes.includes('failed')) return 'failed';
  return outcomes.includes('applied') ? 'applied' : 'deferred';
}
