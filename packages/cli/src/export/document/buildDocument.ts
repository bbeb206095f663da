/*
 * Builds the export document from a collected session: each message becomes one block, and the
 * metadata is put around them. Texts, paths, lists and pictures pass through one shared budget,
 * and the ids of plans and tasks through one shared id table. Losses are counted in a single
 * diagnostics object, which decides whether the document calls itself complete. The finished
 * document is fitted to its envelope and validated before it is returned.
 */
import type { PlanEntry, ToolCallContent } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { createBreather } from '@tarn-code/core/utils/async/breathe';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { CollectedSession } from '../collectSessionData.ts';
import type { ExportMessage, ExportToolCall } from '../exportContext.ts';
import { toToolInput } from '../view/toolInput.ts';
import { DiagnosticCounter, ExportDocumentBudget, OpaqueDocumentIds } from './documentBudget.ts';
import type {
  ExportBlock,
  ExportDocument,
  ExportMetadata,
  FileDiff,
  ResultPreview,
  TodoPreview,
  ToolBlock,
} from './documentTypes.ts';
import { assertExportTranscriptDocumentV1 } from './documentValidation.ts';
import { fitDocumentToEnvelope } from './envelope.ts';
import { makePatch, readPatch } from './patchText.ts';
import { classifyPermissionResolutionForExport } from './permissionOutcome.ts';
import { hasRasterSignature } from './rasterImages.ts';
import { applyRecordExportPolicy } from './recordPolicy.ts';

export const EXPORT_TRANSCRIPT_RENDERER_VERSION = '1';
/**
 * Counts characters. It bounds titles, shell output and result previews, but not the prose of
 * messages.
 */
const MAX_PREVIEW_LENGTH = 4_000;
const MAX_LABEL_LENGTH = 200;

/** Lives as long as one document is made. */
interface Policy {
  /**
   * One for the whole document, so that `isTruncated` speaks for all blocks and labels together.
   */
  budget: ExportDocumentBudget;
  /**
   * Shared by all plans, so a task and the `blockedBy` entries that name it are looked up in the
   * same table.
   */
  ids: OpaqueDocumentIds;
}

/** What all formats say of a session, with everything taken out that is nobody else's business. */
export async function createExportTranscriptDocumentV1(
  { messages, metadata, startTime }: CollectedSession,
  records: readonly unknown[] = [],
): Promise<ExportDocument> {
  const diagnostics = new DiagnosticCounter();
  // False makes the document incomplete, even if nothing was lost on the way here.
  const isKnown = applyRecordExportPolicy(records, diagnostics);
  const policy = { budget: new ExportDocumentBudget(diagnostics), ids: new OpaqueDocumentIds() };
  const breathe = createBreather();
  const blocks: ExportBlock[] = [];
  for (const message of messages) {
    // A missing or unreadable timestamp parses to NaN. The block then goes without `time`, as NaN
    // would turn into null in JSON.
    const time = Date.parse(message.timestamp ?? '');
    blocks.push({ ...toBlock(message, policy), ...(Number.isFinite(time) && { time }) });
    await breathe();
  }
  const { budget } = policy;
  // Gives an object to spread, so that a missing value leaves out the key instead of setting it to
  // undefined.
  const label = (name: string, value: string | undefined) => {
    const text = budget.label(value, MAX_LABEL_LENGTH, name);
    return text === undefined ? {} : { [name]: text };
  };
  // Made before the document, because `diagnostics` and `truncated` are read while that is put
  // together and would miss whatever these labels add.
  const facts: Partial<ExportMetadata> = {
    ...label('repository', metadata.gitRepo),
    ...label('branch', metadata.gitBranch),
    ...label('model', metadata.model),
  };
  const { promptCount, totalTokens, filesWritten, linesAdded, linesRemoved } = metadata;
  // Only undefined is left out below; a usage of 0 percent is still told.
  const { contextUsagePercent: percent } = metadata;
  const document: ExportDocument = {
    version: 1,
    rendererVersion: EXPORT_TRANSCRIPT_RENDERER_VERSION,
    blocks,
    diagnostics: diagnostics.toArray(),
    metadata: {
      complete: isKnown && !diagnostics.hasCompletenessLoss(),
      truncated: budget.isTruncated,
      exportedAt: metadata.exportTime,
      startedAt: startTime,
      ...facts,
      promptCount,
      totalTokens,
      filesWritten,
      linesAdded,
      linesRemoved,
      ...(percent !== undefined && { contextUsagePercent: percent }),
    },
  };
  // Fitting comes before the check, so what was validated is exactly what the caller gets.
  const fitting = await fitDocumentToEnvelope(document, diagnostics);
  await assertExportTranscriptDocumentV1(fitting);
  return fitting;
}

