/** The one authority on the goal of a session: who may work for it, and what becomes of it. */
import { randomUUID } from 'node:crypto';
import { createDebugLogger } from '../log/debugLogger.ts';
import { goalTurnContext } from '../runtime/asyncContexts.ts';
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import type { EarlierResult, ToolCallRequestInfo } from '../tools/base/toolTypes.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { assertExpectedGoal, planGoalChange, refuseGoalChange } from './goalControls.ts';
import {
  GoalConflictError,
  GoalPersistenceUnavailableError,
  STALE_GOAL_TURN_MESSAGE,
} from './goalErrors.ts';
import { toEvidenceRecords } from './goalEvidence.ts';
import { GoalLedger } from './goalLedger.ts';
import { assertPauseReason, cutReason, isStuck, NO_PROGRESS_REASON } from './goalReasons.ts';
import { selectGoalRecoveryFromRecords } from './goalRecovery.ts';
import { GoalReview } from './goalReview.ts';
import type {
  GoalControlRequest,
  GoalListener,
  GoalRuntimeOptions,
  GoalTurnEnd,
  GoalTurnHost,
  GoalWorkerView,
  RecordedProposal,
} from './goalRuntimeTypes.ts';
import {
  type CheckpointPending,
  GOAL_PAUSE_REASON_COMMAND,
  GOAL_PAUSE_REASON_INTERRUPTED,
  type GoalRecord,
  type GoalSnapshot,
  type GoalStateCause,
  type GoalTurnPermit,
  isSamePermit,
  reduceGoalTurnFinished,
  transitionGoal,
} from './goalState.ts';
import type { GoalProposal } from './goalVerifier.ts';
import { describeWork, showGoalToWorker, takeProposal, type WorkingTurn } from './workingTurn.ts';

/**
 * Grants one turn at a time and remembers one key that waits. The ledger holds the goal and its
 * record, the review holds the check that is under way, and this class decides what follows from
 * either. Work that changes the goal goes through ledger.inTurn; a permit is compared with the
 * current turn again whenever it is used, because the goal may have changed since it was granted.
 */
export class GoalRuntime {
  private readonly options: GoalRuntimeOptions;
  private readonly now: () => number;
  private readonly ledger: GoalLedger;
  private readonly review: GoalReview;
  private host: GoalTurnHost | undefined;
  private turn: WorkingTurn | undefined;
  /**
   * The one waiting turn that goOn serves next. Others that find it taken have to ask again.
   */
  private queuedKey: string | undefined;
  /**
   * Set by an edit and taken by the next description of a turn, so the model is told of the change
   * once.
   */
  private objectiveUpdated = false;
  /**
   * Never returns to 'ready': after an unreadable record or the end of the runtime,
   * assertOperational keeps refusing.
   */
  private state: 'ready' | 'unavailable' | 'disposed' = 'ready';
  /**
   * Undefined until restore has got through. With no goal to restore it is still set, with both
   * members undefined, which tells activateRestoredWork that the preparation was made.
   */
  private restored:
    | { cause: GoalStateCause | undefined; pending: CheckpointPending | undefined }
    | undefined;
  private activation: Promise<void> | undefined;

  constructor(options: GoalRuntimeOptions) {
    this.options = options;
    this.now = options.now ?? Date.now;
    const { journal } = options;
    this.ledger = new GoalLedger({ journal, hasTurn: () => this.turn !== undefined });
    // The review gets functions instead of this object, so it can pause the goal or let work go
    // on, but can't grant turns.
    this.review = new GoalReview(options, {
      ledger: this.ledger,
      now: this.now,
      pause: reason => this.pause(reason),
      goOn: cause => this.goOn(cause),
    });
  }

  getSnapshot(): GoalSnapshot {
    return this.ledger.copySnapshot();
  }

  /** Gives a function that unsubscribes. */
  subscribe(listener: GoalListener): () => void {
    return this.ledger.subscribe(listener);
  }

  bindHost(host: GoalTurnHost): () => void {
    this.host = host;
    return () => {
      // A host that is released late must not remove the one that was bound after it.
      if (this.host === host) this.host = undefined;
    };
  }

  // What the user wants

