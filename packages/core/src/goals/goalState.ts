/** The goal of a session as data: what is kept of it, and how it changes. Nothing here has a memory. */
import { isRecord } from '../utils/json/isRecord.ts';
import { GoalInvalidTransitionError } from './goalErrors.ts';

/**
 * Written into each snapshot and record built here. The parsers below accept this number alone, so
 * raising it makes them turn away what was stored before.
 */
export const GOAL_STATE_VERSION = 2;
export const GOAL_PAUSE_REASON_COMMAND = 'You paused it.';
export const GOAL_PAUSE_REASON_INTERRUPTED = 'You interrupted the work.';

/**
 * One list gives both the type and the check at run time, so a status added here passes the
 * parsers too.
 */
export const GOAL_STATUSES = ['active', 'paused', 'complete', 'blocked', 'usage_limited'] as const;
export type GoalStatus = (typeof GOAL_STATUSES)[number];

/** "running": a turn works for the goal; "verifying": its claim to have met it is being checked. */
export type GoalActivity = 'idle' | 'running' | 'verifying';

const GOAL_STATE_CAUSES = [
  ...(['create', 'replace', 'edit', 'pause', 'resume', 'turn_finished', 'checkpoint'] as const),
  ...(['verifier_accept', 'verifier_reject', 'complete', 'blocked', 'usage_limited'] as const),
  ...(['clear', 'migrated'] as const),
];
export type GoalStateCause = (typeof GOAL_STATE_CAUSES)[number];

/** What a piece of evidence can prove. */
export const PROOF_KINDS = ['user_statement', 'assistant_claim', 'tool_observation'] as const;
export type ProofKind = (typeof PROOF_KINDS)[number];

/** The evidence for a revision begins behind this record of the transcript. */
export interface EvidenceCursor {
  recordId: string;
}

export interface GoalCheckpointClaim {
  id: string;
  proofKind: ProofKind;
  claim: string;
}

export interface GoalEvidenceCheckpoint {
  checkpointId: string;
  claims: GoalCheckpointClaim[];
}

export interface GoalRecord {
  goalId: string;
  /** Rises when the user changes the objective. */
  revision: number;
  objective: string;
  status: GoalStatus;
  evidenceCursor: EvidenceCursor;
  turnCount: number;
  activeTimeMs: number;
  tokensUsed: number;
  tokenBudget?: number;
  createdAt: number;
  updatedAt: number;
  lastReason?: string;
  windDownTurnId?: string;
  noProgressTurns?: number;
  checkpointStalls?: number;
  evidenceCheckpoint?: GoalEvidenceCheckpoint;
}

/**
 * Fills `clearedGoal` of a snapshot, which the parser accepts only where `goal` is null.
 */
export interface GoalOrder {
  goalId: string;
  revision: number;
  updatedAt: number;
}

export interface GoalSnapshot {
  v: typeof GOAL_STATE_VERSION;
  goal: GoalRecord | null;
  activity: GoalActivity;
  clearedGoal?: GoalOrder;
}

/** The right of one turn to work for the goal; the same members tie records of the transcript to it. */
export interface GoalTurnPermit {
  goalId: string;
  revision: number;
  turnId: string;
}

/**
 * `count` has to equal the length of `turnIds` and stays between 1 and 3; `isBlockedAudit` turns
 * away anything else.
 */
export interface BlockedAudit {
  fingerprint: string;
  count: number;
  turnIds: string[];
}

export interface CheckpointPending {
  permit: GoalTurnPermit;
  /** Of the record that will conclude the checkpoint. */
  recordUuid: string;
}

export interface GoalStateRecord {
  v: typeof GOAL_STATE_VERSION;
  cause: GoalStateCause;
  snapshot: GoalSnapshot;
  checkpointPending?: CheckpointPending;
  blockedAudit?: BlockedAudit;
}

/**
 * One object shared by everyone who imports it. Build a new snapshot instead of writing into this
 * one.
 */
export const EMPTY_GOAL_SNAPSHOT: GoalSnapshot = {
  v: GOAL_STATE_VERSION,
  goal: null,
  activity: 'idle',
};

// What comes from a transcript or another program. Anything odd gives nothing.

type Check = (value: unknown) => boolean;

/**
 * Stricter than `isString`: an empty string fails here. It guards ids and the objective, while
 * cursors, claims and reasons may be empty.
 */
const isText: Check = value => typeof value === 'string' && value !== '';
const isString: Check = value => typeof value === 'string';
const isNumber: Check = value => typeof value === 'number' && Number.isFinite(value);
/**
 * `Number()` only satisfies the type checker; `isInteger` has already turned away everything that
 * is not a number.
 */
const isCount: Check = value => Number.isInteger(value) && Number(value) >= 0;
const isPositive: Check = value => Number.isInteger(value) && Number(value) >= 1;
const isOneOf =
  (values: readonly unknown[]): Check =>
  value =>
    values.includes(value);

/**
 * Strict in both directions. A key that neither table names makes the whole value fail, so a new
 * member of a stored type must be entered in its table or its records stop parsing. A missing
 * required member reaches its check as undefined and fails there; an optional one may be absent or
 * undefined.
 */