/**
 * The one place where message types are matched to block kinds. Types without a case of their own
 * reach the default, where the type itself serves as the kind and a `text` is needed.
 */
function toBlock(message: ExportMessage, { budget, ids }: Policy): ExportBlock {
  switch (message.type) {
    case 'attachment': {
      // Rounded to whole kilobytes but never below one: 300 bytes give 1 KB, and 2,560 bytes give
      // 3 KB.
      const size = `${Math.max(1, Math.round(message.size / 1024))} KB`;
      return { kind: 'image', label: budget.plainText(`${message.mimeType}, ${size}`) };
    }
    case 'plan':
      return { kind: 'plan', plan: toTodoPreview(message.entries, message.planId, budget, ids) };
    case 'picture':
      return toPicture(message, budget);
    case 'shell':
      return {
        kind: 'shell',
        command: budget.plainText(message.command),
        output: budget.plainText(cutPreview(message.output)),
      };
    case 'tool':
      // A refused call becomes a permission block with an outcome instead of a tool block with a
      // status.
      return message.call.refusal === undefined
        ? { kind: 'tool', ...toToolBlock(message.call, budget) }
        : toPermission(message.call, message.call.refusal, budget);
    case 'assistant':
    case 'thinking':
      return { kind: message.type, text: budget.text(message.text) };
    case 'notice':
      return {
        kind: 'notice',
        text: budget.plainText(message.text),
        ...(message.isNews && { source: 'background_notification' }),
      };
    default:
      return { kind: message.type, text: budget.plainText(message.text) };
  }
}

function toPicture(
  { mimeType, data }: { mimeType: string; data: string },
  budget: ExportDocumentBudget,
): ExportBlock {
  // Four base64 characters hold three bytes, so 4,096 characters are 3,072 bytes or 3 KB. Padding
  // is not taken off, which hardly matters at this precision.
  const size = `${Math.max(1, Math.round((data.length * 3) / 4 / 1024))} KB`;
  const label = budget.plainText(`${mimeType}, ${size}`);
  // The signature is checked first, so data that does not match its type never reaches the budget.
  // A picture that fails either test keeps its label and loses its data.
  const isShown = hasRasterSignature(data, mimeType) && budget.takesPicture(data.length);
  return { kind: 'image', label, ...(isShown && { mimeType, data }) };
}

/** A call that never ran, because nobody allowed it. */
function toPermission(
  call: ExportToolCall,
  refusal: string,
  budget: ExportDocumentBudget,
): ExportBlock {
  const input = toToolInput(call.toolName, call.rawInput, budget);
  // Turns the recorded decision into the word that the document uses, such as `reject` into
  // `rejected`.
  const { value: outcome } = classifyPermissionResolutionForExport(refusal);
  const diffs = toDiffs(call, budget);
  // With what the user has said to the model about it.
  const result = sanitizeResultPreview({ kind: 'text', text: joinTexts(call.content) }, budget);
  return {
    kind: 'permission',
    title: toTitle(call, budget),
    outcome,
    ...(input && { input }),
    ...(diffs.length > 0 && { diffs }),
    ...(result && { result }),
  };
}

/**
 * An empty title counts as missing, and so does an empty tool name; the fixed name is the last
 * resort.
 */
function toTitle({ title, toolName }: ExportToolCall, budget: ExportDocumentBudget): string {
  return budget.plainText(cutText(title || toolName || 'tool_call', MAX_PREVIEW_LENGTH));
}

