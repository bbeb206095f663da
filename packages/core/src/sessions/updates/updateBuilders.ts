/** Each kind of update in its one form. */
import type { UsageMetadata } from '../../engine/contentGenerator/contentGenerator.ts';
import type { TodoItem } from '../../tools/todo/todoItem.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readText } from '../../utils/json/members.ts';
import { cutMiddle } from '../../utils/text/formatters.ts';
import type {
  MessageUpdateKind,
  PlanEntry,
  SessionUpdate,
  ToolCallContent,
  ToolCallMetadata,
  ToolCallStatus,
} from './sessionUpdate.ts';
import {
  buildToolResultContent,
  isTooLongToShow,
  isTruncatedSessionDiffDisplay,
  MAX_SHOWN_TEXT_LENGTH,
  type ToolResultContentOptions,
} from './toolResultContent.ts';
import { type MetaOptions, withMeta } from './updateMeta.ts';

/**
 * Counted in UTF-16 units over the joined text, line breaks included: 4,000 still gives a preview,
 * 4,001 gives none at all rather than a cut one.
 */
export const MAX_RESULT_PREVIEW_TEXT_LENGTH = 4_000;

export function createTranscriptMessageUpdate({
  role,
  thought = false,
  text,
  ...meta
}: { role: 'user' | 'assistant'; thought?: boolean; text: string } & MetaOptions): SessionUpdate {
  // The role decides first, so `thought` has no effect on a user's message.
  const sessionUpdate: MessageUpdateKind =
    role === 'user'
      ? 'user_message_chunk'
      : thought
        ? 'agent_thought_chunk'
        : 'agent_message_chunk';
  return { sessionUpdate, content: { type: 'text', text }, ...withMeta(meta) };
}

/**
 * The reference comes in unchecked, so each field is tested before use, and a single wrong one
 * gives undefined instead of an update. Callers have to allow for that.
 */
export function createTranscriptAttachmentReferenceUpdate(
  reference: unknown,
  meta: MetaOptions,
): SessionUpdate | undefined {
  if (!isRecord(reference)) return undefined;
  const { type, attachmentId, mimeType, size } = reference;
  const isKnown = type === 'image' || type === 'resource';
  if (!isKnown || typeof attachmentId !== 'string') return undefined;
  if (typeof mimeType !== 'string' || typeof size !== 'number') return undefined;
  // Only the four tested fields are copied; whatever else the reference holds does not reach the
  // update.
  const content = { type, attachmentId, mimeType, size } as const;
  return { sessionUpdate: 'user_message_chunk', content, ...withMeta(meta) };
}

export function createTranscriptUsageUpdate(
  usage: UsageMetadata,
  { text = '', extra, ...meta }: { text?: string } & MetaOptions,
): SessionUpdate {
  const { thoughtsTokenCount: thoughts, cachedContentTokenCount: cached } = usage;
  // The first three counts are present in every case, with 0 for a missing or non-finite number.
  // The last two are left out instead, so that a reader can tell a count that was not reported
  // from a reported 0, which is finite and stays.
  const counts = {
    inputTokens: toCount(usage.promptTokenCount),
    outputTokens: toCount(usage.candidatesTokenCount),
    totalTokens: toCount(usage.totalTokenCount),
    ...(Number.isFinite(thoughts) && { thoughtTokens: thoughts }),
    ...(Number.isFinite(cached) && { cachedReadTokens: cached }),
  };
  // The counts travel in the meta of a message chunk whose text is empty by default. `extra` is
  // spread after them, so a `usage` key in it replaces them.
  return {
    sessionUpdate: 'agent_message_chunk',
    content: { type: 'text', text },
    ...withMeta({ ...meta, extra: { usage: counts, ...extra } }),
  };
}

function toCount(count: number | undefined): number {
  return count !== undefined && Number.isFinite(count) ? count : 0;
}

export interface ToolCallStartOptions extends MetaOptions {
  toolName: string;
  callId: string;
  status?: ToolCallStatus;
  metadata: ToolCallMetadata;
  args?: Record<string, unknown> | undefined;
  /** The client knows the call already. */
  asUpdate?: boolean;
}

export function createTranscriptToolCallStartUpdate({
  toolName,
  callId,
  status = 'pending',
  metadata: { title, locations, kind },
  args = {},
  asUpdate = false,
  extra,
  ...meta
}: ToolCallStartOptions): SessionUpdate {
  // `extra` is merged after the facts about the tool, so a `provenance` given by the caller wins
  // over the one derived from the name.
  return {
    sessionUpdate: asUpdate ? 'tool_call_update' : 'tool_call',
    toolCallId: callId,
    status,
    title,
    content: [],
    locations: [...locations],
    kind,
    rawInput: args,
    ...withMeta({ ...meta, extra: { toolName, ...resolveToolProvenance(toolName), ...extra } }),
  };
}

export interface ToolCallResultOptions extends ToolResultContentOptions, MetaOptions {
  toolName: string;
  callId: string;
  success: boolean;
  artifacts?: readonly unknown[] | undefined;
}

