/**
 * Keeps a conversation in a form that providers accept: what the model said badly is left out, and
 * each call has exactly one answer, right behind it.
 */
import type { Content, Part } from '../content/contentTypes.ts';
import { isDegradedPlaceholderTurn, isValidContent } from './responseValidation.ts';

/** The conversation as the model should see it. */
export function extractCuratedHistory(history: readonly Content[] = []): Content[] {
  const curated: Content[] = [];
  for (let index = 0; index < history.length; ) {
    const entry = history[index]!;
    // User entries are taken unchecked. When the model run between two of them is dropped, they
    // meet here and are merged.
    if (entry.role === 'user') {
      appendCuratedContent(curated, entry);
      index++;
      continue;
    }
    const end = findRunEnd(history, index, 'model');
    const run = history.slice(index, end);
    // One invalid turn drops the whole run up to the next user entry, good turns included.
    // Placeholders are filtered out only after this check, so they do not cost their neighbours
    // their place.
    if (run.every(isValidContent)) {
      curated.push(...run.filter(turn => !isDegradedPlaceholderTurn(turn)));
    }
    index = end;
  }
  return curated;
}

/** Two user entries in a row become one. */
export function appendCuratedContent(curated: Content[], content: Content): void {
  const last = curated.at(-1);
  if (content.role !== 'user' || last?.role !== 'user') {
    curated.push(content);
    return;
  }
  const parts = [...(last.parts ?? []), ...(content.parts ?? [])];
  // The last entry may be an object of the caller's history, so it is replaced by a new one and
  // its parts are not extended in place.
  curated[curated.length - 1] = { ...last, parts };
}

export interface PartLocation {
  turnIdx: number;
  partIdx: number;
}

export interface ModelTurnScan {
  modelIdx: number;
  /** Ids of the turn's calls with the names of the tools. */
  expected: Map<string, string>;
  /** Where each id is answered. */
  matched: Map<string, Array<PartLocation & { part: Part }>>;
  /** Behind the last user entry that was looked at. */
  scanEnd: number;
  /** Where the answers belong. */
  adjacentIdx: number;
}

/**
 * Collects the calls of one model turn and the answers in the user entries right behind it,
 * without changing anything. The indexes in the result hold only until the history is next
 * changed.
 */
export function scanModelTurn(history: readonly Content[], modelIdx: number): ModelTurnScan {
  const expected = new Map<string, string>();
  for (const { functionCall } of history[modelIdx]?.parts ?? []) {
    // Calls without an id cannot be matched and are left out. An id that occurs twice in the turn
    // counts once.
    if (functionCall?.id) expected.set(functionCall.id, functionCall.name || 'unknown');
  }
  let adjacentIdx = modelIdx + 1;
  while (isPlaceholderAt(history, adjacentIdx)) adjacentIdx++;

  // The search ends at the first entry that is not the user's, so an answer behind a further model
  // turn counts as missing. With no user entry at all, `scanEnd` equals `adjacentIdx`.
  const scanEnd = findRunEnd(history, adjacentIdx, 'user');
  const matched: ModelTurnScan['matched'] = new Map();
  for (let turnIdx = adjacentIdx; turnIdx < scanEnd; turnIdx++) {
    for (const [partIdx, part] of (history[turnIdx]?.parts ?? []).entries()) {
      const id = part.functionResponse?.id;
      if (!id) continue;
      // Locations are gathered in history order, which lets planRepair treat the first one as the
      // answer to keep.
      const locations = matched.get(id) ?? [];
      locations.push({ turnIdx, partIdx, part });
      matched.set(id, locations);
    }
  }
  return { modelIdx, expected, matched, scanEnd, adjacentIdx };
}

export interface RepairPlan {
  modelIdx: number;
  scanEnd: number;
  adjacentIdx: number;
  /** Calls without any answer: id and tool. */
  synthesizeIds: Array<readonly [id: string, name: string]>;
  /** Answers that stand in a later entry than they should. */
  hoistedParts: Part[];
  /**
   * Positions as they were when scanned; applyRepair must use them before it splices the history.
   */
  removalTargets: PartLocation[];
  droppedDuplicates: CallReference[];
}

export interface CallReference {
  callId: string;
  name: string;
}

