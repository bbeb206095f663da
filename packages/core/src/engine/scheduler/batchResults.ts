/** The steps that bring the results of a finished batch into their final form and record them. */

import { stat } from 'node:fs/promises';
import type { SessionValues } from '../../config/values.ts';
import type { FileReadCache } from '../../files/fileReadCache.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { type AnswerBudgetConfig, getAnswerBudget } from '../../models/answerBudget.ts';
import type { DeclarativeTool } from '../../tools/base/toolBase.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { ToolCallRequestInfo } from '../../tools/base/toolTypes.ts';
import type { PartUnion } from '../content/contentTypes.ts';
import {
  consumeAssociatedFinalizerEntries,
  isToolResultBoundaryDiagnosticsEnabled,
  observeFinalizerEntries,
} from '../content/resultBoundaryDiagnostics.ts';
import { isAlreadyTruncated, persistAndTruncateToolResult } from '../toolOutput/persistedOutput.ts';
import { type TruncationConfig, truncateLlmContent } from '../toolOutput/truncation.ts';
import type { CallEntry } from './callEntry.ts';
import {
  collectTextSlots,
  enforceFunctionResponseBudget,
  type FinalizerEntry,
  getResponseTextLength,
} from './responseBudget.ts';
import type { CompletedToolCall } from './toolCallRecords.ts';
import { extractTextFromPartListUnion } from './toolResponses.ts';
import type { GoalToolResultProvenance, ToolResultRecorder } from './toolResultRecorder.ts';

/** Saves a text that is far too long for the model, and gives what stands in for it. */
export async function maybePersistLargeToolResult(
  config: TruncationConfig,
  callId: string,
  tool: Pick<DeclarativeTool, 'name' | 'maxOutputChars' | 'truncateKeep'>,
  content: PartUnion,
  promptId?: string,
): Promise<{ content: PartUnion; persistedOutputFiles?: string[] }> {
  const { name: toolName, maxOutputChars, truncateKeep: keep } = tool;
  const threshold = config.getTruncateToolOutputThreshold();
  // A threshold of zero or less switches off the saving altogether, even for tools that set a
  // limit of their own.
  if (EXEMPT_TOOLS.has(toolName) || threshold <= 0) return { content };
  const text = extractTextFromPartListUnion(content);
  // A tool's own limit is exact. The general threshold gets headroom, so a text barely above it is
  // not saved for the sake of a few lines: with a threshold of 100, 2,100 characters still pass.
  const limit = maxOutputChars ?? threshold + SIZE_HEADROOM;
  if (text.length <= limit || isAlreadyTruncated(text)) return { content };
  // With only `keep` set, a text has to exceed the threshold plus headroom to get here, but is
  // then cut with the bare threshold. Lines are unlimited, so characters alone decide.
  if (keep || maxOutputChars !== undefined) {
    // The tool says how much of its output is worth reading, and which end.
    const size = { threshold: maxOutputChars ?? threshold, lines: Number.POSITIVE_INFINITY };
    const limits = { ...size, ...(keep && { keep }) };
    const cut = await truncateLlmContent(config, toolName, content, limits, promptId);
    // An empty list means that the text was shortened but no file holds it. Results that were left
    // alone carry no list at all.
    return { content: cut.content, persistedOutputFiles: cut.outputFile ? [cut.outputFile] : [] };
  }
  const saved = await persistAndTruncateToolResult(callId, toolName, text, config);
  if (saved.outputFile) {
    log.debug(`Persisted ${toolName} result (${saved.bytesWritten} bytes) to ${saved.outputFile}`);
  }
  const persistedOutputFiles = saved.outputFile ? [saved.outputFile] : [];
  // A single part or a string had all its text in `text`, so the stub alone replaces it.
  if (!Array.isArray(content)) return { content: saved.content, persistedOutputFiles };
  // The stub stands for the text of all parts, so only media may follow it. Keeping the text parts
  // would send the long output after all.
  const media = content.filter(
    item => typeof item !== 'string' && (item.inlineData || item.fileData),
  );
  return { content: [{ text: saved.content }, ...media], persistedOutputFiles };
}

