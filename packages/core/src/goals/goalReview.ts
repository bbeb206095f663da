/** What another model looks at between two turns of a goal: a claim, or evidence that grows too long. */
import { createDebugLogger } from '../log/debugLogger.ts';
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import {
  buildGoalEvidenceCheckpointWindow,
  CHECKPOINT_SHARE,
  measureEvidence,
} from './goalCheckpoint.ts';
import { type CheckpointEnd, concludeCheckpoint, judgeProposal } from './goalChecks.ts';
import type { GoalLedger } from './goalLedger.ts';
import { cutReason, isStuck, NO_PROGRESS_REASON } from './goalReasons.ts';
import type { GoalRuntimeOptions } from './goalRuntimeTypes.ts';
import {
  type CheckpointPending,
  type GoalRecord,
  type GoalStateCause,
  type GoalStateRecord,
  type GoalTurnPermit,
  transitionGoal,
} from './goalState.ts';
import { GOAL_VERIFIER_REQUEST_BYTE_LIMIT, type GoalProposal } from './goalVerifier.ts';

interface ReviewHost {
  ledger: GoalLedger;
  now: () => number;
  pause(reason: string): Promise<void>;
  /** Nothing is looked at any more, so the next turn may begin. */
  goOn(cause: GoalStateCause): void;
}

/** Told apart by identity: after each wait the review looks whether it is still the current one. */
interface Attempt {
  abort: AbortController;
  /** What has come of it is being saved. */
  isSettling?: true;
}

const MAX_VERIFIER_FAILURES = 3;

export class GoalReview {
  /** What the last claim lacked, until a turn takes it along. */
  feedback: string | undefined;
  private readonly options: Pick<GoalRuntimeOptions, 'readTranscript' | 'verify' | 'condense'>;
  private readonly host: ReviewHost;
  private attempt: Attempt | undefined;
  private verifierFailures = 0;
  /** What a judge would have to read. */
  private evidenceBytes = 0;

  constructor(
    options: Pick<GoalRuntimeOptions, 'readTranscript' | 'verify' | 'condense'>,
    host: ReviewHost,
  ) {
    this.options = options;
    this.host = host;
  }

  isUnderWay(): boolean {
    return this.attempt !== undefined;
  }

  isEvidenceTooLong(): boolean {
    return this.evidenceBytes > GOAL_VERIFIER_REQUEST_BYTE_LIMIT * CHECKPOINT_SHARE;
  }

  noteEvidence(bytes: number): void {
    this.evidenceBytes += bytes;
  }

  /** The user has said something about the goal, so earlier failures no longer count. */
  forgetFailures(): void {
    this.verifierFailures = 0;
  }

  /** For another objective. */
  startOver(reason: string): void {
    this.feedback = undefined;
    this.evidenceBytes = 0;
    this.cancel(reason);
  }

  /** For a prompt of the user, whose work may change what was claimed. False when it is too late. */
  makeRoom(): boolean {
    if (this.attempt?.isSettling) return false;
    this.cancel('The user has sent a prompt.');
    return true;
  }

  cancel(reason: string): void {
    this.attempt?.abort.abort(new Error(reason));
    this.attempt = undefined;
  }

  restore({ cause, snapshot: { goal } }: GoalStateRecord, records: readonly ChatRecord[]): void {
    if (cause === 'verifier_reject') this.feedback = goal?.lastReason;
    if (goal?.status !== 'active') return;
    this.evidenceBytes = measureEvidence(buildGoalEvidenceCheckpointWindow({ records, goal }));
  }

  async judge(proposal: GoalProposal, permit: GoalTurnPermit): Promise<void> {
    const { ledger, now, pause } = this.host;
    const attempt = this.startAttempt();
    let verdict: { decision: 'accept' | 'reject'; reason: string };
    try {
      const claim = { proposal, permit, getGoal: () => ledger.goal };
      verdict = await judgeProposal(this.options, claim, attempt.abort.signal);
      this.verifierFailures = 0;
    } catch (error) {
      if (this.attempt !== attempt) return;
      logger.warn('A goal could not be checked:', error);
      this.verifierFailures++;
      verdict = {
        decision: 'reject',
        reason: `The check could not be made: ${cutReason(getErrorMessage(error))}`,
      };
    }
    await this.conclude(attempt, async goal => {
      const { decision, reason } = verdict;
      if (decision === 'accept') {
        const { status } = proposal;
        const ended = transitionGoal(goal, now(), { status, lastReason: reason });
        await ledger.step('verifier_accept', ended);
        return;
      }
      this.feedback = reason;
      await ledger.step('verifier_reject', transitionGoal(goal, now(), { lastReason: reason }));
      if (this.verifierFailures >= MAX_VERIFIER_FAILURES) {
        this.verifierFailures = 0;
        await pause(
          cutReason(
            `${reason} It failed three times. Check the model's connection, and resume it.`,
          ),
        );
      } else if (isStuck(goal)) await pause(cutReason(`${NO_PROGRESS_REASON} ${reason}`));
    });
  }

  /** Has the evidence made shorter. */
  async condense({ recordUuid }: CheckpointPending): Promise<void> {
    const attempt = this.startAttempt();
    let outcome: CheckpointEnd;
    try {
      const records = (await this.options.readTranscript?.()) ?? [];
      const { goal } = this.host.ledger;
      if (!goal || this.attempt !== attempt) return;
      outcome = await this.options.condense({ records, goal }, attempt.abort.signal);
    } catch (error) {
      if (this.attempt !== attempt) return;
      logger.warn('The evidence for a goal could not be condensed:', error);
      outcome = { kind: 'inconclusive' };
    }
    await this.conclude(attempt, goal => this.settleCheckpoint(goal, recordUuid, outcome));
  }

  private async settleCheckpoint(
    goal: GoalRecord,
    uuid: string,
    outcome: CheckpointEnd,
  ): Promise<void> {
    // An attempt that came to nothing is made again when as much has been added once more.
    this.evidenceBytes = outcome.kind === 'condensed' ? 0 : this.evidenceBytes / 2;
    const next = concludeCheckpoint(goal, outcome, { uuid, now: this.host.now() });
    const cause = this.feedback === undefined ? 'checkpoint' : 'verifier_reject';
    await this.host.ledger.step(next.status === 'blocked' ? 'blocked' : cause, next, { uuid });
  }

  private startAttempt(): Attempt {
    const attempt = { abort: new AbortController() };
    this.attempt = attempt;
    return attempt;
  }

  /** Drops the result of an attempt that something newer has overtaken. */
  private conclude(attempt: Attempt, settle: (goal: GoalRecord) => Promise<void>): Promise<void> {
    const { ledger, goOn } = this.host;
    return ledger.inTurn(async () => {
      const { goal } = ledger;
      if (this.attempt !== attempt || goal?.status !== 'active') return;
      attempt.isSettling = true;
      try {
        await settle(goal);
      } catch (error) {
        logger.error('The result of a check could not be saved:', error);
        this.feedback = `The result of the check could not be saved: ${getErrorMessage(error)}`;
      }
      if (this.attempt !== attempt) return;
      this.attempt = undefined;
      const cause = 'checkpoint';
      if (ledger.snapshot.activity !== 'idle') {
        ledger.publish(cause, { ...ledger.snapshot, activity: 'idle' });
      }
      goOn(cause);
    });
  }
}

const logger = createDebugLogger('GOALS');
