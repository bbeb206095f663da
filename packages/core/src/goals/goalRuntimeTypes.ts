import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import type { CheckpointOutcome } from './goalCheckpoint.ts';
import type { GoalEvidenceCatalog } from './goalEvidence.ts';
import type {
  EvidenceCursor,
  GoalRecord,
  GoalSnapshot,
  GoalStateCause,
  GoalStateRecord,
} from './goalState.ts';
import type { GoalVerifier } from './goalVerifier.ts';

/** The front end that runs the turns of a goal. */
export interface GoalTurnHost {
  /** Behind everything that others have to say. */
  requestTurn(cause: GoalStateCause): void;
  /** Another turn was opened meanwhile, or the goal rests. */
  withdrawTurn(): void;
  /** The turn that runs works for nothing any more. */
  giveUpTurn(reason: string): void;
}

export interface GoalRuntimeOptions {
  /** Completes when the record is on the disk. */
  journal: (recordUuid: string, payload: GoalStateRecord) => Promise<unknown>;
  /** With everything that was said so far. */
  readTranscript?: () => Promise<readonly ChatRecord[]>;
  verify: GoalVerifier;
  condense: (
    input: { records: readonly ChatRecord[]; goal: GoalRecord },
    signal: AbortSignal,
  ) => Promise<CheckpointOutcome>;
  /** For each new goal. */
  tokenBudget?: number;
  now?: () => number;
}

interface ExpectedGoal {
  expectedGoalId?: string;
  expectedRevision?: number;
}

export type GoalControlRequest =
  | { action: 'create'; objective: string }
  | ({ action: 'replace' | 'edit'; objective: string } & ExpectedGoal)
  | ({ action: 'pause'; reason?: string } & ExpectedGoal)
  | ({ action: 'resume' } & ExpectedGoal)
  | ({ action: 'clear' } & ExpectedGoal);

export interface GoalTurnEnd {
  outcome: 'finished' | 'cancelled' | 'failed';
  /** Why it failed. */
  reason?: string;
  tokens: number;
  progressed: boolean;
}

export interface GoalWorkerView {
  goalId: string;
  revision: number;
  objective: string;
  evidenceCursor: EvidenceCursor;
  evidenceCatalog?: GoalEvidenceCatalog;
  verifierFeedback?: string;
}

export interface RecordedProposal {
  recorded: boolean;
  readyForVerification: boolean;
  /** Of three turns in which the same obstacle has to come. */
  repetition?: number;
}

/** `isRestored`: the state is that of an earlier run, which the transcript tells of already. */
export type GoalListener = (
  snapshot: GoalSnapshot,
  cause: GoalStateCause,
  isRestored: boolean,
) => void;