  dispatch(
    request: GoalControlRequest,
    { refuseIfActive = false }: { refuseIfActive?: boolean } = {},
  ): Promise<{ snapshot: GoalSnapshot }> {
    // The checks stand inside, so they judge the goal as it is when the request runs and not when
    // it was made.
    return this.ledger.inTurn(async () => {
      this.assertOperational();
      assertExpectedGoal(request, this.ledger.snapshot);
      if (refuseIfActive && this.ledger.goal?.status === 'active') {
        throw new GoalConflictError('A Goal has become active meanwhile.', this.getSnapshot());
      }
      await this.control(request);
      return { snapshot: this.getSnapshot() };
    });
  }

  private async control(request: GoalControlRequest): Promise<void> {
    const { snapshot, goal } = this.ledger;
    const { action } = request;
    if (action === 'pause') {
      if (!goal) throw refuseGoalChange('There is no Goal.', snapshot);
      // Pausing twice is no error. The first reason stays and nothing is written.
      if (goal.status === 'paused') return;
      if (goal.status !== 'active') {
        throw refuseGoalChange('Only an active Goal can be paused.', snapshot);
      }
      await this.pause(request.reason ?? GOAL_PAUSE_REASON_COMMAND);
      return;
    }
    const uuid = randomUUID();
    const { tokenBudget } = this.options;
    const change = planGoalChange(request, snapshot, { uuid, now: this.now(), tokenBudget });
    // A request that changes nothing writes no record and asks for no turn.
    if (!change) return;
    // Saved before anything else is touched. If this throws, the failures, the turn and the review
    // stay as they were, and the caller gets the error.
    await this.ledger.write(action, change.snapshot, { uuid });
    this.review.forgetFailures();
    if (change.endsWork) this.startOver(change.endsWork);
    // Has to come after startOver, which sets the flag back to false.
    if (action === 'edit') this.objectiveUpdated = true;
    this.askForTurn(action);
  }

  private async pause(reason: string): Promise<void> {
    const { goal } = this.ledger;
    if (goal?.status !== 'active') return;
    // Throws before the review or the host is touched, so a bad reason leaves the work as it was.
    // Long texts have to go through cutReason first.
    assertPauseReason(reason);
    this.review.cancel(reason);
    this.host?.withdrawTurn();
    await this.ledger.step(
      'pause',
      transitionGoal(goal, this.now(), { status: 'paused', lastReason: reason }),
    );
  }

  /** What was under way was for another objective. */
  private startOver(reason: string): void {
    // The turn is taken out of the fields before its host hears of it. A host that answers with
    // finishTurn then finds no turn, and the old work is not counted for the new objective.
    const { turn } = this;
    this.turn = undefined;
    this.queuedKey = undefined;
    this.ledger.audit = undefined;
    this.objectiveUpdated = false;
    this.review.startOver(reason);
    this.host?.withdrawTurn();
    // The host that was bound when the turn was granted, which need not be the one bound now.
    turn?.host?.giveUpTurn(reason);
  }

  // Turns

  /** Gives the permit, or nothing now: a turn that waits asks again at each change. */
  beginTurn(turnKey: string, { isTyped = false } = {}): GoalTurnPermit | undefined {
    this.assertOperational();
    if (this.ledger.goal?.status !== 'active') return undefined;
    // Asking twice with the same key gives the same permit. It is a copy, so a caller who changes
    // it does not change the turn.
    if (this.turn?.key === turnKey) return { ...this.turn.permit };
    const isNext = this.queuedKey === undefined || this.queuedKey === turnKey;
    const isChecking = this.isChecking() || this.ledger.snapshot.activity === 'verifying';
    // A typed prompt may break off a check, but not while its result is being saved. makeRoom
    // stands last because it cancels the check as soon as it is called; placed earlier, it would
    // throw the check away for a turn that can't begin anyway.
    const isFree = !isChecking || (isTyped && isNext && !this.turn && this.review.makeRoom());
    if (!isNext || this.turn || !isFree) {
      // The first to wait keeps the place: with 'a' noted, a call for 'b' gets nothing and leaves
      // 'a' there.
      this.queuedKey ??= turnKey;
      this.host?.withdrawTurn();
      return undefined;
    }
    return this.grant(turnKey, this.ledger.goal);
  }

  /** The evidence is with a judge, and what follows depends on him. */
  isChecking(): boolean {
    return this.review.isUnderWay();
  }

