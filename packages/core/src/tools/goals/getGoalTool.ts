/*
 * Answers with JSON on the state of the session's Goal and the evidence for it. The tool hands the
 * runtime, the permit of the current turn and the last known Goal to an invocation, which fetches
 * the worker's view and checks that it still fits the permit. The evidence is then reduced in two
 * steps: the summary view shortens older previews, and `keepNewest` drops the oldest entries until
 * the rest fits. Without a runtime or a permit, the answer says that no Goal is active and adds
 * the last one if there is any.
 */
import { STALE_GOAL_TURN_MESSAGE } from '../../goals/goalErrors.ts';
import { capPreviewBytes, type GoalEvidenceCatalog } from '../../goals/goalEvidence.ts';
import type { GoalRuntime } from '../../goals/goalRuntime.ts';
import type { GoalRecord, GoalSnapshot, GoalTurnPermit } from '../../goals/goalState.ts';
import { goalTurnContext } from '../../runtime/asyncContexts.ts';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { type EarlierResult, Kind, type ToolResult } from '../base/toolTypes.ts';

export interface GetGoalParams {
  view?: 'summary' | 'full';
}

const SUMMARY_PREVIEW_BYTE_LIMIT = 160;
/** Characters of the evidence. A longer answer would be cut somewhere in the middle. */
const CATALOG_ROOM = { summary: 12_000, full: 36_000 };

const DESCRIPTION = `Reads the Goal of this session: its state, what the last check found missing, and the evidence so far, which you cite by its uuid when you claim the Goal with ${ToolNames.UPDATE_GOAL}.`;

const SCHEMA = {
  type: 'object',
  properties: {
    view: {
      type: 'string',
      enum: ['summary', 'full'],
      description: 'full: longer previews of older evidence (default summary).',
    },
  },
  additionalProperties: false,
};

export const GetGoalTool = defineTool<GetGoalParams>({
  name: ToolNames.GET_GOAL,
  description: DESCRIPTION,
  kind: Kind.Read,
  schema: SCHEMA,
  isOutputMarkdown: false,
  shouldDefer: true,
  maxOutputChars: 40_000,
  invoke(params, config) {
    const runtime = config.getGoalRuntime();
    // Taken when the call is created, so an answer outside of a Goal turn describes the Goal as it
    // stood then.
    const lastGoal = runtime?.getSnapshot().goal ?? undefined;
    return new GetGoalInvocation(params, runtime, goalTurnContext.getStore(), lastGoal);
  },
});

export class GetGoalInvocation extends BaseToolInvocation<GetGoalParams> {
  private readonly runtime: GoalRuntime | undefined;
  private readonly permit: GoalTurnPermit | undefined;
  private readonly lastGoal: GoalRecord | undefined;
  private earlierResults: readonly EarlierResult[] = [];

  constructor(
    params: GetGoalParams,
    runtime: GoalRuntime | undefined,
    permit: GoalTurnPermit | undefined,
    lastGoal?: GoalRecord,
  ) {
    super(params);
    this.runtime = runtime;
    this.permit = permit;
    this.lastGoal = lastGoal;
  }

  getDescription(): string {
    return 'Read the current goal';
  }

  /**
   * Has to be called before `execute`, which passes the list on to the runtime; without it the
   * runtime gets an empty one.
   */
  setEarlierResults(results: readonly EarlierResult[]): void {
    this.earlierResults = results;
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const { runtime } = this;
    // A call is made before its turn is known, and runs inside of it.
    const permit = this.permit ?? goalTurnContext.getStore();
    if (!runtime || !permit) return this.describeNoTurn();
    const view = await waitForAbortable(
      runtime.getGoalForWorker(permit, this.earlierResults),
      signal,
    );
    // Also stops a call whose signal was aborted although the view still arrived.
    signal.throwIfAborted();
    // The Goal can be replaced or revised during the wait. Evidence of another goal or revision
    // must not be given out under this permit, so the call fails instead.
    if (view.goalId !== permit.goalId || view.revision !== permit.revision) {
      throw new Error(STALE_GOAL_TURN_MESSAGE);
    }
    const snapshot = runtime.getSnapshotForPermit(permit);
    // Anything but "full", a missing `view` included, counts as the summary.
    const viewName = this.params.view === 'full' ? 'full' : 'summary';
    const isFull = viewName === 'full';
    const { evidenceCatalog: catalog, verifierFeedback } = view;
    const answer = {
      active: true,
      view: viewName,
      snapshot: isFull ? snapshot : summarizeSnapshot(snapshot),
      ...(catalog && {
        evidenceCatalog: keepNewest(
          isFull ? catalog : summarizeCatalog(catalog, permit.turnId),
          CATALOG_ROOM[viewName],
        ),
      }),
      ...(verifierFeedback && { verifierFeedback }),
    };
    return {
      llmContent: JSON.stringify(answer),
      returnDisplay: `Active goal · revision ${permit.revision}`,
    };
  }

