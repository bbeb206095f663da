/*
 * Decides whether payloads have the fields that the rest may rely on. Most guards are lists of
 * fields given to `isShaped`; rules that tie fields to one another are written out as functions.
 * `FACT_GUARDS` at the end binds guards to event types, and `normalizeDaemonEvent` asks it for
 * events that have no normalizer. A guard only answers yes or no and leaves the payload as it is.
 */
import {
  SESSION_EVENTS,
  STREAM_FRAMES,
  WORKSPACE_EVENTS,
} from '@tarn-code/acp-bridge/events/eventTypes';
import { CHANNEL_DELIVERY_ERROR_CODES } from '@tarn-code/acp-bridge/protocol/bridgeOptions';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import {
  isAnything,
  isCount,
  isFlag,
  isListOf,
  isName,
  isNumber,
  isOneOf,
  isOptional,
  isShaped,
  isText,
  isTextOrNull,
} from './shapes.ts';

export const isPermissionPartialVoteData = isShaped({
  requestId: isName,
  sessionId: isName,
  votesReceived: isCount,
  votesNeeded: isCount,
  // A quorum of 0 is refused, as a vote that needs nobody would have no meaning.
  quorum: (value): value is number => isCount(value) && value >= 1,
  // The names of the options are free, but each tally must be a count. A record without options
  // passes, since `every` holds for an empty list.
  optionTallies: (value): value is Record<string, number> =>
    isRecord(value) && Object.values(value).every(isCount),
});

/**
 * A reason outside these two makes the event malformed, while a missing `clientId` does not.
 */
export const isPermissionForbiddenData = isShaped({
  requestId: isName,
  sessionId: isName,
  reason: isOneOf('designated_mismatch', 'remote_not_allowed'),
  clientId: isOptional(isName),
});

/**
 * Only the reason is required. A figure may be missing, but one that is given must be a number, or
 * the whole payload is refused.
 */
export const isClientEvictedData = isShaped({
  reason: isName,
  droppedAfter: isOptional(isNumber),
  queueSize: isOptional(isNumber),
  maxQueued: isOptional(isNumber),
  queuedBytes: isOptional(isNumber),
  maxQueuedBytes: isOptional(isNumber),
  eventBytes: isOptional(isNumber),
});

export const isHistoryTruncatedData = isShaped({
  reason: isOneOf('replay_window_exceeded'),
  truncatedEvents: isCount,
  retainedEvents: isCount,
  maxBytes: isCount,
  fullTranscriptAvailable: isFlag,
  scope: isOptional(isName),
  maxEvents: isOptional(isCount),
  truncatedTurns: isOptional(isCount),
});

/**
 * The three required figures describe the queue by frames; those in bytes and the threshold may be
 * missing.
 */
export const isSlowClientWarningData = isShaped({
  queueSize: isNumber,
  maxQueued: isNumber,
  lastEventId: isNumber,
  queuedBytes: isOptional(isNumber),
  maxQueuedBytes: isOptional(isNumber),
  threshold: isOptional(isOneOf('frames', 'bytes', 'frames_and_bytes')),
});

/**
 * Model and mode may be null but not missing: `{ sessionId: 's', currentApprovalMode: 'x' }` is
 * malformed, and with `currentModelId: null` added it passes.
 */
export const isSessionSnapshotData = isShaped({
  sessionId: isName,
  currentModelId: isTextOrNull,
  currentApprovalMode: isTextOrNull,
  planExecutionMode: isOptional(isName),
  recordingDegraded: isOptional(isFlag),
});

/** Skills that were switched on or off, and how that has reached the running sessions. */
export const isDaemonSkillToggleMutation = isShaped({
  id: isName,
  kind: isOneOf('skill_toggle'),
  // An empty list is refused, because a toggle that names no skill changes nothing.
  skills: (value): value is { name: string; enabled: boolean }[] =>
    isListOf(isShaped({ name: isName, enabled: isFlag }))(value) && value.length > 0,
  activation: isOneOf('applied', 'deferred', 'reconciling', 'partial'),
  sessionsRefreshed: isNumber,
  sessionsFailed: isNumber,
});

