import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { AgentRequestError } from '../../errors/agentRequestError.ts';
import { SessionNotFoundError } from '../../errors/serveErrors.ts';
import {
  type DaemonEventEnvelope,
  SESSION_EVENTS,
  STREAM_FRAMES,
} from '../../events/eventTypes.ts';
import { readRecord, replayRecordId } from '../../events/sessionUpdateEvent.ts';
import { SERVE_STATUS_EXT_METHODS } from '../../protocol/extMethods.ts';
import { SESSION_META_KEYS } from '../../protocol/metaKeys.ts';
import { SESSION_TRANSCRIPT_TIMEOUT_MS } from '../../timeouts/agentTimeouts.ts';
import { askAgent, type BridgeState } from '../bridgeState.ts';
import { withEnsuredWorkspaceControl } from '../workspace/workspaceControl.ts';

export interface TranscriptPageRequest {
  sessionId: string;
  cursor?: string;
  direction?: string;
  atRecordId?: string;
  beforeRecordId?: string;
  snapshot?: string;
  limit?: number;
}

export interface TurnIndexPageRequest {
  sessionId: string;
  snapshot?: string;
  start?: number;
  limit?: number;
}

/** The agent reads it from the disk: the session need not be live. */
export function requestSessionTranscriptPage(
  state: BridgeState,
  request: TranscriptPageRequest,
): Promise<unknown> {
  return requestPage(state, SERVE_STATUS_EXT_METHODS.sessionTranscript, request);
}

export function requestSessionTurnIndexPage(
  state: BridgeState,
  request: TurnIndexPageRequest,
): Promise<unknown> {
  return requestPage(state, SERVE_STATUS_EXT_METHODS.sessionTurnIndex, request);
}

async function requestPage(
  state: BridgeState,
  method: string,
  request: { sessionId: string },
): Promise<unknown> {
  const timeoutMs = Math.max(state.limits.initTimeoutMs, SESSION_TRANSCRIPT_TIMEOUT_MS);
  try {
    return await withEnsuredWorkspaceControl(state, channel =>
      askAgent(state, channel, method, { ...request, cwd: state.boundWorkspace }, { timeoutMs }),
    );
  } catch (error) {
    const isMissing = error instanceof AgentRequestError && error.rpcCode === RESOURCE_NOT_FOUND;
    throw isMissing ? new SessionNotFoundError(request.sessionId) : error;
  }
}

/** The record of the transcript from which an event of a page or of the history has come. */
export function transcriptEventRecordId(event: DaemonEventEnvelope): string | undefined {
  if (event.type !== SESSION_EVENTS.update) return undefined;
  const holder = readRecord(event.data, 'update') ?? event.data;
  return readText(readMember(holder, '_meta'), SESSION_META_KEYS.recordId);
}

/**
 * The record before which a client finds what its replay lacks. Each finished turn names the record with
 * which it began, so the first one that is kept says exactly where the replay begins.
 */
export function findHistoryAnchor(replay: readonly DaemonEventEnvelope[]): string | undefined {
  for (const event of replay) {
    const recordId = replayRecordId(event);
    if (recordId !== undefined) return recordId;
  }
  return replay[0] && readText(replay[0].data, 'recordId');
}

export function isTruncated(replay: readonly DaemonEventEnvelope[]): boolean {
  return replay[0]?.type === STREAM_FRAMES.historyTruncated;
}

/** For sessions whose turns name no records: somewhere near the end is better than nowhere. */
export async function resolveHistoryAnchorRecordId(
  state: BridgeState,
  sessionId: string,
): Promise<string | undefined> {
  try {
    const request = { sessionId, direction: 'backward', limit: ANCHOR_PAGE_SIZE };
    const events = readMember(await requestSessionTranscriptPage(state, request), 'events');
    if (!Array.isArray(events)) return undefined;
    for (const event of events) {
      const recordId = transcriptEventRecordId(event);
      if (recordId !== undefined) return recordId;
    }
  } catch {
    // The client can still read the transcript from its beginning.
  }
  return undefined;
}

const ANCHOR_PAGE_SIZE = 50;
const RESOURCE_NOT_FOUND = -32002;
