/** The one authority on the goal of a session: who may work for it, and what becomes of it. */
import { randomUUID } from 'node:crypto';
import { createDebugLogger } from '../log/debugLogger.ts';
import { goalTurnContext } from '../runtime/asyncContexts.ts';
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import type { ToolCallRequestInfo } from '../tools/base/toolTypes.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import {
  buildGoalEvidenceCheckpointWindow,
  CHECKPOINT_SHARE,
  measureEvidence,
} from './goalCheckpoint.ts';
import {
  type CheckpointEnd,
  concludeCheckpoint,
  continueAudit,
  isRepeatedObstacle,
  judgeProposal,
  REPETITIONS,
} from './goalChecks.ts';
import { assertExpectedGoal, planGoalChange, refuseGoalChange } from './goalControls.ts';
import {
  GoalConflictError,
  GoalPersistenceUnavailableError,
  STALE_GOAL_TURN_MESSAGE,
} from './goalErrors.ts';
import { buildEvidenceCatalog } from './goalEvidence.ts';
import { GoalLedger } from './goalLedger.ts';
import { renderGoalContinuationPrompt } from './goalPrompt.ts';
import { assertPauseReason, assertProposalReason, cutReason } from './goalReasons.ts';
import { selectGoalRecoveryFromRecords } from './goalRecovery.ts';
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
  type BlockedAudit,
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
import { GOAL_VERIFIER_REQUEST_BYTE_LIMIT, type GoalProposal } from './goalVerifier.ts';

interface TurnState {
  permit: GoalTurnPermit;
  key: string;
  host: GoalTurnHost | undefined;
  feedback: string | undefined;
  isWindDown: boolean;
  proposal?: GoalProposal & { isReady: boolean; audit: BlockedAudit | undefined };
}

/** Told apart by identity: after each wait the runtime looks whether it is still the current one. */
interface Attempt {
  abort: AbortController;
}

const NO_PROGRESS_REASON =
  'Three turns in a row brought no progress. Say what to try next, and resume it.';

const MAX_IDLE_TURNS = 3;
const MAX_VERIFIER_FAILURES = 3;

export class GoalRuntime {
  private readonly options: GoalRuntimeOptions;
  private readonly now: () => number;
  private readonly ledger: GoalLedger;
  private host: GoalTurnHost | undefined;
  private turn: TurnState | undefined;
  private queuedKey: string | undefined;
  private attempt: Attempt | undefined;
  private feedback: string | undefined;
  private objectiveUpdated = false;
  private verifierFailures = 0;
  /** What a judge would have to read. */
  private evidenceBytes = 0;
  private state: 'ready' | 'unavailable' | 'disposed' = 'ready';
  private restored:
    | { cause: GoalStateCause | undefined; pending: CheckpointPending | undefined }
    | undefined;
  private activation: Promise<void> | undefined;