/** Cuts the texts of all responses together down to what one batch may send. */
export function applyBatchOutputBudget(
  config: Pick<SessionValues, 'getSessionId'> & AnswerBudgetConfig,
  calls: CompletedToolCall[],
): CompletedToolCall[] {
  const budget = getAnswerBudget(config);
  const isObserved = isToolResultBoundaryDiagnosticsEnabled();
  // Without a limit there is nothing to cut, but diagnostics still want to see the batch, so
  // observing alone is reason enough to go on.
  if (budget === Number.POSITIVE_INFINITY && !isObserved) return calls;

  const entries = calls.map(({ request, response }) => ({
    callId: request.callId,
    toolName: request.name,
    responseParts: response.responseParts,
    persistedOutputFiles: response.persistedOutputFiles,
    artifacts: response.artifacts,
  }));
  const promptIds = new Map(calls.map(({ request }) => [request.callId, request.prompt_id]));
  const finalised = finalizeToolResponses(config, entries, budget, promptIds, isObserved);
  // Entries and calls are matched by position, so the finaliser has to keep their order. The
  // length is measured anew because the parts may have been cut, and `estimateText` in the
  // scheduler trusts `contentLength` before it measures anything.
  return calls.map((call, index) => {
    const { responseParts, persistedOutputFiles } = finalised[index] ?? call.response;
    const contentLength = getResponseTextLength(responseParts);
    return {
      ...call,
      response: { ...call.response, responseParts, persistedOutputFiles, contentLength },
    };
  });
}

/** The same, but nothing is lost: what is cut and lies nowhere yet is saved, and its result says where. */
export async function boundBatchResults(
  config: TruncationConfig & AnswerBudgetConfig & { getFileReadCache(): FileReadCache },
  calls: CompletedToolCall[],
): Promise<CompletedToolCall[]> {
  // A trial run: it shows which results would be cut, before anything is written to disk.
  const bounded = applyBatchOutputBudget(config, calls);
  const isCut = ({ response }: CompletedToolCall, index: number) =>
    getResponseTextLength(bounded[index]?.response.responseParts ?? []) <
    getResponseTextLength(response.responseParts);
  if (!calls.some(isCut)) return bounded;
  // Takes the untouched calls and the trial run, since a cut shows only in the comparison of the
  // two.
  await noteCutReads(config, calls, bounded);
  const saved = calls.map(async (call, index) => {
    const { request, response } = call;
    // A result that already has a file needs no second one, and one that fits needs none.
    if (response.persistedOutputFiles?.length || !isCut(call, index)) return call;
    const { callId, name } = request;
    const { responseParts } = response;
    // The prefix that is protected from cutting is kept apart from the text of its slot. It is put
    // back here, or the saved file would lack it.
    const text = collectTextSlots([{ callId, toolName: name, responseParts }])
      .map(slot => (slot.protectedPrefix ?? '') + slot.text)
      .join('\n');
    const { outputFile } = await persistAndTruncateToolResult(callId, name, text, config);
    // If saving fails, the call goes on without a file and is still cut below, so the budget holds
    // either way.
    if (!outputFile) return call;
    return { ...call, response: { ...response, persistedOutputFiles: [outputFile] } };
  });
  // Starts again from the uncut calls, not from the trial run, because now the entries carry the
  // paths of the saved files. Cutting the trial run again would shorten texts that were already
  // shortened.
  return applyBatchOutputBudget(config, await Promise.all(saved));
}

/** Of a file that the budget has cut, the model has not seen the whole, whatever was read. */
export async function noteCutReads(
  config: { getFileReadCache(): FileReadCache },
  calls: readonly CompletedToolCall[],
  bounded: readonly CompletedToolCall[],
): Promise<void> {
  for (const [index, { tool, invocation, response }] of calls.entries()) {
    // Only reads count here, and only their first location. Other tools get an empty list and are
    // skipped below.
    const [location] =
      tool?.name === ToolNames.READ_FILE ? (invocation?.toolLocations() ?? []) : [];
    const shown = bounded[index]?.response.responseParts ?? [];
    if (!location || getResponseTextLength(shown) >= getResponseTextLength(response.responseParts))
      continue;
    // The cache is told by file status, not by path. A file that has vanished since the read has
    // no status, and is passed over without failing the batch.
    const status = await stat(location.path, { bigint: true }).catch(() => undefined);
    if (status) config.getFileReadCache().markReadCut(status);
  }
}