function hasShape(
  value: unknown,
  required: Readonly<Record<string, Check>>,
  optional: Readonly<Record<string, Check>> = {},
): boolean {
  if (!isRecord(value)) return false;
  return (
    Object.keys(value).every(key => Object.hasOwn(required, key) || Object.hasOwn(optional, key)) &&
    Object.entries(required).every(([key, check]) => check(value[key])) &&
    Object.entries(optional).every(([key, check]) => value[key] === undefined || check(value[key]))
  );
}

const PERMIT = { goalId: isText, revision: isPositive, turnId: isText };
const ORDER = { goalId: isText, revision: isPositive, updatedAt: isNumber };

const isClaim: Check = value =>
  hasShape(value, { id: isString, proofKind: isOneOf(PROOF_KINDS), claim: isString });

/**
 * Has to be kept in step with `GoalRecord`: a member that can be missing belongs in
 * `GOAL_OPTIONAL`, otherwise goals without it are refused.
 */
const GOAL_REQUIRED = {
  goalId: isText,
  revision: isPositive,
  objective: isText,
  status: isOneOf(GOAL_STATUSES),
  evidenceCursor: (value: unknown) => hasShape(value, { recordId: isString }),
  turnCount: isCount,
  activeTimeMs: isNumber,
  // Fractions pass, unlike with `isCount`; negative and infinite amounts do not.
  tokensUsed: (value: unknown) => isNumber(value) && Number(value) >= 0,
  createdAt: isNumber,
  updatedAt: isNumber,
};
const GOAL_OPTIONAL = {
  tokenBudget: isNumber,
  lastReason: isString,
  windDownTurnId: isString,
  noProgressTurns: isCount,
  checkpointStalls: isCount,
  evidenceCheckpoint: (value: unknown) =>
    hasShape(value, {
      checkpointId: isString,
      claims: claims => Array.isArray(claims) && claims.every(isClaim),
    }),
};

export function isGoalStatus(value: unknown): value is GoalStatus {
  return isOneOf(GOAL_STATUSES)(value);
}

export function isGoalStateCause(value: unknown): value is GoalStateCause {
  return isOneOf(GOAL_STATE_CAUSES)(value);
}

export function isGoalTurnPermit(value: unknown): value is GoalTurnPermit {
  return hasShape(value, PERMIT);
}

/** True for none, too. */
export function isBlockedAudit(value: unknown): value is BlockedAudit | undefined {
  if (value === undefined) return true;
  if (!hasShape(value, { fingerprint: isText, count: isPositive, turnIds: Array.isArray })) {
    return false;
  }
  // The cast holds because the shape was checked just before, though the items of `turnIds` are
  // still unknown until the last check.
  const { count, turnIds } = value as BlockedAudit;
  // A count of 2 with two turn ids passes; a count of 3 with two ids fails, and so does a count of
  // 4 with four.
  return count <= 3 && turnIds.length === count && turnIds.every(isText);
}

export function parseGoalOrder(value: unknown): GoalOrder | undefined {
  // The copy is deep, so later changes to the input don't reach the result.
  return hasShape(value, ORDER) ? structuredClone(value as GoalOrder) : undefined;
}

export function parseGoalContext(value: unknown): GoalTurnPermit | undefined {
  // A shallow copy is enough here: the checked members are strings and a number.
  return isGoalTurnPermit(value) ? { ...value } : undefined;
}

export function parseGoalSnapshotV2(value: unknown): GoalSnapshot | undefined {
  const members = {
    v: isOneOf([GOAL_STATE_VERSION]),
    // Null means that there is no goal, and is valid. A missing `goal` is not, since undefined
    // fails both tests.
    goal: (goal: unknown) => goal === null || hasShape(goal, GOAL_REQUIRED, GOAL_OPTIONAL),
    activity: isOneOf(['idle', 'running', 'verifying']),
  };
  if (!hasShape(value, members, { clearedGoal: it => parseGoalOrder(it) !== undefined }))
    return undefined;
  const snapshot = value as GoalSnapshot;
  // Either a goal is there or it was cleared. A snapshot that claims both contradicts itself.
  if (snapshot.goal && snapshot.clearedGoal) return undefined;
  return structuredClone(snapshot);
}

export function parseGoalStateRecordPayloadV2(value: unknown): GoalStateRecord | undefined {
  const required = {
    v: isOneOf([GOAL_STATE_VERSION]),
    cause: isGoalStateCause,
    // A stored record has to be at rest: "running" and "verifying" are refused although the
    // snapshot alone would parse. A snapshot that doesn't parse gives undefined here, which fails
    // as well.
    snapshot: (it: unknown) => parseGoalSnapshotV2(it)?.activity === 'idle',
  };
  const optional = {
    checkpointPending: (it: unknown) =>
      hasShape(it, { permit: isGoalTurnPermit, recordUuid: isText }),
    blockedAudit: isBlockedAudit,
  };
  if (!hasShape(value, required, optional)) return undefined;
  const record = structuredClone(value as GoalStateRecord);
  // The shape says nothing about whether the members fit each other, so the pending checkpoint is
  // compared with the goal last. A mismatch discards the whole record, not just the checkpoint.
  return record.checkpointPending && !isPossiblePending(record, record.checkpointPending)
    ? undefined
    : record;
}

