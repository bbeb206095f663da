/** One turn that works for a goal: what the model learns in it, and what it claims at its end. */
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import { continueAudit, isRepeatedObstacle, REPETITIONS } from './goalChecks.ts';
import { buildEvidenceCatalog } from './goalEvidence.ts';
import { renderGoalContinuationPrompt } from './goalPrompt.ts';
import { assertProposalReason } from './goalReasons.ts';
import type { GoalTurnHost, GoalWorkerView, RecordedProposal } from './goalRuntimeTypes.ts';
import type { BlockedAudit, GoalRecord, GoalTurnPermit } from './goalState.ts';
import type { GoalProposal } from './goalVerifier.ts';

export interface WorkingTurn {
  permit: GoalTurnPermit;
  key: string;
  host: GoalTurnHost | undefined;
  /** Why the last claim was not accepted. */
  feedback: string | undefined;
  /** The last one, because the budget is spent. */
  isWindDown: boolean;
  proposal?: GoalProposal & { isReady: boolean; audit: BlockedAudit | undefined };
}

/** What opens a turn without a prompt. */
export function describeWork(
  { isWindDown, feedback }: WorkingTurn,
  goal: GoalRecord,
  objectiveUpdated: boolean,
): string {
  const { goalId, revision, objective, tokensUsed, tokenBudget, turnCount } = goal;
  return renderGoalContinuationPrompt({
    goal: { goalId, revision, objective },
    objectiveUpdated,
    windDown: isWindDown,
    usage: { tokensUsed, turnCount, ...(tokenBudget !== undefined && { tokenBudget }) },
    ...(feedback && { verifierFeedback: feedback }),
  });
}

export function showGoalToWorker(
  { feedback }: WorkingTurn,
  goal: GoalRecord,
  records: readonly ChatRecord[] | undefined,
): GoalWorkerView {
  const { goalId, revision, objective, evidenceCursor } = goal;
  return {
    goalId,
    revision,
    objective,
    evidenceCursor: { ...evidenceCursor },
    ...(records && { evidenceCatalog: buildEvidenceCatalog(records, goal) }),
    ...(feedback && { verifierFeedback: feedback }),
  };
}

/** The first claim of a turn counts. An obstacle that may pass has to come in several turns. */
export function takeProposal(
  turn: WorkingTurn,
  given: GoalProposal,
  earlier: BlockedAudit | undefined,
): RecordedProposal {
  assertProposalReason(given.reason);
  if (turn.proposal) {
    return { recorded: false, readyForVerification: turn.proposal.isReady };
  }
  const proposal = structuredClone(given);
  const audit = isRepeatedObstacle(proposal)
    ? continueAudit(earlier, proposal, turn.permit.turnId)
    : undefined;
  const isReady = !audit || audit.count >= REPETITIONS;
  turn.proposal = { ...proposal, isReady, audit };
  return {
    recorded: true,
    readyForVerification: isReady,
    ...(audit && { repetition: audit.count }),
  };
}