  permitForTurn(turnKey: string): GoalTurnPermit | undefined {
    return this.turn?.key === turnKey ? { ...this.turn.permit } : undefined;
  }

  /** Whether a waiting turn will get its permit without asking again. */
  isQueued(turnKey: string): boolean {
    return this.queuedKey === turnKey;
  }

  /** For a turn that does not come after all. */
  abandonTurn(turnKey: string): void {
    // The key may be waiting or at work. One that merely waited is dropped without a word to the
    // listeners.
    if (this.queuedKey === turnKey) this.queuedKey = undefined;
    if (this.turn?.key !== turnKey) return;
    this.turn = undefined;
    // Published but not written as a step: a turn that never came adds nothing to the counts of
    // the goal.
    this.ledger.publish('turn_finished', { ...this.ledger.snapshot, activity: 'idle' });
    this.goOn('turn_finished');
  }

  private grant(key: string, goal: GoalRecord): GoalTurnPermit {
    // A turn asked for earlier is no longer wanted, since this one takes its place.
    this.host?.withdrawTurn();
    const { goalId, revision } = goal;
    // The new turnId tells this turn from an earlier one of the same goal and revision.
    const permit = { goalId, revision, turnId: randomUUID() };
    // Whether this is the last turn is settled at its start. One that begins at 900 of 1,000
    // tokens stays an ordinary turn, even if it ends above the budget.
    this.turn = {
      permit,
      key,
      host: this.host,
      feedback: this.review.feedback,
      isWindDown: isBudgetSpent(goal),
    };
    // The feedback now belongs to this turn. Left here, it would be repeated to the next one as
    // well.
    this.review.feedback = undefined;
    this.ledger.publish('turn_finished', { ...this.ledger.snapshot, activity: 'running' });
    return { ...permit };
  }

  /** What opens a turn without a prompt. */
  describeTurn(permit: GoalTurnPermit): string {
    // Throws when the permit is no longer the current one, before the flag below is used up.
    const { turn, goal } = this.getCurrent(permit);
    const { objectiveUpdated } = this;
    this.objectiveUpdated = false;
    return describeWork(turn, goal, objectiveUpdated);
  }

  getSnapshotForPermit(permit: GoalTurnPermit): GoalSnapshot {
    this.getCurrent(permit);
    return this.getSnapshot();
  }

  /** `results` are those of the same answer, which the transcript does not have yet. */
  async getGoalForWorker(
    permit: GoalTurnPermit,
    results: readonly EarlierResult[] = [],
  ): Promise<GoalWorkerView> {
    this.getCurrent(permit);
    const records = await this.options.readTranscript?.();
    // Looked up a second time, because the turn may have ended or the goal changed while the
    // transcript was read.
    const { turn, goal } = this.getCurrent(permit);
    // Without a transcript reader the records stay undefined, and the results of this answer are
    // not passed alone as if they were the whole evidence.
    return showGoalToWorker(
      turn,
      goal,
      records && [...records, ...toEvidenceRecords(results, permit)],
    );
  }

  recordTerminalProposal(permit: GoalTurnPermit, given: GoalProposal): RecordedProposal {
    const { turn } = this.getCurrent(permit);
    // The audit of the turn before is passed along, so that a claim of the same obstacle can be
    // counted as a repetition.
    return takeProposal(turn, given, this.ledger.audit);
  }

  /** Counts towards the next checkpoint. */
  noteEvidence(bytes: number): void {
    this.review.noteEvidence(bytes);
  }

  /** Each turn that was granted ends here, however it went. */
  finishTurn(permit: GoalTurnPermit, end: GoalTurnEnd): Promise<void> {
    return this.ledger.inTurn(async () => {
      const { turn } = this;
      const { goal } = this.ledger;
      // Silent, where getCurrent would throw: a turn that was given up may still report its end,
      // and that is no error.
      if (!turn || !goal || !isSamePermit(turn.permit, permit)) return;
      try {
        await this.concludeTurn(turn, goal, end);
      } catch (error) {
        // What can't be saved must not go on by itself.
        logger.error('The end of a goal turn could not be saved:', error);
        // Without this the failed turn would stay in place, and beginTurn would refuse all other
        // keys.
        this.turn = undefined;
        const reason = `Its state could not be saved: ${getErrorMessage(error)}`;
        // Starts from the goal as it was before the turn, since the new counts were not saved.
        const paused = transitionGoal(goal, this.now(), { status: 'paused', lastReason: reason });
        // Published only. Writing the pause would need the journal that has just failed.
        this.ledger.publish('pause', { ...this.ledger.snapshot, goal: paused, activity: 'idle' });
      }
    });
  }