export function createTranscriptToolCallResultUpdate({
  toolName,
  callId,
  success,
  contentPrefix,
  resultDisplay,
  errorMessage,
  message,
  artifacts = [],
  extra,
  ...meta
}: ToolCallResultOptions): SessionUpdate {
  // Undefined here means that nothing fit to pass on is left; the key `rawOutput` is then omitted.
  const rawOutput = getReplayRawOutput(resultDisplay);
  const facts = {
    toolName,
    ...resolveToolProvenance(toolName),
    ...(artifacts.length > 0 && { artifacts }),
    ...extra,
  };
  // The preview is made from `contentPrefix` alone, not from the result. It is set after `meta`,
  // so it replaces a `resultPreviewText` from the caller, even with undefined.
  return {
    sessionUpdate: 'tool_call_update',
    toolCallId: callId,
    status: success ? 'completed' : 'failed',
    content: buildToolResultContent({ contentPrefix, resultDisplay, errorMessage, message }),
    ...(rawOutput !== undefined && { rawOutput }),
    ...withMeta({
      ...meta,
      resultPreviewText: getToolContentText(contentPrefix ?? []),
      extra: facts,
    }),
  };
}

/** All of the text, or nothing when it is too long for a preview. */
export function getToolContentText(entries: readonly ToolCallContent[]): string | undefined {
  // Entries of another type add nothing, not even an empty line between the texts.
  const texts = entries.flatMap(entry => (entry.type === 'content' ? entry.content.text : []));
  const text = texts.join('\n');
  return text === '' || text.length > MAX_RESULT_PREVIEW_TEXT_LENGTH ? undefined : text;
}

export function getReplayRawOutput(display: unknown): unknown {
  if (!isTruncatedSessionDiffDisplay(display)) return withoutLongTexts(display);
  const { fileName, fileDiff, fileDiffTruncated } = display;
  // A diff that is marked as cut, or is no text, gives no raw output, so half a diff is not passed
  // off as a whole one.
  if (fileDiffTruncated === true || typeof fileDiff !== 'string') return undefined;
  return { fileName, fileDiff };
}

/** The content tells already what has changed. */
function withoutLongTexts(display: unknown): unknown {
  if (typeof display === 'string') return cutMiddle(display, MAX_SHOWN_TEXT_LENGTH);
  // A text that is missing counts as empty. When the check finds the texts too long, the file name
  // alone is kept; otherwise the display is handed on as the same object, not a copy.
  const texts = ['originalContent', 'newContent', 'fileDiff'].map(
    key => readText(display, key) ?? '',
  );
  return isTooLongToShow(...texts) ? { fileName: readText(display, 'fileName') } : display;
}

type PlanTodo = Partial<Pick<TodoItem, 'id'>> & Omit<TodoItem, 'id'>;

export function createTranscriptPlanUpdate(
  todos: readonly PlanTodo[],
  cumulativeUsage: object | undefined,
  {
    todoPlanId,
    sessionWorkflow,
    extra,
    ...meta
  }: { todoPlanId?: string | undefined; sessionWorkflow?: true | undefined } & MetaOptions,
): SessionUpdate {
  // An empty plan id is treated like none. `stats` is a shallow copy, so counts replaced later in
  // the caller's object do not change this update.
  const facts = {
    ...(cumulativeUsage && { stats: { ...cumulativeUsage } }),
    ...(todoPlanId && { tarnTodoPlan: { id: todoPlanId } }),
    ...(sessionWorkflow && { tarnSessionWorkflow: true }),
    ...extra,
  };
  return {
    sessionUpdate: 'plan',
    entries: todos.map(toPlanEntry),
    ...withMeta({ ...meta, extra: facts }),
  };
}

function toPlanEntry({ id, content, status, blockedBy }: PlanTodo): PlanEntry {
  const tarnTodo = { ...(id && { id }), ...(blockedBy && { blockedBy: [...blockedBy] }) };
  return {
    content,
    priority: 'medium',
    status,
    ...(Object.keys(tarnTodo).length > 0 && { _meta: { tarnTodo } }),
  };
}

export interface ToolProvenance {
  provenance: 'builtin' | 'mcp' | 'subagent';
  serverId?: string;
}

/**
 * The builders above pass no `subagent`, so for them the name alone decides; a caller that wants
 * another answer in the meta puts it into `extra`.
 */
export function resolveToolProvenance(
  toolName: string,
  subagent?: SubagentMetadata,
): ToolProvenance {
  if (subagent) return { provenance: 'subagent' };
  // The match is lazy and ends at the first `__` after the server: `mcp__git__log__all` gives
  // `git`. A name without that second `__`, such as `mcp__git`, counts as built in.
  const [, serverId] = /^mcp__(.+?)__/.exec(toolName) ?? [];
  return serverId ? { provenance: 'mcp', serverId } : { provenance: 'builtin' };
}

/** Goes with all that the tools of a subagent do. */
export interface SubagentMetadata {
  /** The call that runs the subagent. */
  parentToolCallId: string;
  subagentType: string;
}