/**
 * The permit must belong to this very goal at this very revision, so a checkpoint from before an
 * edit of the objective doesn't count. The goal has to be active, and the concluding record can't
 * be the one at which the evidence already begins.
 */
function isPossiblePending(
  { cause, snapshot: { goal } }: GoalStateRecord,
  { permit, recordUuid }: CheckpointPending,
): boolean {
  return (
    goal?.status === 'active' &&
    permit.goalId === goal.goalId &&
    permit.revision === goal.revision &&
    recordUuid !== goal.evidenceCursor.recordId &&
    (cause === 'turn_finished' || cause === 'verifier_reject')
  );
}

// Steps

export function createGoal(
  goalId: string,
  objective: string,
  now: number,
  cursor: EvidenceCursor,
  tokenBudget?: number,
): GoalRecord {
  return {
    goalId,
    revision: 1,
    objective,
    status: 'active',
    evidenceCursor: { ...cursor },
    turnCount: 0,
    activeTimeMs: 0,
    tokensUsed: 0,
    // A transcript can't hold infinity.
    ...(tokenBudget !== undefined && Number.isFinite(tokenBudget) && { tokenBudget }),
    createdAt: now,
    updatedAt: now,
  };
}

/**
 * Unlike `Partial`, it names undefined openly, because that is how a member gets removed.
 */
type GoalChanges = { [Member in keyof GoalRecord]?: GoalRecord[Member] | undefined };

/** A member that is given without a value is taken away. */
export function transitionGoal(goal: GoalRecord, now: number, changes: GoalChanges): GoalRecord {
  // Judged by the status before the change. A goal active since 1000 and paused at 4000 gains 3000
  // ms; resuming it at 9000 adds nothing for the pause. A clock that was set back adds 0 instead
  // of taking time away.
  const running = goal.status === 'active' ? Math.max(0, now - goal.updatedAt) : 0;
  const next = {
    ...goal,
    ...changes,
    activeTimeMs: goal.activeTimeMs + running,
    updatedAt: now,
  };
  // An undefined in `changes` first overwrites the old value in the spread, then drops out here.
  const kept = Object.entries(next).filter(([, value]) => value !== undefined);
  // Only members that may be missing are ever given without a value.
  return Object.fromEntries(kept) as unknown as GoalRecord;
}

export interface FinishedTurn {
  now: number;
  tokensUsed?: number | undefined;
  lastReason?: string;
  windDownTurnId?: string;
  noProgressTurns?: number;
}

/**
 * Gives the next goal record and leaves `current` as it was. A paused goal is accepted too, so a
 * turn that ends after the pause still has its tokens counted. Without a goal the status is
 * undefined, which throws like a finished one.
 */
export function reduceGoalTurnFinished(current: GoalSnapshot, finished: FinishedTurn): GoalRecord {
  const { goal } = current;
  if (goal?.status !== 'active' && goal?.status !== 'paused') {
    throw new GoalInvalidTransitionError(
      'Only an active or paused Goal can finish a turn',
      current,
    );
  }
  const { now, tokensUsed = 0, lastReason, windDownTurnId, noProgressTurns } = finished;
  // Members left out of `finished` keep their old value. A `noProgressTurns` of 0 becomes
  // undefined and so removes the counter, while 2 is stored as 2.
  return transitionGoal(goal, now, {
    turnCount: goal.turnCount + 1,
    tokensUsed: goal.tokensUsed + Math.max(0, tokensUsed),
    ...(lastReason !== undefined && { lastReason }),
    ...(windDownTurnId !== undefined && { windDownTurnId }),
    ...(noProgressTurns !== undefined && { noProgressTurns: noProgressTurns || undefined }),
  });
}

/** For a goal of the older kind. Nothing works for it before the user says so. */
export function createMigratedGoalState(input: {
  goalId: string;
  objective: string;
  recordUuid: string;
  now: number;
}): GoalStateRecord {
  // Trimmed before the test, so an objective of nothing but spaces throws as well.
  const objective = input.objective.trim();
  if (!objective) throw new Error('Migrated Goal objective must not be empty');
  const goal = createGoal(input.goalId, objective, input.now, { recordId: input.recordUuid });
  // `createGoal` makes an active goal; the status is overwritten here, so `transitionGoal` counts
  // no active time until it is resumed.
  return {
    v: GOAL_STATE_VERSION,
    cause: 'migrated',
    snapshot: { v: GOAL_STATE_VERSION, goal: { ...goal, status: 'paused' }, activity: 'idle' },
  };
}

/**
 * If `one` is undefined, the first comparison already fails, so its other members are not read.
 */
export function isSamePermit(one: GoalTurnPermit | undefined, other: GoalTurnPermit): boolean {
  return (
    one?.goalId === other.goalId && one.revision === other.revision && one.turnId === other.turnId
  );
}