  /**
   * Saves the counts of the turn first and then chooses what follows: a check of the claim, a
   * pause, the end of the budget, a checkpoint or the next turn. It runs inside ledger.inTurn, and
   * an error on the way is caught by finishTurn.
   */
  private async concludeTurn(turn: WorkingTurn, goal: GoalRecord, end: GoalTurnEnd): Promise<void> {
    const { permit, proposal, isWindDown } = turn;
    // A turn with progress sets the idle count to 0; one without raises it, so 2 becomes 3 and
    // isStuck holds.
    const next = reduceGoalTurnFinished(this.ledger.snapshot, {
      now: this.now(),
      tokensUsed: end.tokens,
      // Words alone prove nothing, also those of a claim.
      noProgressTurns: end.progressed ? 0 : (goal.noProgressTurns ?? 0) + 1,
      ...(isWindDown && { windDownTurnId: permit.turnId }),
    });
    // Overwritten even when there was no claim, so a turn without one breaks a row of repeated
    // obstacles.
    this.ledger.audit = proposal?.audit;
    const isActive = next.status === 'active' && end.outcome === 'finished';
    // A claim counts only if the turn finished properly and the goal is still active. A cancelled
    // turn leaves its claim unchecked.
    const claim = isActive && proposal?.isReady ? proposal : undefined;
    // A claim goes first; the evidence is not condensed in the same step.
    const isCheckpointDue = isActive && !claim && this.review.isEvidenceTooLong();
    const pending = isCheckpointDue ? { permit, recordUuid: randomUUID() } : undefined;
    // The pending checkpoint is saved together with the end of the turn. If the session is left
    // before it is done, restore finds it there and activateRestoredWork takes it up.
    await this.ledger.step('turn_finished', next, { ...(pending && { pending }), isQuiet: true });
    this.turn = undefined;
    if (claim) {
      this.ledger.publish('turn_finished', { ...this.ledger.snapshot, activity: 'verifying' });
      // Not waited for, so finishTurn resolves while the verdict is still out. The judge settles
      // its result in a ledger.inTurn of its own and calls goOn afterwards.
      void this.review.judge(claim, permit);
      return;
    }
    this.ledger.publish('turn_finished', this.ledger.snapshot);
    if (next.status !== 'active') return;
    // How the turn ended comes before the budget and the idle count, so a cancelled last turn is
    // paused as interrupted and not marked 'usage_limited'.
    if (end.outcome === 'cancelled') await this.pause(GOAL_PAUSE_REASON_INTERRUPTED);
    else if (end.outcome === 'failed') {
      // The reason may be of any length, and pause throws above the limit, so it is cut first. An
      // empty one gets a text of its own, because a pause needs a reason.
      await this.pause(cutReason(end.reason || 'The turn failed.'));
    } else if (isWindDown) {
      const reason = 'The token budget is used up.';
      const limited = transitionGoal(next, this.now(), {
        status: 'usage_limited',
        lastReason: reason,
      });
      await this.ledger.step('usage_limited', limited);
    } else if (isStuck(next)) await this.pause(NO_PROGRESS_REASON);
    else if (pending) void this.review.condense(pending);
    else this.goOn('turn_finished');
  }

  /** A turn that waits comes first; else the next one is the goal's own. */
  private goOn(cause: GoalStateCause): void {
    const { queuedKey } = this;
    const { goal } = this.ledger;
    // Called from several places, also after a pause, so it looks for itself whether a turn may
    // begin.
    if (goal?.status !== 'active' || this.turn || this.isChecking()) return;
    if (queuedKey === undefined) this.askForTurn(cause);
    else {
      // Cleared before the grant, or the same key would be served again when its turn ends.
      this.queuedKey = undefined;
      this.grant(queuedKey, goal);
    }
  }

  private askForTurn(cause: GoalStateCause): void {
    if (this.ledger.goal?.status === 'active' && !this.turn) this.host?.requestTurn(cause);
  }

