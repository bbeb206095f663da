/*
 * Follows tool calls from their first update to their end, cancellation or removal, with one block
 * for each call. toolBlockByCallId leads from the call id to the block, so later updates change
 * that block instead of adding another. The state also holds the latest progress text per call and
 * a pointer to the current top-level call. An update that ends a call drops its progress and may
 * move the pointer back to another call in flight.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { ToolUpdateEvent } from '../events/uiEvents.ts';
import { extractDisplayContentText } from '../previews/outputText.ts';
import { createToolPreview } from '../previews/toolPreviews.ts';
import type { TranscriptDraft } from './copyOnWrite.ts';
import { rebuildPositions } from './indexes.ts';
import { estimateDaemonTranscriptBlockBytes } from './sizeBudget.ts';
import { clearActiveText } from './textStreams.ts';
import { type ToolBlock, TRIMMED_TOOL_BLOCK_ID } from './transcriptState.ts';

/**
 * An update without a status is in neither this set nor the next, so it moves no pointer and drops
 * no progress.
 */
const IN_FLIGHT_TOOL_STATUSES: ReadonlySet<string | undefined> = new Set([
  'pending',
  'in_progress',
  'running',
]);
const TERMINAL_TOOL_STATUSES: ReadonlySet<string | undefined> = new Set([
  'completed',
  'failed',
  'cancelled',
]);

/** Begins the block of a call, or changes what is new about it. */
export function applyToolUpdate(draft: TranscriptDraft, event: ToolUpdateEvent): void {
  const { toolCallId, status, progress, parentToolCallId } = event;
  const blockId = draft.state.toolBlockByCallId.get(toolCallId);
  // The block was trimmed away. Without this check a late update would find no block and append
  // the old call again at the end.
  if (blockId === TRIMMED_TOOL_BLOCK_ID) return;
  const known = draft.findBlock(blockId);
  const changes = describeCall(draft, event, known?.kind === 'tool' ? known : undefined);
  if (known?.kind === 'tool') draft.update(known, changes);
  else {
    // Only texts with the same parent end here, so a subagent's call doesn't cut the main answer
    // in two.
    clearActiveText(draft, parentToolCallId);
    const block = draft.append('tool', event, { toolCallId, ...changes });
    draft.map('toolBlockByCallId').set(toolCallId, block.id);
  }
  if (progress !== undefined) {
    draft.map('toolProgress').set(toolCallId, { text: progress, updatedAt: draft.state.now });
  }
  // Comes after progress is stored, so a last update that carries both leaves no progress behind.
  if (TERMINAL_TOOL_STATUSES.has(status) && draft.state.toolProgress.has(toolCallId)) {
    draft.map('toolProgress').delete(toolCallId);
  }
  // What a subagent calls is a part of the call that has started it.
  if (parentToolCallId === undefined) updateCurrentToolPointer(draft, toolCallId, status);
}

const TOLD = [
  'status',
  'title',
  'toolName',
  'toolKind',
  'provenance',
  'serverId',
  'content',
  'locations',
  'rawInput',
  'rawOutput',
  'a2uiCommands',
] as const;

function describeCall(
  { state }: TranscriptDraft,
  event: ToolUpdateEvent,
  known: ToolBlock | undefined,
): Partial<ToolBlock> {
  const changes: Record<string, unknown> = {};
  // Undefined means not told, and the block keeps its earlier value. Null counts as told and
  // replaces it.
  for (const name of TOLD) if (event[name] !== undefined) changes[name] = event[name];
  if ('rawOutput' in changes) {
    changes['rawOutput'] = compactTaskExecutionOutput(event.rawOutput, state.retainSubagentBlocks);
  }
  if (event.rawInput !== undefined) {
    // An update may bring the input without naming the tool again, so the names known to the block
    // fill in.
    const toolName = event.toolName ?? known?.toolName;
    const toolKind = event.toolKind ?? known?.toolKind;
    const preview = createToolPreview(event.rawInput, { toolName, toolKind });
    if (preview) changes['preview'] = preview;
  }
  // Gives a summary only for an update that ends the call and has text to show. Otherwise an
  // earlier resultPreview stays as it is.
  const summary =
    TERMINAL_TOOL_STATUSES.has(event.status) && extractDisplayContentText(event.content);
  if (summary) changes['resultPreview'] = { kind: 'generic', summary };
  return changes;
}

/** Where what subagents have said isn't wanted, only their figures are kept. */
export function compactTaskExecutionOutput(rawOutput: unknown, retainsAll: boolean): unknown {
  if (retainsAll || !isRecord(rawOutput) || rawOutput['type'] !== 'task_execution') {
    return rawOutput;
  }
  // Names that the output lacks are left out rather than set to undefined.
  return Object.fromEntries(
    KEPT_OF_TASKS.flatMap(name => (name in rawOutput ? [[name, rawOutput[name]]] : [])),
  );
}

const KEPT_OF_TASKS = [
  'type',
  'subagentName',
  'subagentColor',
  'taskDescription',
  'status',
  'executionMode',
  'subagentSessionReady',
  'terminateReason',
  'tokenCount',
  'executionSummary',
  'skills',
];

/**
 * Relies on the block having its new status already, or a call that just ended could be found as
 * the latest again. If A starts and then B, the pointer is at B: when B ends it goes back to A,
 * but when A ends first it stays at B.
 */
function updateCurrentToolPointer(
  { state, blocks }: TranscriptDraft,
  toolCallId: string,
  status: string | undefined,
): void {
  if (IN_FLIGHT_TOOL_STATUSES.has(status)) state.currentToolCallId = toolCallId;
  if (!TERMINAL_TOOL_STATUSES.has(status) || state.currentToolCallId !== toolCallId) return;
  const latest = blocks.findLast(
    block =>
      block.kind === 'tool' &&
      block.parentToolCallId === undefined &&
      IN_FLIGHT_TOOL_STATUSES.has(block.status),
  );
  state.currentToolCallId = latest?.kind === 'tool' ? latest.toolCallId : undefined;
}

/** The turn has been cut off, and with it all calls that ran. */
export function propagateCancellationToInFlightTools(draft: TranscriptDraft): void {
  // Goes by the map and not by parent, so calls inside subagents are cancelled too. Entries that
  // stand for trimmed blocks find none and are passed over.
  for (const blockId of draft.state.toolBlockByCallId.values()) {
    const block = draft.findBlock(blockId);
    if (block?.kind === 'tool' && IN_FLIGHT_TOOL_STATUSES.has(block.status)) {
      draft.update(block, { status: 'cancelled' });
    }
  }
  draft.state.currentToolCallId = undefined;
}

/** The model has thought better of a call, so nothing of it is shown. */
export function discardToolBlock(draft: TranscriptDraft, toolCallId: string): void {
  const block = draft.findBlock(draft.state.toolBlockByCallId.get(toolCallId));
  // Unknown and trimmed calls stop here. A trimmed one thus keeps its mark in the map, and its
  // later updates are still ignored.
  if (!block) return;
  draft.replaceBlocks(draft.blocks.filter(each => each !== block));
  draft.addBytes(-estimateDaemonTranscriptBlockBytes(block));
  // Taking out a block shifts those behind it, so positions are rebuilt before a block is looked
  // up again.
  rebuildPositions(draft);
  draft.map('toolBlockByCallId').delete(toolCallId);
  draft.map('toolProgress').delete(toolCallId);
  if (draft.state.currentToolCallId === toolCallId) draft.state.currentToolCallId = undefined;
}
