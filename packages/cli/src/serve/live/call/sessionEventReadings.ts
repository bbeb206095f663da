/** What the events of the agent's session say. Anything of another shape says nothing. */
import { type DaemonEventEnvelope, SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

export type SessionEvent = Pick<DaemonEventEnvelope, 'type' | 'data'>;

/**
 * Undefined for other event types and for an `update` that is no record, so callers need only one
 * check.
 */
export function sessionUpdate({ type, data }: SessionEvent): Record<string, unknown> | undefined {
  const update = type === SESSION_EVENTS.update ? readMember(data, 'update') : undefined;
  return isRecord(update) ? update : undefined;
}

/** The session that the agent has started, or that has ended. */
export function workerIdFromEvent(event: SessionEvent): string | undefined {
  const update = sessionUpdate(event);
  const isEnd =
    update?.['sessionUpdate'] === 'tool_call_update' && update['status'] === 'completed';
  const meta = update?.['_meta'];
  // The name alone isn't enough: a tool from an MCP server may have the same one.
  const isOfTool =
    readText(meta, 'toolName') === 'create_sub_session' &&
    readText(meta, 'provenance') === 'builtin';
  if (!isEnd || !isOfTool) return undefined;
  // Without a match the empty array leaves both names undefined.
  const [, shortId, sessionId] = SUB_SESSION_LINE.exec(readText(update, 'rawOutput') ?? '') ?? [];
  // The label must be the first eight characters of the ID: `1a2b3c4d` fits `1a2b3c4d-5e6f…`,
  // `ffffffff` doesn't, and then no session is named.
  return shortId !== undefined && sessionId?.slice(0, 8) === shortId ? sessionId : undefined;
}

// "[🧵 1a2b3c4d](tarn-session://1a2b3c4d-…) completed (stopReason: end_turn)"
const SUB_SESSION_LINE =
  /^\[🧵 ([\w.:-]{1,8})\]\(tarn-session:\/\/([\w.:-]{1,128})\) (?:started|completed(?: \(stopReason: [\w.:-]{1,64}\))?)$/u;

export interface PermissionEvent {
  requestId: string;
  pending: boolean;
  /** The agent wants to know something, rather than to do it. */
  isQuestion: boolean;
  title: string;
}

export function toolPermissionEvent({ type, data }: SessionEvent): PermissionEvent | undefined {
  // A request gives true, its resolution false, and other types end at the next line.
  const pending = type === SESSION_EVENTS.permissionRequest;
  if (!pending && type !== SESSION_EVENTS.permissionResolved) return undefined;
  const requestId = readText(data, 'requestId');
  // An ID that is too long is refused, not cut: two cut ones could become equal and settle each
  // other's request.
  if (requestId === undefined || requestId.length > MAX_REQUEST_ID_LENGTH) return undefined;
  const toolCall = readMember(data, 'toolCall');
  // A resolution may come without `toolCall`. It then counts as no question and has an empty
  // title.
  const kind = readText(readMember(toolCall, '_meta'), 'tarnInteractionKind');
  const title = readText(toolCall, 'title') ?? '';
  return { requestId, pending, isQuestion: kind === 'user_question', title };
}

const MAX_REQUEST_ID_LENGTH = 256;
