import type { SubagentOutcome } from '../../engine/scheduler/toolSpans.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { LoopEnd } from './terminateModes.ts';

export interface AgentOutcome extends LoopEnd {
  /** The worktree in which its changes are, or what it has built. */
  worktree?: { path: string; branch: string };
}

/** The agent that gets the result has to find the changes. */
export function describeWorktree({ path, branch }: NonNullable<AgentOutcome['worktree']>): string {
  return `What it has changed or built is in the worktree ${path}, on the branch ${branch}.`;
}

/** How the work of an agent has ended, for traces. */
export function deriveSubagentOutcomeMetadata(
  { terminateMode, text }: Pick<LoopEnd, 'terminateMode' | 'text'>,
  signalAborted: boolean,
): SubagentOutcome {
  const rest = { resultSummaryPresent: text !== '' };
  if (signalAborted) return { status: 'cancelled', terminateReason: 'signal_aborted', ...rest };
  switch (terminateMode) {
    case 'CANCELLED':
      return { status: 'cancelled', terminateReason: 'subagent_cancelled', ...rest };
    case 'SHUTDOWN':
      return { status: 'cancelled', terminateReason: 'subagent_shutdown', ...rest };
    case 'GOAL':
      return { status: 'completed', ...rest };
    default:
      return {
        status: 'failed',
        terminateReason: terminateMode.toLowerCase(),
        ...rest,
        errorType: terminateMode,
        error: `subagent terminated with mode: ${terminateMode}`,
      };
  }
}

/** Likewise for one whose work has failed with an error. */
export function deriveSubagentExceptionMetadata(
  error: unknown,
  signalAborted: boolean,
): SubagentOutcome {
  return {
    status: signalAborted ? 'aborted' : 'failed',
    terminateReason: signalAborted ? 'signal_aborted' : 'exception',
    error: getErrorMessage(error),
    errorType: error instanceof Error ? error.constructor.name : 'NonErrorThrown',
    resultSummaryPresent: false,
  };
}