/** The arguments themselves are raw data; only what a reader needs of them is shown. */
function toToolBlock(call: ExportToolCall, budget: ExportDocumentBudget): ToolBlock {
  const { toolName, kind = 'other', status, content, rawInput } = call;
  // The tool name goes along because it decides how the raw arguments are read.
  const input = toToolInput(toolName, rawInput, budget);
  const diffs = toDiffs(call, budget);
  // With the changes themselves there is no need to say that the session has kept no more.
  const text = diffs.length > 0 && status === 'completed' ? '' : joinTexts(content);
  // An empty text gives undefined here, and the block then has no `result` key at all.
  const result = sanitizeResultPreview({ kind: 'text', text }, budget);
  return {
    title: toTitle(call, budget),
    toolKind: kind,
    status,
    ...(input && { input }),
    ...(diffs.length > 0 && { diffs }),
    ...(result && { result }),
  };
}

/**
 * Prefers the patch that the session has kept, as it is there even when the full texts are not.
 * Otherwise a patch is made from the old and new text of each diff entry. The result is an empty
 * list when the call has neither, and the callers then leave out `diffs`.
 */
function toDiffs({ content, diff }: ExportToolCall, budget: ExportDocumentBudget): FileDiff[] {
  const kept = readPatch(diff?.text);
  if (diff && kept) return [{ path: budget.path(diff.fileName), patch: budget.plainText(kept) }];
  const diffs = content.flatMap(entry => {
    if (entry.type !== 'diff') return [];
    const patch = budget.plainText(makePatch(entry.oldText, entry.newText));
    return { path: budget.path(entry.path), patch };
  });
  return budget.array(diffs);
}

/**
 * Takes the text entries alone, one per line. Diffs are skipped, since `toDiffs` shows them.
 */
function joinTexts(content: readonly ToolCallContent[]): string {
  return content.flatMap(entry => (entry.type === 'content' ? entry.content.text : [])).join('\n');
}

/**
 * Gives undefined for a missing or blank preview, so that callers can leave out the key. Any kind
 * other than `text` is read from `summary` and comes back as `generic`.
 */
export function sanitizeResultPreview(
  preview: { kind: string; text?: string; summary?: string },
  budget: ExportDocumentBudget,
): ResultPreview | undefined {
  const given = preview.kind === 'text' ? preview.text : preview.summary;
  if (!given?.trim()) return undefined;
  // Cut before the budget sees it, so a huge output is charged only for its preview. Blanks around
  // the text are kept; trimming was just for the test.
  const text = budget.plainText(cutPreview(given));
  return preview.kind === 'text' ? { kind: 'text', text } : { kind: 'generic', summary: text };
}

/**
 * Text of exactly 4,000 characters stays whole. From 4,001 on it is cut and gets an ellipsis on a
 * line of its own, so the result can be slightly longer than the limit.
 */
function cutPreview(text: string): string {
  return text.length > MAX_PREVIEW_LENGTH ? `${cutText(text, MAX_PREVIEW_LENGTH)}\n…` : text;
}

/**
 * Used for each `plan` message. The original ids don't appear in the preview; they are replaced
 * through `ids`.
 */
function toTodoPreview(
  entries: readonly PlanEntry[],
  planId: string | undefined,
  budget: ExportDocumentBudget,
  ids: OpaqueDocumentIds,
): TodoPreview {
  return {
    kind: 'todo_list',
    entries: budget.array(entries).map(({ content, status, priority, _meta: meta }, index) => {
      // The extra data of a task has no reliable shape, so it is read defensively: without it, the
      // entry still shows its content, status and priority.
      const todo = readMember(meta, 'tarnTodo');
      const blockedBy = isRecord(todo) ? todo['blockedBy'] : undefined;
      return {
        id: ids.get('todo', readText(todo, 'id') ?? `${index}`),
        content: budget.plainText(content),
        status,
        priority,
        ...(Array.isArray(blockedBy) && {
          blockedBy: budget.array(blockedBy).map(id => ids.get('todo', String(id))),
        }),
      };
    }),
    ...(planId !== undefined && { planId: ids.get('plan', planId) }),
  };
}
