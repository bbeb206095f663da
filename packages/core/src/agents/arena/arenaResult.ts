import type { AgentStatsSummary } from '../records/agentStatistics.ts';
import type { AgentStatus } from '../runtime/agentStatus.ts';
import type { AgentDiff } from './agentDiff.ts';
import type { ArenaModel } from './arenaFiles.ts';

export interface ArenaAgentState {
  agentId: string;
  model: ArenaModel;
  worktree: { path: string };
  status: AgentStatus;
  /** Milliseconds since 1970. */
  startedAt: number;
  stats: AgentStatsSummary;
  error?: string | undefined;
  /** What it has said last. */
  finalText?: string | undefined;
}

export interface ArenaAgentResult extends ArenaAgentState, AgentDiff {
  endedAt: number;
  /** How it went about the task, in one sentence. */
  approach: string;
}

/** Its changes can be taken over. */
export function isSuccess(status: AgentStatus): boolean {
  return status === 'idle' || status === 'completed';
}
