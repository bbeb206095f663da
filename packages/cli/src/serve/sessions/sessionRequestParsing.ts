import { inspect } from 'node:util';
import type { SessionSource } from '@tarn-code/acp-bridge/bridge/sessions/sessionEntries';
import { parseSessionSource } from '@tarn-code/acp-bridge/bridge/sessions/sessionSource';
import { extractErrorMessage } from '@tarn-code/acp-bridge/errors/errorDetail';
import type { LiveReplayMode } from '@tarn-code/acp-bridge/events/turnCompaction';
import { APPROVAL_MODES, type ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { SESSION_TRANSCRIPT_MAX_LIMIT } from '@tarn-code/core/sessions/reader/pageSelection';
import { SessionTranscriptPageTooLargeError } from '@tarn-code/core/sessions/reader/readerErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { type ParsedBody, RequestError } from '../http/requestParsing.ts';
import { isReservedLiveSessionSource } from '../live/liveSessionSource.ts';

// What stands in bodies

export function parseOptionalApprovalMode(body: ParsedBody): ApprovalMode | undefined {
  const given = body['approvalMode'];
  if (given === undefined) return undefined;
  const mode = APPROVAL_MODES.find(each => each === given);
  if (mode) return mode;
  throw new RequestError(
    '`approvalMode` must be a known approval mode when provided',
    'invalid_approval_mode',
    { allowed: APPROVAL_MODES },
  );
}

export function parseHistoryPageSize(body: ParsedBody): number | undefined {
  const size = body['historyPageSize'];
  if (size === undefined) return undefined;
  const isValid = typeof size === 'number' && Number.isSafeInteger(size) && size >= 1;
  if (isValid && size <= SESSION_TRANSCRIPT_MAX_LIMIT) return size;
  throw limitError('historyPageSize');
}

export function parseLiveReplayMode(body: ParsedBody): LiveReplayMode | undefined {
  const mode = body['liveReplayMode'];
  if (mode === undefined || mode === 'full' || mode === 'summary') return mode;
  throw new RequestError(
    '`liveReplayMode` must be `full` or `summary`',
    'invalid_live_replay_mode',
  );
}

/** For whom a session was made. Some sources belong to the daemon itself. */
export function parseRequestedSessionSource({ sourceType, sourceId }: ParsedBody): SessionSource {
  if (sourceType === 'standalone') throw reservedSourceError('standalone');
  const { error, ...source } = parseSessionSource(sourceType, sourceId);
  if (error !== undefined) throw new RequestError(error, 'invalid_session_source');
  if (isReservedLiveSessionSource(source)) throw reservedSourceError('Live Voice');
  return source;
}

function reservedSourceError(owner: string): RequestError {
  return new RequestError(
    `The requested session source is reserved for daemon-owned ${owner} sessions.`,
    'reserved_session_source',
  );
}

export function parseOptionalText(body: ParsedBody, name: string): string | undefined {
  const value = body[name];
  if (value === undefined || (typeof value === 'string' && value !== '')) return value;
  throw new RequestError(`\`${name}\` must be a non-empty string when provided`);
}

export function parsePromptBlocks(given: unknown): Record<string, unknown>[] {
  if (!Array.isArray(given) || given.length === 0 || !given.every(isRecord)) {
    throw new RequestError('`prompt` must be a non-empty list of content blocks');
  }
  if (!given.every(isWholeText)) {
    throw new RequestError(
      'each `prompt` entry of type "text" must have a `text`, each "resource_link" a `uri` and a `name`',
    );
  }
  parseMediaBlocks(
    given.filter(({ type }) => type !== 'text' && type !== 'resource_link'),
    'prompt',
  );
  return given;
}

/** Refused here, since all clients would be shown a block that none of them can read. */
function isWholeText(block: Record<string, unknown>): boolean {
  const { type } = block;
  const names = type === 'text' ? ['text'] : type === 'resource_link' ? ['uri', 'name'] : [];
  return names.every(name => readText(block, name) !== undefined);
}

/** Pictures, sounds and files that come with a message. */
export function parseMediaBlocks(given: unknown, name: string): Record<string, unknown>[] {
  if (!Array.isArray(given)) throw new RequestError(`\`${name}\` must be a list of media blocks`);
  for (const block of given) {
    const fault = findMediaBlockFault(block);
    if (fault) throw new RequestError(mediaBlockParseError(fault, `\`${name}\` entry`));
  }
  return given;
}

type MediaBlockFault = 'not-object' | 'svg' | 'incomplete';

/** A picture in SVG may hold scripts, and models can't see it anyway. */
export function findMediaBlockFault(block: unknown): MediaBlockFault | undefined {
  if (!isRecord(block)) return 'not-object';
  const mimeType = readText(block, 'mimeType') ?? readText(block['resource'], 'mimeType');
  if (mimeType?.toLowerCase().startsWith('image/svg')) return 'svg';
  const { type, size } = block;
  const isInline =
    ((type === 'image' || type === 'audio') && Boolean(readText(block, 'data') && mimeType)) ||
    (type === 'resource' && isWholeResource(block['resource']));
  const isStored = Boolean(readText(block, 'attachmentId') && typeof size === 'number' && mimeType);
  return isInline || isStored ? undefined : 'incomplete';
}

function isWholeResource(resource: unknown): boolean {
  const content = readText(resource, 'text') ?? readText(resource, 'blob');
  return readText(resource, 'uri') !== undefined && content !== undefined;
}

export function mediaBlockParseError(fault: MediaBlockFault, entryLabel: string): string {
  if (fault === 'not-object') return `each ${entryLabel} must be a media content block`;
  return fault === 'svg'
    ? 'SVG images are not supported'
    : `each ${entryLabel} must be an inline content block or carry \`attachmentId\`, \`size\`, and \`mimeType\``;
}

// What stands in queries. A name that is given twice comes as a list, and counts as malformed.

export function parseTranscriptLimitQuery(limit: unknown): number | undefined {
  if (limit === undefined) return undefined;
  if (typeof limit !== 'string' || !/^\d+$/.test(limit)) {
    throw new RequestError('`limit` must be a positive integer', 'invalid_transcript_limit');
  }
  const count = Number(limit);
  if (count >= 1 && count <= SESSION_TRANSCRIPT_MAX_LIMIT) return count;
  throw limitError('limit');
}

function limitError(name: string): RequestError {
  const maxLimit = SESSION_TRANSCRIPT_MAX_LIMIT;
  const message = `\`${name}\` must be between 1 and ${maxLimit}`;
  return new RequestError(message, 'invalid_transcript_limit', { maxLimit });
}

export function parseTranscriptCursorQuery(cursor: unknown): string | undefined {
  return parseQueryText(cursor, '`cursor` must be a non-empty string');
}

export function parseTranscriptSnapshotQuery(snapshot: unknown): string | undefined {
  return parseQueryText(snapshot, '`snapshot` must be a non-empty string');
}

export function parseTranscriptRecordBoundaryQuery(recordId: unknown): string | undefined {
  const message = '`beforeRecordId` must be a non-empty record id';
  return parseQueryText(recordId, message, MAX_RECORD_ID_LENGTH);
}

export function parseTranscriptTurnAnchorQuery(recordId: unknown): string | undefined {
  const message = '`atRecordId` must be a non-empty record id';
  return parseQueryText(recordId, message, MAX_RECORD_ID_LENGTH, 'invalid_turn_anchor');
}

function parseQueryText(
  given: unknown,
  message: string,
  maxLength = Infinity,
  code = 'invalid_transcript_cursor',
): string | undefined {
  if (given === undefined) return undefined;
  if (typeof given === 'string' && given.trim() !== '' && given.length <= maxLength) return given;
  throw new RequestError(message, code);
}

export function parseTranscriptStartQuery(start: unknown): number | undefined {
  if (start === undefined) return undefined;
  const isNumber = typeof start === 'string' && /^\d+$/.test(start);
  if (isNumber && Number.isSafeInteger(Number(start))) return Number(start);
  const kind = isNumber ? 'safe integer' : 'integer';
  throw new RequestError(`\`start\` must be a non-negative ${kind}`, 'invalid_transcript_cursor');
}

/** Not every client has room for any answer. */
export function serializeWorkspaceTranscriptResponse(
  page: object,
  sessionId: string,
  maxBytes = WORKSPACE_TRANSCRIPT_RESPONSE_MAX_BYTES,
): string {
  const text = JSON.stringify(page);
  const bytes = Buffer.byteLength(text);
  if (bytes <= maxBytes) return text;
  throw new SessionTranscriptPageTooLargeError(sessionId, bytes, maxBytes);
}

/** Why a turn has failed, in one line for the log. */
export function describePromptTurnFailure(failure: unknown): string {
  const detail = extractErrorMessage(failure);
  if (failure instanceof Error) return `[${failure.name}] ${detail}`;
  const code = ['exitCode', 'code', 'status']
    .map(name => readMember(failure, name))
    .find(value => value !== undefined && value !== null);
  const isMute = isRecord(failure) && (detail === '' || detail === String(failure));
  // Whatever the object holds may be a key.
  const text = isMute
    ? redactLogCredentials(inspect(failure, { depth: 2, breakLength: Infinity, compact: true }))
    : detail;
  return `[code ${String(code ?? 1)}] ${text}`;
}

const MAX_RECORD_ID_LENGTH = 200;
const WORKSPACE_TRANSCRIPT_RESPONSE_MAX_BYTES = 8 * 1024 * 1024;