/**
 * Serves twice: as the shape to check and as the full list of names that a result may have. A new
 * field must be added here, or results that carry it are refused.
 */
const DELIVERY_FIELDS = {
  sessionId: isName,
  deliveryId: isName,
  source: isOneOf('prompt', 'scheduled'),
  status: isOneOf('delivered', 'failed', 'skipped'),
  promptId: isOptional(isName),
  taskId: isOptional(isName),
  firedAt: isOptional(isNumber),
  code: isOptional(isOneOf(...CHANNEL_DELIVERY_ERROR_CODES)),
  error: isOptional(isName),
};

/** Either a prompt's output or a task's, and an error exactly when it has failed. */
export function isChannelDeliveryResultData(value: unknown): boolean {
  // The shape comes first, so that the fields can be taken apart with known types. It can't say
  // which of them belong together; that follows below.
  if (!isShaped(DELIVERY_FIELDS)(value)) return false;
  const { source, status, promptId, taskId, firedAt, code, error } = value;
  // A prompt's result has a `promptId` and neither of the task's fields; a task's has both of
  // those and no `promptId`. A result with `promptId` and `firedAt` fits neither.
  const isOfPrompt = promptId !== undefined && taskId === undefined && firedAt === undefined;
  const isOfTask = promptId === undefined && taskId !== undefined && firedAt !== undefined;
  // Not the opposite of `hasNone`: a code without an error makes both false, and the result is
  // refused whatever its status.
  const hasError = code !== undefined && error !== undefined;
  const hasNone = code === undefined && error === undefined;
  // Unlike the other guards this one refuses unknown fields, so `more: 1` spoils an otherwise good
  // result. `hasOwn` keeps inherited names such as `toString` from counting as known.
  return (
    Object.keys(value).every(name => Object.hasOwn(DELIVERY_FIELDS, name)) &&
    (source === 'prompt' ? isOfPrompt : isOfTask) &&
    (status === 'failed' ? hasError : hasNone)
  );
}

/** What was said while the agent worked. Ids count only when each message has one. */
export function asMidTurnMessageInjectedData(value: unknown) {
  // Without a session or a list of texts there is nothing to show, and the caller gets undefined.
  if (!isShaped({ sessionId: isName, messages: isListOf(isText) })(value)) return undefined;
  // The type is widened because the check above doesn't cover these two fields. `items` stays in
  // `rest` unchecked, so whoever reads it must test it.
  const { messageIds, ...rest }: typeof value & { messageIds?: unknown; items?: unknown } = value;
  // Ids belong to messages by position. With two messages and one id, nobody can tell whose it is,
  // so the ids are dropped and the messages stay.
  const isAligned = isListOf(isName)(messageIds) && messageIds.length === value.messages.length;
  return { ...rest, ...(isAligned && { messageIds }) };
}

/** Events that tell how something stands and draw nothing by themselves. */
export const FACT_GUARDS: ReadonlyMap<string, (data: unknown) => boolean> = new Map(
  Object.entries<(data: unknown) => boolean>({
    [SESSION_EVENTS.permissionPartialVote]: isPermissionPartialVoteData,
    [SESSION_EVENTS.permissionForbidden]: isPermissionForbiddenData,
    [SESSION_EVENTS.channelDeliveryResult]: isChannelDeliveryResultData,
    [SESSION_EVENTS.pendingPromptCompleted]: isShaped({ promptId: isName, state: isName }),
    [SESSION_EVENTS.modelSwitched]: isRecord,
    [SESSION_EVENTS.recordingDegraded]: isRecord,
    [SESSION_EVENTS.terminalSequence]: isRecord,
    [SESSION_EVENTS.closed]: isRecord,
    [SESSION_EVENTS.died]: isAnything,
    [WORKSPACE_EVENTS.liveStatusChanged]: isRecord,
    [STREAM_FRAMES.sessionSnapshot]: isSessionSnapshotData,
    [STREAM_FRAMES.slowClientWarning]: isSlowClientWarningData,
    [STREAM_FRAMES.clientEvicted]: isClientEvictedData,
    [STREAM_FRAMES.historyTruncated]: isHistoryTruncatedData,
    [STREAM_FRAMES.replayComplete]: isAnything,
  }),
);
