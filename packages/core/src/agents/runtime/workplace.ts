import type { Config } from '../../config/config.ts';
import { buildPinnedWorktreeNotice, buildWorktreeNotice } from '../fork/worktreeNotices.ts';
import type { AgentOutcome } from './agentOutcome.ts';
import type { AgentLaunch } from './launchAgent.ts';

export interface Workplace {
  workingDirectory?: string;
  notice: string;
  /** Gives the worktree when the agent's changes are still in there. */
  leave: () => Promise<AgentOutcome['worktree']>;
}

/** An agent works where its parent does, unless it has a worktree of its own or is sent to one. */
export async function findWorkplace(
  config: Config,
  { isolation, workingDirectory }: Pick<AgentLaunch, 'isolation' | 'workingDirectory'>,
  agentId: string,
): Promise<Workplace> {
  if (workingDirectory) {
    const notice = buildPinnedWorktreeNotice(workingDirectory);
    return { workingDirectory, notice, leave: async () => undefined };
  }
  if (!isolation) return { notice: '', leave: async () => undefined };
  const { createIsolatedWorktree, closeIsolatedWorktree } = await import(
    '../../git/worktrees/isolatedWorktrees.ts'
  );
  const worktree = await createIsolatedWorktree(config, agentId);
  const { worktreePath: path, worktreeBranch: branch } = worktree;
  return {
    workingDirectory: worktree.workingDirectory,
    notice: buildWorktreeNotice(config.getTargetDir(), worktree.workingDirectory),
    leave: async () =>
      (await closeIsolatedWorktree(config, worktree)) ? { path, branch } : undefined,
  };
}
