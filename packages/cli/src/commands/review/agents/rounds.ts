/**
 * The clock of a review. It says whether there is time for one more round, and keeps why there was none.
 * All of it is best effort: a file that can't be written never fails a step.
 */
import { lstatSync, mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { promptRecordDir } from '../lib/reviewPaths.ts';
import { writeStepFile } from '../lib/stepFiles.ts';
import { runEpoch } from './runLedger.ts';

/**
 * A round is null when it was started without a number, or when its stored number is not a number.
 */
export interface RoundStamp {
  round: number | null;
  atMs: number;
}

/**
 * Stamping the same numbered round again changes nothing, so the round keeps its first start time.
 * Without a number there is nothing to compare, and each call adds a stamp. The file is rewritten
 * from what readRoundStamps lets through, so stamps of an earlier run drop out here.
 */
export function stampRound(planPath: string, round?: number, now: number = Date.now()): void {
  const stamps = readRoundStamps(planPath);
  if (round !== undefined && stamps.some(stamp => stamp.round === round)) return;
  stamps.push({ round: round ?? null, atMs: now });
  tryToWrite(join(promptRecordDir(planPath), ROUND_STAMPS), JSON.stringify(stamps));
}

/** Those of this run: a new capture begins anew. */
export function readRoundStamps(planPath: string): RoundStamp[] {
  // Without a plan file the epoch is 0, which lets through every stamp with a time that is not
  // negative.
  const epoch = runEpoch(planPath) ?? 0;
  const stamps = readRecord(join(promptRecordDir(planPath), ROUND_STAMPS));
  if (!Array.isArray(stamps)) return [];
  // A malformed stamp is dropped by itself and the others still count.
  return stamps.flatMap((stamp: unknown) => {
    const [round, atMs] = [readMember(stamp, 'round'), readMember(stamp, 'atMs')];
    if (typeof atMs !== 'number' || atMs < epoch) return [];
    return [{ round: typeof round === 'number' ? round : null, atMs }];
  });
}

/**
 * A round lasts until the next stamp, and the last one until endMs. Stamps at 0 s and 300 s with
 * an end at 1000 s give spans of 300 and 700, so the answer is 700. Null means that nothing was
 * measured, and the caller falls back to its default.
 */
export function costliestSpanSeconds(stamps: readonly RoundStamp[], endMs: number): number | null {
  if (stamps.length === 0) return null;
  const spans = stamps.map(({ atMs }, index) =>
    Math.round(((stamps[index + 1]?.atMs ?? endMs) - atMs) / 1_000),
  );
  // The lower bound keeps a round that was stamped moments ago, or a clock that was set back, from
  // making the next round look almost free.
  return Math.max(MIN_OBSERVED_ROUND_SECONDS, ...spans);
}

/** What one more round with so many agents will take. */
export function expectedAdmissionSeconds(
  planPath: string,
  round: number | undefined,
  fanOutWidth: number,
  env: NodeJS.ProcessEnv = process.env,
  now: number = Date.now(),
): number {
  // The round that is asked about may already be stamped. Its own stamp must not count as a round
  // before it.
  const stamps = readRoundStamps(planPath).filter(
    stamp => round === undefined || stamp.round !== round,
  );
  const last = stamps.at(-1);
  // A round that began less than two minutes ago is taken to be still running. Its span says
  // nothing yet, so the estimate below measures just the rounds before it, up to its start.
  const isInFlight = last && now - last.atMs < MIN_OBSERVED_ROUND_SECONDS * 1_000;
  if (!isInFlight) return costliestSpanSeconds(stamps, now) ?? DEFAULT_ROUND_SECONDS;
  // Both rounds share the agents that can work at once.
  const single = costliestSpanSeconds(stamps.slice(0, -1), last.atMs) ?? DEFAULT_ROUND_SECONDS;
  const pool = readPositiveInteger(env[AGENT_POOL]) ?? DEFAULT_AGENT_POOL;
  // At least 1, because the number of batches for this width is the divisor below.
  const width = Math.max(1, Math.floor(fanOutWidth));
  // Scales one round by the batches that two rounds need together. With 600 s, a pool of 10 and a
  // width of 8, 16 agents need 2 batches instead of 1, which gives 1200 s. With a width of 15 it
  // is 3 batches instead of 2, so 900 s. With a width of 5 both rounds fit in one batch and it
  // stays at 600 s.
  return Math.ceil((single * Math.ceil((2 * width) / pool)) / Math.ceil(width / pool));
}

/**
 * The remaining seconds go below zero once the deadline has passed.
 */
export interface ReverseAuditBudgetSpent {
  remainingSeconds: number;
  reserveSeconds: number;
  expectedRoundSeconds: number;
}

/** Null while another round fits. */
export function reverseAuditBudgetExhausted(
  env: NodeJS.ProcessEnv,
  expectedRoundSeconds: number,
  now: number = Date.now(),
): ReverseAuditBudgetSpent | null {
  const deadline = readDeadline(env);
  if (deadline === undefined) return null;
  const remainingSeconds = Math.floor(deadline - now / 1_000);
  const reserveSeconds = readSeconds(env['TARN_REVIEW_RESERVE_SECONDS']) ?? DEFAULT_RESERVE_SECONDS;
  // An exact fit still counts: with a reserve of 900 and a round of 600, 1500 remaining seconds
  // admit the round and 1499 do not.
  if (remainingSeconds >= reserveSeconds + expectedRoundSeconds) return null;
  return { remainingSeconds, reserveSeconds, expectedRoundSeconds };
}

export interface VerifyBudgetSpent {
  remainingSeconds: number;
  composeFloorSeconds: number;
}

/** Null while findings may be handed to other reviewers. */
export function verifyBudgetExhausted(
  env: NodeJS.ProcessEnv,
  now: number = Date.now(),
): VerifyBudgetSpent | null {
  const deadline = readDeadline(env);
  const composeFloorSeconds =
    readSeconds(env['TARN_REVIEW_COMPOSE_SECONDS']) ?? DEFAULT_COMPOSE_SECONDS;
  // A floor of 0 switches this check off, as does a missing deadline.
  if (deadline === undefined || composeFloorSeconds <= 0) return null;
  const remainingSeconds = Math.floor(deadline - now / 1_000);
  // Unlike the check for a round, equality stops here: with the default floor, 300 remaining
  // seconds are already too few.
  return remainingSeconds > composeFloorSeconds ? null : { remainingSeconds, composeFloorSeconds };
}

export function verifyBudgetMessage({
  remainingSeconds,
  composeFloorSeconds,
}: VerifyBudgetSpent): string {
  // Rounded down and never negative: 299 seconds read as 4 minutes, and a deadline that has passed
  // reads as 0.
  const minutes = Math.max(0, Math.floor(remainingSeconds / 60));
  const floor = Math.round(composeFloorSeconds / 60);
  return `VERIFY BUDGET: ${minutes} minute(s) remain before this review's deadline — at or below the ${floor}-minute floor compose-review and submission need, so no verification shard will be built. This is a termination rule, not an error: do not rebuild the verifier. Proceed to Step 6 now and compose. Findings that still carry "— [unverified]" keep that tag: compose-review caps the verdict on it and never treats an unverified finding as a confirmed blocker, and everything that earlier rounds confirmed still posts. A review that stops verifying here reports what it proved; one that keeps verifying past the floor is killed before it posts anything.`;
}

export function hasDeadline(env: NodeJS.ProcessEnv): boolean {
  return readDeadline(env) !== undefined;
}

/** Seconds since 1970. */
function readDeadline(env: NodeJS.ProcessEnv): number | undefined {
  // The `||` also turns 0 into undefined, so a deadline of 0 means that there is none.
  return readSeconds(env['TARN_REVIEW_DEADLINE']) || undefined;
}

/**
 * Blank text has to be caught first, since Number('') is 0 and would pass as a real setting.
 * Negative, infinite and non-numeric values give undefined, so that the caller's default applies.
 */
function readSeconds(value: string | undefined): number | undefined {
  const seconds = value?.trim() ? Number(value) : Number.NaN;
  return Number.isFinite(seconds) && seconds >= 0 ? seconds : undefined;
}

/**
 * Zero is refused here, unlike in readSeconds, because the pool size is used as a divisor. A
 * fraction such as 2.5 is refused too.
 */
function readPositiveInteger(value: string | undefined): number | undefined {
  const number = value?.trim() ? Number(value) : 0;
  return Number.isSafeInteger(number) && number > 0 ? number : undefined;
}

/** For the section that says what was not checked. */
export function budgetStopDisclosure(round?: number) {
  const next = round === undefined ? 'the next round' : `round ${round}`;
  const nextZh = round === undefined ? '下一轮' : `第 ${round} 轮`;
  return {
    subject: 'reverse audit',
    reason: `stopped before ${next} by the ${BUDGET_PHRASE}`,
    subjectZh: '反向审计',
    reasonZh: `${BUDGET_PHRASE_ZH}不足，未能开始${nextZh}`,
  };
}

const BUDGET_PHRASE = 'time budget of this review';
const BUDGET_PHRASE_ZH = '本次评审的时间';

/**
 * A stop for lack of time has neither cause nor cap; writeRoundCapStop sets both.
 */
export interface BudgetStop {
  cause?: 'round-cap';
  cap?: number;
  /** Tells the reader of the review. */
  entry: string;
  entryZh: string;
  round: number | null;
  remainingSeconds: number;
  reserveSeconds: number;
  atMs: number;
}

export function writeBudgetStop(
  planPath: string,
  { remainingSeconds, reserveSeconds }: ReverseAuditBudgetSpent,
  round?: number,
  now: number = Date.now(),
): void {
  const { subject, reason, subjectZh, reasonZh } = budgetStopDisclosure(round);
  writeStop(planPath, {
    entry: `${subject}: ${reason}`,
    entryZh: `${subjectZh}：${reasonZh}`,
    round: round ?? null,
    remainingSeconds,
    reserveSeconds,
    atMs: now,
  });
}

export function writeRoundCapStop(
  planPath: string,
  cap: number,
  round?: number,
  now: number = Date.now(),
): void {
  // No time was measured for this kind of stop, so both seconds are 0. The cause tells it apart
  // from a budget that ran out.
  writeStop(planPath, {
    cause: 'round-cap',
    cap,
    entry: `reverse audit: ended after ${cap} round(s), of which the last one still had new findings`,
    entryZh: `反向审计：已达 ${cap} 轮上限，最后一轮仍有新发现`,
    round: round ?? null,
    remainingSeconds: 0,
    reserveSeconds: 0,
    atMs: now,
  });
}

/** The first one stands. */
function writeStop(planPath: string, stop: BudgetStop): void {
  // Asks for a stop of this run, so one left by an earlier run does not hold back the new one.
  if (readBudgetStop(planPath)) return;
  tryToWrite(join(promptRecordDir(planPath), BUDGET_STOP), JSON.stringify(stop, null, 2));
}

/** Of this run. */
export function readBudgetStop(planPath: string): BudgetStop | null {
  const stop = readBudgetStopUnfenced(planPath);
  return stop && stop.atMs >= (runEpoch(planPath) ?? 0) ? stop : null;
}

/**
 * Also returns a stop of an earlier run; readBudgetStop adds the comparison with the plan's time.
 */
export function readBudgetStopUnfenced(planPath: string): BudgetStop | null {
  const stop = readRecord(join(promptRecordDir(planPath), BUDGET_STOP));
  return isBudgetStop(stop) ? stop : null;
}

/**
 * Checks just the two members without which a stop can be neither shown nor dated.
 */
function isBudgetStop(value: unknown): value is BudgetStop {
  return isRecord(value) && typeof value['entry'] === 'string' && typeof value['atMs'] === 'number';
}

/** Whether the caller is the one to print this note of the round. Each doubt speaks for printing it. */
export function claimRetirementDegradeNote(planPath: string, round?: number): boolean {
  const folder = promptRecordDir(planPath);
  const path = join(folder, `retirement-degrade-note-round-${round ?? 'x'}.json`);
  try {
    mkdirSync(folder, { recursive: true });
  } catch {
    // Without the folder nobody can hold a claim, so the note is printed.
    return true;
  }
  try {
    const isThere = lstatSync(path, { throwIfNoEntry: false });
    // A claim left by an earlier run would make the exclusive write below fail and silence the
    // note for this run.
    if (isThere && isStaleClaim(path, planPath)) rmSync(path, { recursive: true, force: true });
  } catch {
    // The claim below decides.
  }
  try {
    // The flag `wx` creates the file only if nothing is there. When two callers come at once, one
    // succeeds and the other gets EEXIST.
    writeFileSync(path, JSON.stringify({ round: round ?? null, atMs: Date.now() }), { flag: 'wx' });
    return true;
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) return true;
    // A regular file is another caller's claim, so this one stays silent. Anything else in that
    // place, or nothing any more, is no claim.
    return !lstatSync(path, { throwIfNoEntry: false })?.isFile();
  }
}

