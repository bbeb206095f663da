/*
 * Books the token counts of a usage event on the transcript block they belong to. An event with a
 * parent tool call goes to that call's tool block, into `executionSummary` of its raw output;
 * without one it goes to `usage` of an assistant block. Both paths add to what is there through
 * `addUsage` and write through `draft.update`, and an event without a fitting block changes
 * nothing.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import { getNumber } from '../events/accessors.ts';
import type { AssistantUsageEvent, TokenUsage } from '../events/uiEvents.ts';
import type { TranscriptDraft } from './copyOnWrite.ts';
import type { DaemonTranscriptBlock } from './transcriptState.ts';

/** Adds what an answer has cost to its text, and what a subagent has cost to the call that has started it. */
export function applyUsage(draft: TranscriptDraft, event: AssistantUsageEvent): void {
  if (event.parentToolCallId !== undefined) applySubagentUsageToParentTool(draft, event);
  else applyAssistantUsage(draft, event);
}

function applyAssistantUsage(draft: TranscriptDraft, event: AssistantUsageEvent): void {
  // This has to come before the sum: the same tokens would otherwise stand at the tool call and at
  // the answer.
  if (isLegacySubagentUsageDuplicate(draft, event)) return;
  const { state, blocks } = draft;
  // Usage may come when no answer is active any more, so the last one of the turn stands in.
  const target = draft.findBlock(state.activeAssistantBlockId) ?? findAnswerOfTurn(blocks);
  if (target?.kind !== 'assistant') return;
  draft.update(target, { usage: addUsage(target.usage, event.usage) });
}

function applySubagentUsageToParentTool(
  draft: TranscriptDraft,
  { parentToolCallId = '', usage }: AssistantUsageEvent,
): void {
  const block = draft.findBlock(draft.state.toolBlockByCallId.get(parentToolCallId));
  if (block?.kind !== 'tool') return;
  // Raw output that isn't a record, such as text, gives way to a new one here.
  const output = isRecord(block.rawOutput)
    ? block.rawOutput
    : { type: 'task_execution', status: 'running' };
  const summary = readMember(output, 'executionSummary');
  const totals = addUsage(readUsage(summary), usage);
  // The order matters: other fields of the summary stay, the sums replace the old ones. 100 in and
  // 20 out plus 50 and 10 give 150, 30 and a `totalTokens` of 180; cached tokens aren't added to
  // it.
  const executionSummary = {
    ...(isRecord(summary) && summary),
    ...totals,
    totalTokens: totals.inputTokens + totals.outputTokens,
  };
  draft.update(block, { rawOutput: { ...output, executionSummary } });
}

/** Older daemons tell the total of a subagent once more, as if the main agent had used it. */
function isLegacySubagentUsageDuplicate(
  { blocks }: TranscriptDraft,
  { sourceRecordIds = [], usage }: AssistantUsageEvent,
): boolean {
  if (sourceRecordIds.length === 0) return false;
  for (const block of blocks.toReversed()) {
    // An earlier turn can't hold the duplicate.
    if (isTopLevelUser(block)) return false;
    if (block.kind !== 'tool') continue;
    if (!block.sourceRecordIds?.some(id => sourceRecordIds.includes(id))) continue;
    const summary = readMember(block.rawOutput, 'executionSummary');
    if (!isRecord(summary)) return false;
    const told = readUsage(summary);
    // A missing `cachedTokens` counts as 0 on both sides, or equal totals would look different.
    return (
      told.inputTokens === usage.inputTokens &&
      told.outputTokens === usage.outputTokens &&
      told.cachedTokens === (usage.cachedTokens ?? 0)
    );
  }
  return false;
}

function findAnswerOfTurn(
  blocks: readonly DaemonTranscriptBlock[],
): DaemonTranscriptBlock | undefined {
  // Whichever comes last decides: a user block there means that this turn has no answer yet, and
  // the previous turn's answer must not get the usage.
  const last = blocks.findLast(
    block =>
      isTopLevelUser(block) || (block.kind === 'assistant' && block.parentToolCallId === undefined),
  );
  return last?.kind === 'assistant' ? last : undefined;
}

function isTopLevelUser({ kind, parentToolCallId }: DaemonTranscriptBlock): boolean {
  return kind === 'user' && parentToolCallId === undefined;
}

function readUsage(value: unknown): Required<TokenUsage> {
  return {
    inputTokens: getNumber(value, 'inputTokens') ?? 0,
    outputTokens: getNumber(value, 'outputTokens') ?? 0,
    cachedTokens: getNumber(value, 'cachedTokens') ?? 0,
  };
}

function addUsage(sum: TokenUsage | undefined, more: TokenUsage): Required<TokenUsage> {
  return {
    inputTokens: (sum?.inputTokens ?? 0) + more.inputTokens,
    outputTokens: (sum?.outputTokens ?? 0) + more.outputTokens,
    cachedTokens: (sum?.cachedTokens ?? 0) + (more.cachedTokens ?? 0),
  };
}
