/** Whether the rounds of a review lead anywhere. */
import type { LedgerClosure } from './findingsLedger.ts';
import { birthRound } from './ledgerIds.ts';
import type { ReviewLedger } from './ledgerMarker.ts';

/** What is new in a round. */
export interface RoundCensus {
  fresh: number;
  /** New findings that the mending of earlier ones has brought. Missing when that can't be measured. */
  induced?: number;
}

/** A round that could not measure neither counts nor begins anew. */
export function countStreak({ fresh, induced }: RoundCensus, before: number): number {
  if (induced === undefined) return before;
  return fresh > 0 && induced * 2 >= fresh ? before + 1 : 0;
}

/** From here on only what is grave is posted. */
export function isChurning(previous: Pick<ReviewLedger, 'streak'> | undefined): boolean {
  return (previous?.streak ?? 0) >= RAISED_FLOOR_STREAK;
}

const RAISED_FLOOR_STREAK = 2;
/** Raising the floor has not helped either. */
export const BLOCKING_STREAK = RAISED_FLOOR_STREAK + 1;

export function nonConvergenceCritical(
  { fresh, induced = 0 }: RoundCensus,
  streak: number,
  round: number,
): string {
  return `This pull request is not converging. Of the ${fresh} defects round ${round} newly identified, ${induced} were introduced by the previous round's fixes for this review's own findings — the ${streak}${ordinalSuffix(streak)} round counted against the churn bar (rounds that could not measure carry the count rather than reset it), and in every counted round at least half of its newly identified defects were introduced by the previous round's fixes. Filing more findings will not close this: split the change into pieces that can be reviewed by themselves, or reconsider its approach, and request a review again after that. (Counted by the review from its own ledger and diff; it blocks so the decision is a person's.)`;
}

function ordinalSuffix(count: number): string {
  if (Math.floor((count % 100) / 10) === 1) return 'th';
  return ['th', 'st', 'nd', 'rd'][count % 10] ?? 'th';
}

export interface ConvergenceFacts {
  prevHadCritical: boolean;
  thisCriticals: number;
  fresh: number;
  prevFresh: number;
  floorEngaged: boolean;
  prevPostedSuggestion: boolean;
  prevCriticals: number;
  prevTruncated: boolean;
}

export interface ConvergenceAssessment {
  shape: 'persistently-critical';
  recommendation: 'land-with-residual-risk';
  criticals: number;
  fresh: number;
  prevFresh: number;
  prevTruncated: boolean;
}

/** Only Criticals are left, and they don't get fewer: somebody has to decide how to go on. */
export function convergenceAssessment(facts: ConvergenceFacts): ConvergenceAssessment | null {
  const { prevHadCritical, thisCriticals, fresh, prevFresh, prevCriticals, prevTruncated } = facts;
  const isStuck = fresh >= prevFresh && (prevTruncated || thisCriticals >= prevCriticals);
  if (!prevHadCritical || thisCriticals === 0 || !isStuck) return null;
  if (!facts.floorEngaged || facts.prevPostedSuggestion) return null;
  return {
    shape: 'persistently-critical',
    recommendation: 'land-with-residual-risk',
    criticals: thisCriticals,
    fresh,
    prevFresh,
    prevTruncated,
  };
}

export interface SuccessorChain {
  /** The oldest first. */
  generations: string[][];
  newIds: string[];
}

/** In one file each mending has brought the next finding. */
export function findSuccessorChains(
  closed: readonly LedgerClosure[],
  induced: ReadonlyArray<{ file: string; id: string }>,
): Array<SuccessorChain & { file: string }> {
  const files = [...new Set(induced.map(({ file }) => file))];
  return files.flatMap(file => {
    const ids = closed.filter(({ f }) => f === file).map(({ id }) => id);
    const rounds = [...new Set(ids.map(id => birthRound(id) ?? 0))].sort((a, b) => a - b);
    const generations = rounds.map(round => ids.filter(id => birthRound(id) === round));
    const newIds = induced.filter(it => it.file === file).map(({ id }) => id);
    return generations.length > 0 ? [{ file, generations, newIds }] : [];
  });
}

export function renderSuccessorChain({ generations, newIds }: SuccessorChain): string {
  return [...generations, newIds]
    .map(ids => {
      const rest = ids.length - MAX_CHAIN_IDS_PER_GENERATION;
      const shown = ids.slice(0, MAX_CHAIN_IDS_PER_GENERATION).join('/');
      return rest > 0 ? `${shown} … (+${rest})` : shown;
    })
    .join(' → ');
}

const MAX_CHAIN_IDS_PER_GENERATION = 5;