  constructor(options: GoalRuntimeOptions) {
    this.options = options;
    this.now = options.now ?? Date.now;
    const { journal } = options;
    this.ledger = new GoalLedger({ journal, hasTurn: () => this.turn !== undefined });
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
      if (this.host === host) this.host = undefined;
    };
  }

  // What the user wants

  dispatch(
    request: GoalControlRequest,
    { refuseIfActive = false }: { refuseIfActive?: boolean } = {},
  ): Promise<{ snapshot: GoalSnapshot }> {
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
    if (!change) return;
    await this.ledger.write(action, change.snapshot, { uuid });
    this.verifierFailures = 0;
    if (change.endsWork) this.startOver(change.endsWork);
    if (action === 'edit') this.objectiveUpdated = true;
    this.askForTurn(action);
  }

  private async pause(reason: string): Promise<void> {
    const { goal } = this.ledger;
    if (goal?.status !== 'active') return;
    assertPauseReason(reason);
    this.cancelAttempt(reason);
    this.host?.withdrawTurn();
    await this.ledger.step(
      'pause',
      transitionGoal(goal, this.now(), { status: 'paused', lastReason: reason }),
    );
  }

  /** What was under way was for another objective. */
  private startOver(reason: string): void {
    const { turn } = this;
    this.turn = undefined;
    this.queuedKey = undefined;
    this.ledger.audit = undefined;
    this.feedback = undefined;
    this.objectiveUpdated = false;
    this.evidenceBytes = 0;
    this.cancelAttempt(reason);
    this.host?.withdrawTurn();
    turn?.host?.giveUpTurn(reason);
  }

  private cancelAttempt(reason: string): void {
    this.attempt?.abort.abort(new Error(reason));
    this.attempt = undefined;
  }

  // Turns

  /** Gives the permit, or nothing now: whoever waits asks again at each change. */
  beginTurn(turnKey: string): GoalTurnPermit | undefined {
    this.assertOperational();
    if (this.ledger.goal?.status !== 'active') return undefined;
    if (this.turn?.key === turnKey) return { ...this.turn.permit };
    const isNext = this.queuedKey === undefined || this.queuedKey === turnKey;
    if (!isNext || this.turn || this.attempt || this.ledger.snapshot.activity === 'verifying') {
      this.queuedKey ??= turnKey;
      this.host?.withdrawTurn();
      return undefined;
    }
    return this.grant(turnKey, this.ledger.goal);
  }

  /** The evidence is with a judge, and what follows depends on him. */
  isChecking(): boolean {
    return this.attempt !== undefined;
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
    if (this.queuedKey === turnKey) this.queuedKey = undefined;
    if (this.turn?.key !== turnKey) return;
    this.turn = undefined;
    this.ledger.publish('turn_finished', { ...this.ledger.snapshot, activity: 'idle' });
    this.goOn('turn_finished');
  }

  private grant(key: string, goal: GoalRecord): GoalTurnPermit {
    this.host?.withdrawTurn();
    const { goalId, revision } = goal;
    const permit = { goalId, revision, turnId: randomUUID() };
    this.turn = {
      permit,
      key,
      host: this.host,
      feedback: this.feedback,
      isWindDown: isBudgetSpent(goal),
    };
    this.feedback = undefined;
    this.ledger.publish('turn_finished', { ...this.ledger.snapshot, activity: 'running' });
    return { ...permit };
  }

  /** What opens a turn that nobody has typed. */
  describeTurn(permit: GoalTurnPermit): string {
    const { turn, goal } = this.getCurrent(permit);
    const { goalId, revision, objective, tokensUsed, tokenBudget, turnCount } = goal;
    const { objectiveUpdated } = this;
    this.objectiveUpdated = false;
    return renderGoalContinuationPrompt({
      goal: { goalId, revision, objective },
      objectiveUpdated,
      windDown: turn.isWindDown,
      usage: { tokensUsed, turnCount, ...(tokenBudget !== undefined && { tokenBudget }) },
      ...(turn.feedback && { verifierFeedback: turn.feedback }),
    });
  }

  getSnapshotForPermit(permit: GoalTurnPermit): GoalSnapshot {
    this.getCurrent(permit);
    return this.getSnapshot();
  }

  async getGoalForWorker(permit: GoalTurnPermit): Promise<GoalWorkerView> {
    this.getCurrent(permit);
    const records = await this.options.readTranscript?.();
    const { turn, goal } = this.getCurrent(permit);
    const { goalId, revision, objective, evidenceCursor } = goal;
    return {
      goalId,
      revision,
      objective,
      evidenceCursor: { ...evidenceCursor },
      ...(records && { evidenceCatalog: buildEvidenceCatalog(records, goal) }),
      ...(turn.feedback && { verifierFeedback: turn.feedback }),
    };
  }

  recordTerminalProposal(permit: GoalTurnPermit, given: GoalProposal): RecordedProposal {
    const { turn } = this.getCurrent(permit);
    assertProposalReason(given.reason);
    if (turn.proposal) {
      return { recorded: false, readyForVerification: turn.proposal.isReady };
    }
    const proposal = structuredClone(given);
    const audit = isRepeatedObstacle(proposal)
      ? continueAudit(this.ledger.audit, proposal, permit.turnId)
      : undefined;
    const isReady = !audit || audit.count >= REPETITIONS;
    turn.proposal = { ...proposal, isReady, audit };
    return {
      recorded: true,
      readyForVerification: isReady,
      ...(audit && { repetition: audit.count }),
    };
  }

  /** Counts towards the next checkpoint. */
  noteEvidence(bytes: number): void {
    this.evidenceBytes += bytes;
  }

  /** Each turn that was granted ends here, however it went. */
  finishTurn(permit: GoalTurnPermit, end: GoalTurnEnd): Promise<void> {
    return this.ledger.inTurn(async () => {
      const { turn } = this;
      const { goal } = this.ledger;
      if (!turn || !goal || !isSamePermit(turn.permit, permit)) return;
      try {
        await this.concludeTurn(turn, goal, end);
      } catch (error) {
        // What can't be saved must not go on by itself.
        logger.error('The end of a goal turn could not be saved:', error);
        this.turn = undefined;
        const reason = `Its state could not be saved: ${getErrorMessage(error)}`;
        const paused = transitionGoal(goal, this.now(), { status: 'paused', lastReason: reason });
        this.ledger.publish('pause', { ...this.ledger.snapshot, goal: paused, activity: 'idle' });
      }
    });
  }

  private async concludeTurn(turn: TurnState, goal: GoalRecord, end: GoalTurnEnd): Promise<void> {
    const { permit, proposal, isWindDown } = turn;
    const isIdle = !end.progressed && !proposal;
    const next = reduceGoalTurnFinished(this.ledger.snapshot, {
      now: this.now(),
      tokensUsed: end.tokens,
      noProgressTurns: isIdle ? (goal.noProgressTurns ?? 0) + 1 : 0,
      ...(isWindDown && { windDownTurnId: permit.turnId }),
    });
    this.ledger.audit = proposal?.audit;
    const isActive = next.status === 'active' && end.outcome === 'finished';
    const claim = isActive && proposal?.isReady ? proposal : undefined;
    const isCheckpointDue =
      isActive &&
      !claim &&
      this.evidenceBytes > GOAL_VERIFIER_REQUEST_BYTE_LIMIT * CHECKPOINT_SHARE;
    const pending = isCheckpointDue ? { permit, recordUuid: randomUUID() } : undefined;
    await this.ledger.step('turn_finished', next, { ...(pending && { pending }), isQuiet: true });
    this.turn = undefined;
    if (claim) {
      this.ledger.publish('turn_finished', { ...this.ledger.snapshot, activity: 'verifying' });
      void this.judge(claim, permit);
      return;
    }
    this.ledger.publish('turn_finished', this.ledger.snapshot);
    if (next.status !== 'active') return;
    if (end.outcome === 'cancelled') await this.pause(GOAL_PAUSE_REASON_INTERRUPTED);
    else if (end.outcome === 'failed') {
      await this.pause(cutReason(end.reason || 'The turn failed.'));
    } else if (isWindDown) {
      const reason = 'The token budget is used up.';
      const limited = transitionGoal(next, this.now(), {
        status: 'usage_limited',
        lastReason: reason,
      });
      await this.ledger.step('usage_limited', limited);
    } else if ((next.noProgressTurns ?? 0) >= MAX_IDLE_TURNS) await this.pause(NO_PROGRESS_REASON);
    else if (pending) void this.makeRoom(pending);
    else this.goOn('turn_finished');
  }

  /** Whoever waits comes first; else the next turn is the goal's own. */
  private goOn(cause: GoalStateCause): void {
    const { queuedKey } = this;
    const { goal } = this.ledger;
    if (goal?.status !== 'active' || this.turn || this.attempt) return;
    if (queuedKey === undefined) this.askForTurn(cause);
    else {
      this.queuedKey = undefined;
      this.grant(queuedKey, goal);
    }
  }

  private askForTurn(cause: GoalStateCause): void {
    if (this.ledger.goal?.status === 'active' && !this.turn) this.host?.requestTurn(cause);
  }

  // The check of a claim

  private async judge(proposal: GoalProposal, permit: GoalTurnPermit): Promise<void> {
    const attempt = this.startAttempt();
    let verdict: { decision: 'accept' | 'reject'; reason: string };
    try {
      const claim = { proposal, permit, getGoal: () => this.ledger.goal };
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
    await this.concludeAttempt(attempt, async goal => {
      const { decision, reason } = verdict;
      if (decision === 'accept') {
        const { status } = proposal;
        const ended = transitionGoal(goal, this.now(), { status, lastReason: reason });
        await this.ledger.step('verifier_accept', ended);
        return;
      }
      this.feedback = reason;
      await this.ledger.step(
        'verifier_reject',
        transitionGoal(goal, this.now(), { lastReason: reason }),
      );
      if (this.verifierFailures < MAX_VERIFIER_FAILURES) return;
      this.verifierFailures = 0;
      await this.pause(
        cutReason(`${reason} It failed three times. Check the model's connection, and resume it.`),
      );
    });
  }

  // Checkpoints

  private async makeRoom({ recordUuid }: CheckpointPending): Promise<void> {
    const attempt = this.startAttempt();
    let outcome: CheckpointEnd;
    try {
      const records = (await this.options.readTranscript?.()) ?? [];
      const { goal } = this.ledger;
      if (!goal || this.attempt !== attempt) return;
      outcome = await this.options.condense({ records, goal }, attempt.abort.signal);
    } catch (error) {
      if (this.attempt !== attempt) return;
      logger.warn('The evidence for a goal could not be condensed:', error);
      outcome = { kind: 'inconclusive' };
    }
    await this.concludeAttempt(attempt, goal => this.settleCheckpoint(goal, recordUuid, outcome));
  }

  private async settleCheckpoint(
    goal: GoalRecord,
    uuid: string,
    outcome: CheckpointEnd,
  ): Promise<void> {
    // An attempt that came to nothing is made again when as much has been added once more.
    this.evidenceBytes = outcome.kind === 'condensed' ? 0 : this.evidenceBytes / 2;
    const next = concludeCheckpoint(goal, outcome, { uuid, now: this.now() });
    const cause = this.feedback === undefined ? 'checkpoint' : 'verifier_reject';
    await this.ledger.step(next.status === 'blocked' ? 'blocked' : cause, next, { uuid });
  }

  private startAttempt(): Attempt {
    const attempt = { abort: new AbortController() };
    this.attempt = attempt;
    return attempt;
  }

  /** Drops the result of an attempt that something newer has overtaken. */
  private concludeAttempt(
    attempt: Attempt,
    settle: (goal: GoalRecord) => Promise<void>,
  ): Promise<void> {
    return this.ledger.inTurn(async () => {
      const { goal } = this.ledger;
      if (this.attempt !== attempt || goal?.status !== 'active') return;
      try {
        await settle(goal);
      } catch (error) {
        logger.error('The result of a check could not be saved:', error);
        this.feedback = `The result of the check could not be saved: ${getErrorMessage(error)}`;
      }
      if (this.attempt !== attempt) return;
      this.attempt = undefined;
      const cause = 'checkpoint';
      if (this.ledger.snapshot.activity !== 'idle') {
        this.ledger.publish(cause, { ...this.ledger.snapshot, activity: 'idle' });
      }
      this.goOn(cause);
    });
  }

  // What is kept

  restore(records: readonly object[]): Promise<void> {
    // Read by the transcript's own reader.
    const chain = records as readonly ChatRecord[];
    return this.ledger.inTurn(async () => {
      const recovery = selectGoalRecoveryFromRecords(chain);
      if (recovery.kind === 'unsupported') {
        this.state = 'unavailable';
        throw new GoalPersistenceUnavailableError(recovery.reason);
      }
      this.restored = { cause: undefined, pending: undefined };
      if (recovery.kind === 'none') return;
      const { payload } = recovery;
      if (recovery.kind === 'legacy') await this.options.journal(randomUUID(), payload);
      this.ledger.snapshot = payload.snapshot;
      this.ledger.audit = payload.blockedAudit;
      this.restored = { cause: payload.cause, pending: payload.checkpointPending };
      const { goal } = payload.snapshot;
      if (payload.cause === 'verifier_reject') this.feedback = goal?.lastReason;
      if (goal?.status === 'active') {
        const window = buildGoalEvidenceCheckpointWindow({ records: chain, goal });
        this.evidenceBytes = measureEvidence(window);
      }
    });
  }

  getRecoveryCause(): GoalStateCause | undefined {
    return this.restored?.cause;
  }

  /** Goes on with what was under way when the session was left. */
  async activateRestoredWork(): Promise<void> {
    this.assertOperational();
    this.activation ??= this.ledger.inTurn(async () => {
      this.assertOperational();
      if (!this.restored) {
        throw new GoalPersistenceUnavailableError('Goal restore preparation has not started');
      }
      const { cause, pending } = this.restored;
      if (cause) this.ledger.publish(cause, this.ledger.snapshot, true);
      if (pending) void this.makeRoom(pending);
      else this.goOn(cause ?? 'resume');
    });
    return this.activation;
  }

  dispose(): void {
    if (this.state === 'disposed') return;
    const reason = 'Goal runtime disposed';
    const host = this.turn?.host ?? this.host;
    this.state = 'disposed';
    this.turn = undefined;
    this.queuedKey = undefined;
    this.feedback = undefined;
    this.cancelAttempt(reason);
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
    const permit = this.turn?.permit;
    return goalContext && permit?.turnId === goalContext.turnId
      ? goalTurnContext.run({ ...permit }, run)
      : goalTurnContext.exit(run);
  }

  private getCurrent(permit: GoalTurnPermit): { turn: TurnState; goal: GoalRecord } {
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
  return tokenBudget !== undefined && tokensUsed >= tokenBudget;
}

const logger = createDebugLogger('GOALS');
