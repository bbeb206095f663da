import type { PlanEntry, ToolCallContent } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { CollectedSession } from '../collectSessionData.ts';
import type { ExportMessage, ExportToolCall } from '../exportContext.ts';
import { safePath } from '../redaction/links.ts';
import { DiagnosticCounter, ExportDocumentBudget, OpaqueDocumentIds } from './documentBudget.ts';
import type {
  ExportBlock,
  ExportDocument,
  ExportMetadata,
  ResultPreview,
  TodoPreview,
  ToolBlock,
} from './documentTypes.ts';
import { assertExportTranscriptDocumentV1 } from './documentValidation.ts';
import { fitDocumentToEnvelope } from './envelope.ts';

export const EXPORT_TRANSCRIPT_RENDERER_VERSION = '1';
const MAX_PREVIEW_LENGTH = 4_000;
const MAX_LABEL_LENGTH = 200;

/** Lives as long as one document is made. */
interface Policy {
  budget: ExportDocumentBudget;
  ids: OpaqueDocumentIds;
}

/** What all formats say of a session, with everything taken out that is nobody else's business. */
export function createExportTranscriptDocumentV1({
  messages,
  metadata,
  startTime,
}: CollectedSession): ExportDocument {
  const diagnostics = new DiagnosticCounter();
  const policy = { budget: new ExportDocumentBudget(diagnostics), ids: new OpaqueDocumentIds() };
  const blocks = messages.map(message => ({
    ...toBlock(message, policy),
    ...(message.timestamp && Number.isFinite(Date.parse(message.timestamp))
      ? { time: Date.parse(message.timestamp) }
      : {}),
  }));
  const { budget } = policy;
  const label = (name: string, value: string | undefined) => {
    const text = budget.label(value, MAX_LABEL_LENGTH, name);
    return text === undefined ? {} : { [name]: text };
  };
  const facts: Partial<ExportMetadata> = {
    ...label('repository', metadata.gitRepo),
    ...label('branch', metadata.gitBranch),
    ...label('model', metadata.model),
  };
  const { promptCount, totalTokens, filesWritten, linesAdded, linesRemoved } = metadata;
  const { contextUsagePercent: percent } = metadata;
  const document: ExportDocument = {
    ...{ version: 1, rendererVersion: EXPORT_TRANSCRIPT_RENDERER_VERSION, blocks },
    diagnostics: diagnostics.toArray(),
    metadata: {
      complete: !diagnostics.hasCompletenessLoss(),
      truncated: budget.isTruncated,
      ...{ exportedAt: metadata.exportTime, startedAt: startTime, ...facts },
      ...{ promptCount, totalTokens, filesWritten, linesAdded, linesRemoved },
      ...(percent !== undefined && { contextUsagePercent: percent }),
    },
  };
  const fitting = fitDocumentToEnvelope(document, diagnostics);
  assertExportTranscriptDocumentV1(fitting);
  return fitting;
}

function toBlock(message: ExportMessage, { budget, ids }: Policy): ExportBlock {
  switch (message.type) {
    case 'attachment': {
      const size = `${Math.max(1, Math.round(message.size / 1024))} KB`;
      return { kind: 'image', label: budget.plainText(`${message.mimeType}, ${size}`) };
    }
    case 'plan':
      return { kind: 'plan', plan: toTodoPreview(message.entries, message.planId, budget, ids) };
    case 'tool':
      return { kind: 'tool', ...toToolBlock(message.call, budget) };
    case 'assistant':
    case 'thinking':
      return { kind: message.type, text: budget.text(message.text) };
    default:
      return { kind: message.type, text: budget.plainText(message.text) };
  }
}

/** The arguments themselves are raw data; only what a reader needs of them is shown. */
function toToolBlock(call: ExportToolCall, budget: ExportDocumentBudget): ToolBlock {
  const { title, toolName, kind = 'other', status, content, rawInput } = call;
  const command = readText(rawInput, 'command');
  const diffs = content.flatMap(entry =>
    entry.type === 'diff'
      ? {
          path: safePath(entry.path),
          oldText: budget.plainText(entry.oldText),
          newText: budget.plainText(entry.newText),
        }
      : [],
  );
  const result = sanitizeResultPreview({ kind: 'text', text: joinTexts(content) }, budget);
  return {
    title: budget.plainText(cutText(title || toolName || 'tool_call', MAX_PREVIEW_LENGTH)),
    ...{ toolKind: kind, status },
    ...(command !== undefined && { command: budget.plainText(command) }),
    ...(diffs.length > 0 && { diffs: budget.array(diffs) }),
    ...(result && { result }),
  };
}

function joinTexts(content: readonly ToolCallContent[]): string {
  return content.flatMap(entry => (entry.type === 'content' ? entry.content.text : [])).join('\n');
}

export function sanitizeResultPreview(
  preview: { kind: string; text?: string; summary?: string },
  budget: ExportDocumentBudget,
): ResultPreview | undefined {
  const given = preview.kind === 'text' ? preview.text : preview.summary;
  if (!given?.trim()) return undefined;
  const isLong = given.length > MAX_PREVIEW_LENGTH;
  const text = budget.plainText(isLong ? `${cutText(given, MAX_PREVIEW_LENGTH)}\n…` : given);
  return preview.kind === 'text' ? { kind: 'text', text } : { kind: 'generic', summary: text };
}

function toTodoPreview(
  entries: readonly PlanEntry[],
  planId: string | undefined,
  budget: ExportDocumentBudget,
  ids: OpaqueDocumentIds,
): TodoPreview {
  return {
    kind: 'todo_list',
    entries: budget.array(entries).map(({ content, status, priority, _meta: meta }, index) => {
      const todo = readMember(meta, 'tarnTodo');
      const blockedBy = isRecord(todo) ? todo['blockedBy'] : undefined;
      return {
        id: ids.get('todo', readText(todo, 'id') ?? `${index}`),
        ...{ content: budget.plainText(content), status, priority },
        ...(Array.isArray(blockedBy) && {
          blockedBy: budget.array(blockedBy).map(id => ids.get('todo', String(id))),
        }),
      };
    }),
    ...(planId !== undefined && { planId: ids.get('plan', planId) }),
  };
}