/** A failure of the recorder costs a record, not the turn. */
export function recordToolResults(
  recorder: ToolResultRecorder | undefined,
  calls: readonly CompletedToolCall[],
  entries: readonly Pick<CallEntry, 'recordId'>[] = [],
): void {
  // Entries belong to calls by position. Without entries the record id is undefined, and without a
  // recorder the loop does nothing.
  for (const [index, { request, status, response }] of calls.entries()) {
    const { visionBridgeNotice } = response;
    // The `try` sits inside the loop, so one failed record does not cost the records of the calls
    // after it.
    try {
      recorder?.recordToolResult?.(
        response.responseParts,
        {
          callId: response.callId,
          status,
          executionStatus: response.executionStatus,
          resultDisplay: response.resultDisplay,
          persistedOutputFiles: response.persistedOutputFiles,
          artifacts: response.artifacts,
          ...(visionBridgeNotice && { visionBridgeNotice }),
          error: response.error,
          errorType: response.errorType,
        },
        goalToolResultProvenance(request),
        entries[index]?.recordId,
      );
    } catch (error) {
      log.error(`Could not record the result of ${request.name}:`, error);
    }
  }
}

/**
 * Calls outside a goal get no provenance. Within one, only the two tools that read or update the
 * goal itself are marked as 'goal_runtime'; any other tool carries the context alone. The context
 * is copied, so the record does not share its top-level object with the request.
 */
export function goalToolResultProvenance({
  name,
  goalContext,
}: Pick<ToolCallRequestInfo, 'name' | 'goalContext'>): GoalToolResultProvenance | undefined {
  if (!goalContext) return undefined;
  const isBookkeeping = name === ToolNames.GET_GOAL || name === ToolNames.UPDATE_GOAL;
  return {
    goalContext: { ...goalContext },
    ...(isBookkeeping && { provenance: 'goal_runtime' }),
  };
}

/**
 * Cuts the entries and, when diagnostics are on, reports them before and after. The entries passed
 * in must stay as they were, since both the comparison and the first report read them after the
 * cut.
 */
function finalizeToolResponses(
  config: Pick<SessionValues, 'getSessionId'>,
  entries: FinalizerEntry[],
  budget: number,
  promptIds: ReadonlyMap<string, string>,
  isObserved: boolean,
): FinalizerEntry[] {
  // Results that fit but for a hook's few words are not worth cutting. Without a budget none is made.
  const limit = budget > 0 ? budget + SIZE_HEADROOM : budget;
  // A budget of 1,000 arrives here as 3,000, zero stays zero, and infinity stays infinity.
  const finalised = enforceFunctionResponseBudget(entries, limit);
  if (!isObserved) return finalised;
  // Parts are compared by identity, so a part that was rebuilt counts as changed even with equal
  // text. The set holds positions in the batch, not call ids.
  const changed = new Set(
    entries.flatMap(({ responseParts }, index) =>
      responseParts.every((part, place) => part === finalised[index]?.responseParts[place])
        ? []
        : [index],
    ),
  );
  // Taken once, before both reports, so that input and output are described for the same followed
  // entries.
  const followed = consumeAssociatedFinalizerEntries(entries);
  const observe = (stage: 'finalizer_input' | 'finalizer_output', list: FinalizerEntry[]) =>
    observeFinalizerEntries(config, stage, list, changed, promptIds, followed);
  observe('finalizer_input', entries);
  observe('finalizer_output', finalised);
  return finalised;
}

/** Reading a saved output must not save it again; the others are meant to be read whole. */
const EXEMPT_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.READ_FILE,
  ToolNames.SKILL,
  ToolNames.STRUCTURED_OUTPUT,
]);
/**
 * Counted in characters, and used twice: on top of the threshold for a single result and on top of
 * the budget for a batch.
 */
const SIZE_HEADROOM = 2_000;
const log = createDebugLogger('TOOL_SCHEDULER');