  private describeNoTurn(): ToolResult {
    const { lastGoal } = this;
    if (!lastGoal) {
      return {
        llmContent: '{"active":false}',
        returnDisplay: 'No active Goal is available for this turn.',
      };
    }
    const { status, turnCount } = lastGoal;
    const turns = `${turnCount} ${turnCount === 1 ? 'turn' : 'turns'}`;
    return {
      llmContent: JSON.stringify({ active: false, lastGoal }),
      returnDisplay: `No Goal turn is permitted · last Goal ${status} after ${turns}`,
    };
  }
}

/**
 * Replaces the claims of the checkpoint with their number. Each level on the way is copied, so the
 * object that came from the runtime is not changed. Without a checkpoint there is nothing to
 * shorten and the snapshot is returned as it is.
 */
function summarizeSnapshot(snapshot: GoalSnapshot): object {
  const { goal } = snapshot;
  if (!goal?.evidenceCheckpoint) return snapshot;
  const { claims, ...checkpoint } = goal.evidenceCheckpoint;
  const evidenceCheckpoint = { ...checkpoint, claimCount: claims.length };
  return { ...snapshot, goal: { ...goal, evidenceCheckpoint } };
}

/** What is new, and what has been condensed already, stays as it is. */
function summarizeCatalog(
  catalog: GoalEvidenceCatalog,
  currentTurnId: string,
): GoalEvidenceCatalog {
  let shortenedPreviews = 0;
  const entries = catalog.entries.map(entry => {
    if (entry.provenance === 'goal_checkpoint' || entry.turnId === currentTurnId) return entry;
    const preview = capPreviewBytes(entry.preview, SUMMARY_PREVIEW_BYTE_LIMIT);
    // A preview that already fits comes back equal; its entry is kept and not counted as
    // shortened.
    if (preview === entry.preview) return entry;
    shortenedPreviews++;
    return { ...entry, preview };
  });
  return { ...catalog, entries, ...(shortenedPreviews > 0 && { shortenedPreviews }) };
}

/** A judge reads the older evidence all the same; it only can't be cited. */
function keepNewest(catalog: GoalEvidenceCatalog, room: number): object {
  // A running total of the entries' JSON length. It leaves out the separators and the rest of the
  // answer; the full view's room of 36,000 stays below the tool's output limit of 40,000 to leave
  // space for those.
  let size = 0;
  const fits = (entry: object) => {
    size += JSON.stringify(entry).length;
    return size <= room;
  };
  // The search runs from the newest entry back and stops at the first that no longer fits. With
  // room for 12,000 and entries of 5,000, 6,000 and 4,000 from old to new, the total goes 4,000,
  // 10,000, 15,000: index 0 fails, `first` is 1, and the last two stay. If all fit, -1 + 1 gives
  // 0. If even the newest is too long, no entry is left.
  const first = catalog.entries.findLastIndex(entry => !fits(entry)) + 1;
  if (first === 0) return catalog;
  const entries = catalog.entries.slice(first);
  // Turns whose entries were all dropped must vanish from `turnIds` too, or the list would name
  // turns without evidence.
  const shown = new Set(entries.map(({ turnId }) => turnId));
  const turnIds = catalog.turnIds.filter(turnId => shown.has(turnId));
  return { ...catalog, entries, turnIds, olderEntriesLeftOut: first };
}
