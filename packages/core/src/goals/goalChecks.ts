/** The two things a goal asks another model for: a verdict on its claims, and shorter evidence. */
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import type { CheckpointOutcome } from './goalCheckpoint.ts';
import {
  buildEvidenceCatalog,
  checkpointEvidenceItems,
  EvidenceReader,
  findCursor,
  repeatedBlockerCoverageCatalogued,
} from './goalEvidence.ts';
import type { GoalRuntimeOptions } from './goalRuntimeTypes.ts';
import {
  type BlockedAudit,
  type GoalRecord,
  type GoalTurnPermit,
  transitionGoal,
} from './goalState.ts';
import { BLOCKED_POLICY, fitEvidence, type GoalProposal } from './goalVerifier.ts';

/** In so many turns the same obstacle has to come before it counts. */
export const REPETITIONS = 3;

/**
 * Counts stalled attempts since the last one that shortened the evidence or found room. The third
 * of them blocks the goal.
 */
const MAX_CHECKPOINT_STALLS = 3;

/** An obstacle that may only be one of the moment. */
export function isRepeatedObstacle({ status, blockerKind = 'repeated' }: GoalProposal): boolean {
  return status === 'blocked' && blockerKind === 'repeated';
}

export function continueAudit(
  current: BlockedAudit | undefined,
  { blockerKind = 'repeated', reason }: GoalProposal,
  turnId: string,
): BlockedAudit {
  // The reason is compared word for word, so the same obstacle told in other words starts again at
  // 1.
  const fingerprint = `${blockerKind}\n${reason}`;
  if (current?.fingerprint !== fingerprint) return { fingerprint, count: 1, turnIds: [turnId] };
  // For one obstacle in turns t1 to t4 the count goes 1, 2, 3, 3, and the ids end as t2, t3, t4.
  // Both stop growing at REPETITIONS.
  const turnIds = [...current.turnIds, turnId].slice(-REPETITIONS);
  return { fingerprint, count: Math.min(REPETITIONS, current.count + 1), turnIds };
}

export async function judgeProposal(
  { readTranscript, verify }: Pick<GoalRuntimeOptions, 'readTranscript' | 'verify'>,
  {
    proposal,
    permit,
    getGoal,
  }: { proposal: GoalProposal; permit: GoalTurnPermit; getGoal: () => GoalRecord | null },
  signal: AbortSignal,
): Promise<{ decision: 'accept' | 'reject'; reason: string }> {
  const records = (await readTranscript?.()) ?? [];
  // Asked for only after the transcript has been read, because the goal can change or go away
  // during that wait.
  const goal = getGoal();
  if (!goal) throw new Error('The Goal is gone.');
  // Only a repeated obstacle has to pass this check. All other proposals go straight to the
  // verifier.
  const isProven =
    !isRepeatedObstacle(proposal) ||
    repeatedBlockerCoverageCatalogued(buildEvidenceCatalog(records, goal));
  if (!isProven) {
    const reason =
      'The obstacle has to show in what tools or the user have said in each of the last turns, not only in your own words.';
    return { decision: 'reject', reason };
  }
  const reader = new EvidenceReader(goal);
  const evidence = [
    ...checkpointEvidenceItems(goal),
    ...records.slice(findCursor(records, goal) + 1).flatMap(record => {
      // Every record is read, even one that is then dropped, because the reader has to see each
      // call before the output that belongs to it.
      const item = reader.read(record);
      const isWanted = !hasOnlyLooked(record) || proposal.evidenceRefs.includes(record.uuid);
      return item && isWanted ? [item] : [];
    }),
  ];
  const { turnId: currentTurnId } = permit;
  const input = { goal, currentTurnId, proposal, evidence, blockedPolicy: BLOCKED_POLICY };
  return await verify(fitEvidence(input), signal);
}

/** Files that the agent has read on its way prove something only when it names them. */
function hasOnlyLooked({ message }: ChatRecord): boolean {
  // A message without tool responses has no names, and `every` is true for an empty list. Without
  // the length check, plain text from the user or the agent would be dropped as well.
  const names = (message?.parts ?? []).flatMap(part => part.functionResponse?.name ?? []);
  return names.length > 0 && names.every(name => LOOKING.has(name));
}

const LOOKING: ReadonlySet<string> = new Set([
  ToolNames.READ_FILE,
  ToolNames.LIST_DIRECTORY,
  ToolNames.GLOB,
  ToolNames.GREP_SEARCH,
]);

export type CheckpointEnd = CheckpointOutcome | { kind: 'inconclusive' };

/** The goal after an attempt to shorten its evidence. `uuid` is the record that will tell of it. */
export function concludeCheckpoint(
  goal: GoalRecord,
  outcome: CheckpointEnd,
  { uuid, now }: { uuid: string; now: number },
): GoalRecord {
  const before = goal.checkpointStalls ?? 0;
  // An inconclusive attempt keeps the count as it was. With 2 stalls before, it stays at 2, a
  // stalled one makes it 3, and the other two outcomes set it back to 0.
  const stalls = { room: 0, condensed: 0, stalled: before + 1, inconclusive: before }[outcome.kind];
  if (stalls >= MAX_CHECKPOINT_STALLS) {
    const lastReason =
      'The evidence has grown too large to be judged, and would not get shorter. Set a smaller Goal.';
    return transitionGoal(goal, now, { status: 'blocked', lastReason });
  }
  // A count of 0 is stored as no count. After condensing, the cursor moves to the record `uuid`,
  // so the checkpoint stands in for what came before it.
  return transitionGoal(goal, now, {
    checkpointStalls: stalls || undefined,
    ...(outcome.kind === 'condensed' && {
      evidenceCheckpoint: outcome.checkpoint,
      evidenceCursor: { recordId: uuid },
    }),
  });
}