  // What is kept

  restore(records: readonly object[]): Promise<void> {
    // Read by the transcript's own reader.
    const chain = records as readonly ChatRecord[];
    return this.ledger.inTurn(async () => {
      const recovery = selectGoalRecoveryFromRecords(chain);
      if (recovery.kind === 'unsupported') {
        // Stops all later work. Going on as if there were no goal could write a new state over one
        // that can't be read.
        this.state = 'unavailable';
        throw new GoalPersistenceUnavailableError(recovery.reason);
      }
      this.restored = { cause: undefined, pending: undefined };
      if (recovery.kind === 'none') return;
      const { payload } = recovery;
      // Written in the newer form before it is taken over, so the next restore finds a
      // 'goal_state' record. If the write fails, the ledger stays as it was.
      if (recovery.kind === 'legacy') await this.options.journal(randomUUID(), payload);
      this.ledger.snapshot = payload.snapshot;
      this.ledger.audit = payload.blockedAudit;
      this.restored = { cause: payload.cause, pending: payload.checkpointPending };
      this.review.restore(payload, chain);
    });
  }

  getRecoveryCause(): GoalStateCause | undefined {
    return this.restored?.cause;
  }

  /** Goes on with what was under way when the session was left. */
  async activateRestoredWork(): Promise<void> {
    this.assertOperational();
    // Kept, so that a second call shares the first activation and doesn't start the same work
    // twice.
    this.activation ??= this.ledger.inTurn(async () => {
      // Checked once more, because the runtime may have been disposed before this ran.
      this.assertOperational();
      if (!this.restored) {
        throw new GoalPersistenceUnavailableError('Goal restore preparation has not started');
      }
      const { cause, pending } = this.restored;
      if (cause) this.ledger.publish(cause, this.ledger.snapshot, true);
      // An unfinished checkpoint comes before the next turn, which the review starts through goOn
      // when it has settled.
      if (pending) void this.review.condense(pending);
      else this.goOn(cause ?? 'resume');
    });
    return this.activation;
  }

  dispose(): void {
    if (this.state === 'disposed') return;
    const reason = 'Goal runtime disposed';
    // Read before the fields are cleared. The host of the running turn has to hear of the end,
    // even if another was bound since.
    const host = this.turn?.host ?? this.host;
    // Set before the host is called, so that a host which asks for something in return is refused.
    this.state = 'disposed';
    this.turn = undefined;
    this.queuedKey = undefined;
    this.review.startOver(reason);
    host?.withdrawTurn();
    host?.giveUpTurn(reason);
    this.host = undefined;
    this.ledger.close();
  }

  /** What the call records belongs to the goal that owns it. */
  runInRequestGoalContext<Result>(
    { goalContext }: Pick<ToolCallRequestInfo, 'goalContext'>,
    run: () => Promise<Result>,
  ): Promise<Result> {
    // A call belongs to the goal only while the turn that made it is still the current one. Any
    // other runs outside the goal context, even if the caller is inside one, so late work is not
    // recorded for the wrong turn.
    const permit = this.turn?.permit;
    return goalContext && permit?.turnId === goalContext.turnId
      ? goalTurnContext.run({ ...permit }, run)
      : goalTurnContext.exit(run);
  }

  /**
   * The common check for whatever needs a valid permit. It hands back the live turn and goal, not
   * copies, so they stay inside this class and its helpers.
   */
  private getCurrent(permit: GoalTurnPermit): { turn: WorkingTurn; goal: GoalRecord } {
    const { turn } = this;
    const { goal } = this.ledger;
    if (!turn || !goal || !isSamePermit(turn.permit, permit)) {
      throw new Error(STALE_GOAL_TURN_MESSAGE);
    }
    return { turn, goal };
  }

  private assertOperational(): void {
    if (this.state === 'ready') return;
    throw new GoalPersistenceUnavailableError(
      this.state === 'disposed' ? 'The Goal runtime has ended.' : undefined,
    );
  }
}

function isBudgetSpent({ tokenBudget, tokensUsed }: GoalRecord): boolean {
  // Reaching the budget is enough: 1,000 used of 1,000 is spent. A goal without a budget never is.
  return tokenBudget !== undefined && tokensUsed >= tokenBudget;
}

const logger = createDebugLogger('GOALS');
