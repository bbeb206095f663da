/** What is known of one run of a workflow. */
import type {
  ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
  ToolConfirmationPayload,
} from '../tools/base/toolTypes.ts';
import { sanitizeLine } from '../utils/text/sanitizeText.ts';
import type { WorkflowMeta } from './metaLiteral.ts';

export type ActiveWorkflowStatus = 'running' | 'pausing' | 'paused';
export type TerminalWorkflowStatus = 'completed' | 'failed' | 'cancelled';
export type WorkflowStatus = ActiveWorkflowStatus | TerminalWorkflowStatus;

export function isActiveWorkflowStatus(status: WorkflowStatus): status is ActiveWorkflowStatus {
  return status === 'running' || status === 'pausing' || status === 'paused';
}

export function isTerminalWorkflowStatus(status: WorkflowStatus): status is TerminalWorkflowStatus {
  return !isActiveWorkflowStatus(status);
}

/**
 * - `resume`: goes on with a run that did not finish
 * - `retry`: a failed run once more, with what it had already
 * - `rerun`: from the beginning
 * - `saved`: a script that the user has kept
 */
export type WorkflowStartMode = 'fresh' | 'resume' | 'retry' | 'rerun' | 'saved';

export interface WorkflowRunEntry {
  readonly runId: string;
  /** The call that started it. */
  readonly toolUseId?: string | undefined;
  readonly description: string;
  /** Of a saved workflow. */
  readonly workflowName?: string | undefined;
  readonly sourceRunId?: string | undefined;
  readonly startMode: WorkflowStartMode;
  readonly meta: WorkflowMeta | null;
  status: WorkflowStatus;
  currentPhase: string | null;
  currentPhaseVisitId: string | null;
  phases: string[];
  phaseVisits: WorkflowPhaseVisit[];
  dispatches: WorkflowDispatch[];
  agentsDispatched: number;
  agentsCompleted: number;
  /** Calls that an earlier run had begun and not finished. */
  agentsRespawned: number;
  recentLogs: string[];
  events: WorkflowEvent[];
  /** Output tokens. */
  tokensSpent: number;
  tokenBudgetTotal: number | null;
  perPhaseTokens: Map<string | null, number>;
  pendingApprovals: WorkflowApproval[];
  readonly script: string;
  readonly scriptPath?: string | undefined;
  /** Absent when what the agents found is kept nowhere. */
  journalPath?: string | undefined;
  readonly args?: unknown;
  readonly resumeInBackground: boolean;
  result?: unknown;
  error?: string;
  /** Milliseconds since 1970, as all times here. */
  readonly startTime: number;
  endTime?: number;
  notified: boolean;
  readonly abortController: AbortController;
}

/** For one row: "Work (11 of 12 agents)". */
export function describeRunProgress(
  run: Pick<
    WorkflowRunEntry,
    'meta' | 'runId' | 'currentPhase' | 'agentsCompleted' | 'agentsDispatched'
  >,
): string {
  const { meta, runId, currentPhase, agentsCompleted, agentsDispatched } = run;
  const phase = sanitizeLine(currentPhase ?? meta?.name ?? runId);
  if (agentsDispatched === 0) return phase;
  const agents = agentsDispatched === 1 ? 'agent' : 'agents';
  return `${phase} (${agentsCompleted} of ${agentsDispatched} ${agents})`;
}

export interface WorkflowPhaseVisit {
  id: string;
  index: number;
  title: string;
  startedAt: number;
  endedAt?: number;
}

export type WorkflowDispatchStatus =
  'queued' | 'running' | 'cached' | 'completed' | 'failed' | 'cancelled';

export interface WorkflowDispatch {
  id: string;
  phaseVisitId: string | null;
  label: string;
  prompt: string;
  subagentId?: string;
  status: WorkflowDispatchStatus;
  dependsOn: string[];
  queuedAt: number;
  startedAt?: number;
  endedAt?: number;
  error?: string;
}

export type WorkflowEvent = { at: number } & (
  | { type: 'phase-started'; phaseVisitId: string; title: string }
  | { type: 'phase-completed'; phaseVisitId: string }
  | { type: 'dispatch-failed'; dispatchId: string; error: string }
  | {
      type:
        | 'dispatch-queued'
        | 'dispatch-cached'
        | 'dispatch-started'
        | 'dispatch-completed'
        | 'dispatch-cancelled';
      dispatchId: string;
    }
  | { type: 'log'; message: string }
  | { type: 'workflow-completed' | 'workflow-cancelled' }
  | { type: 'workflow-failed'; error: string }
  | { type: 'approval-settled'; approvalId: string; subagentId: string; callId: string }
);

/** A tool call of an agent that waits for the user. */
export interface WorkflowApproval {
  approvalId: string;
  subagentId: string;
  callId: string;
  name: string;
  confirmationDetails: ToolCallConfirmationDetails;
}

export type ApprovalResponder = (
  outcome: ToolConfirmationOutcome,
  payload?: ToolConfirmationPayload,
) => void | Promise<void>;