function isStaleClaim(path: string, planPath: string): boolean {
  if (!lstatSync(path).isFile()) return true;
  const atMs = readMember(readRecord(path), 'atMs');
  const capturedAt = statSync(planPath, { throwIfNoEntry: false })?.mtimeMs;
  // A claim without a readable time counts as stale, as does one that can't be compared because
  // the plan is gone.
  return typeof atMs !== 'number' || capturedAt === undefined || atMs < capturedAt;
}

/**
 * A missing file and a broken one both give undefined, which the callers treat as no record.
 */
function readRecord(path: string): unknown {
  try {
    return parseJson(readRegularText(path));
  } catch {
    return undefined;
  }
}

function tryToWrite(path: string, text: string): void {
  try {
    writeStepFile(path, text);
  } catch {
    // The review goes on without it.
  }
}

const ROUND_STAMPS = 'round-stamps.json';
const BUDGET_STOP = 'budget-stop.json';
const AGENT_POOL = 'TARN_REVIEW_AGENT_POOL';
const DEFAULT_AGENT_POOL = 10;
const DEFAULT_RESERVE_SECONDS = 900;
const DEFAULT_COMPOSE_SECONDS = 300;
/**
 * Serves both as the shortest span that is believed and as the time during which a fresh round
 * counts as still running.
 */
const MIN_OBSERVED_ROUND_SECONDS = 120;
const DEFAULT_ROUND_SECONDS = 600;
