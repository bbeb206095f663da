import type { TargetGroup } from '../channelSelection.ts';

export interface ReconcilePlan {
  /** Workspaces whose worker ends. */
  stop: string[];
  start: TargetGroup[];
}

/** What has to end and to begin so that the wanted channels run. What is as it should be is left alone. */
export function planReconcile(
  running: ReadonlyMap<string, readonly string[]>,
  wanted: readonly TargetGroup[],
  isForced: (workspaceCwd: string) => boolean = () => false,
): ReconcilePlan {
  const isKept = ({ workspaceCwd, channels }: TargetGroup) => {
    const current = running.get(workspaceCwd);
    if (!current || isForced(workspaceCwd)) return false;
    return current.length === channels.length && channels.every(name => current.includes(name));
  };
  const kept = wanted.filter(isKept);
  return {
    stop: [...running.keys()].filter(cwd => !kept.some(group => group.workspaceCwd === cwd)),
    start: wanted.filter(group => !kept.includes(group)),
  };
}