export function planRepair(scan: ModelTurnScan): RepairPlan {
  const { modelIdx, scanEnd, adjacentIdx } = scan;
  const plan: RepairPlan = {
    modelIdx,
    scanEnd,
    adjacentIdx,
    synthesizeIds: [],
    hoistedParts: [],
    removalTargets: [],
    droppedDuplicates: [],
  };
  for (const [callId, name] of scan.expected) {
    // The earliest answer wins. With calls `a` and `b` at index 0, `b` answered at 1 and both at
    // 2, the `a` from 2 is hoisted, and the second `b` is only removed.
    const [first, ...duplicates] = scan.matched.get(callId) ?? [];
    if (!first) {
      plan.synthesizeIds.push([callId, name]);
      continue;
    }
    if (first.turnIdx !== adjacentIdx) {
      plan.hoistedParts.push(first.part);
      plan.removalTargets.push(first);
    }
    for (const duplicate of duplicates) {
      plan.removalTargets.push(duplicate);
      plan.droppedDuplicates.push({ callId, name });
    }
  }
  return plan;
}

/** What the model reads where a call has no result. */
export const ORPHAN_TOOL_USE_REPAIR_REASON =
  'The tool call was interrupted: it has no result, and it may or may not have had an effect.';

export interface RepairResult {
  /** Calls that got an answer saying that there is none. */
  injected: CallReference[];
  /**
   * One item for each removed copy, so three answers to one call list its id twice.
   */
  droppedDuplicates: CallReference[];
}

/** Changes the list, but no entry in it: others may hold them. */
export function repairOrphanedToolUseTurns(
  history: Content[],
  reason: string = ORPHAN_TOOL_USE_REPAIR_REASON,
  { preserveCallIds }: { preserveCallIds?: ReadonlySet<string> } = {},
): RepairResult {
  const result: RepairResult = { injected: [], droppedDuplicates: [] };
  // applyRepair changes only what lies behind `index`, and the length is read anew in each round,
  // so entries put in on the way do not upset the loop.
  for (let index = 0; index < history.length; index++) {
    const entry = history[index];
    if (entry?.role !== 'model' || !entry.parts?.some(part => part.functionCall?.id)) continue;
    const plan = planRepair(scanModelTurn(history, index));
    // Preserved ids are only spared a made-up answer. Real answers to them are still moved, and
    // their duplicates still dropped.
    plan.synthesizeIds = plan.synthesizeIds.filter(([id]) => !preserveCallIds?.has(id));
    // Hoisted parts need no check of their own, since each has a removal target too.
    if (plan.synthesizeIds.length === 0 && plan.removalTargets.length === 0) continue;
    applyRepair(history, plan, reason);
    result.injected.push(...plan.synthesizeIds.map(([callId, name]) => ({ callId, name })));
    result.droppedDuplicates.push(...plan.droppedDuplicates);
  }
  return result;
}

function applyRepair(history: Content[], plan: RepairPlan, reason: string): void {
  const { adjacentIdx, scanEnd, removalTargets } = plan;
  const turns = history.slice(adjacentIdx, scanEnd).map((turn, offset) => {
    // The slice starts at `adjacentIdx`, so the offset is added to get back to the index recorded
    // in the scan.
    const gone = removalTargets.filter(target => target.turnIdx === adjacentIdx + offset);
    if (gone.length === 0) return turn;
    const isKept = (_: Part, partIdx: number) => !gone.some(target => target.partIdx === partIdx);
    return { ...turn, parts: turn.parts?.filter(isKept) };
  });

  // Without a user entry behind the call the slice is empty, and a new one is made to hold the
  // answers.
  const [adjacent = { role: 'user' as const }, ...later] = turns;
  const answers = plan.synthesizeIds.map(
    ([id, name]): Part => ({ functionResponse: { id, name, response: { error: reason } } }),
  );
  const present = adjacent.parts ?? [];
  // Answers come first and what the user says last: a lone text `x` behind an unanswered call `a`
  // becomes the answer to `a`, then `x`.
  const parts = [
    ...present.filter(part => part.functionResponse),
    ...plan.hoistedParts,
    ...answers,
    ...present.filter(part => !part.functionResponse),
  ];
  // An entry left without parts goes; one whose `parts` is undefined stays.
  const kept = [{ ...adjacent, parts }, ...later].filter(turn => turn.parts?.length !== 0);
  history.splice(adjacentIdx, scanEnd - adjacentIdx, ...kept);
}

function isPlaceholderAt(history: readonly Content[], index: number): boolean {
  const entry = history[index];
  return entry?.role === 'model' && isDegradedPlaceholderTurn(entry);
}

/**
 * Returns the index behind the run, or `start` itself when the entry there has another role or
 * does not exist.
 */
function findRunEnd(history: readonly Content[], start: number, role: Content['role']): number {
  let end = start;
  while (history[end]?.role === role) end++;
  return end;
}
