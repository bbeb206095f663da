/*
 * Turns the daemon's events about a session, its turns and its prompts into events for the screen.
 * The table maps event names to normalisers: most only check a shape and pass the members on,
 * while artifacts and approval modes have code of their own. A payload that fails its check in the
 * table becomes a diagnostic. The normalisers for finished, failed and cancelled turns are more
 * lenient, as they use defaults or leave members out instead.
 */
import { SESSION_EVENTS, STREAM_FRAMES } from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { UiEventBase } from './baseFields.ts';
import { asMidTurnMessageInjectedData } from './payloadGuards.ts';
import { fallbackDebug, type Normalize, shapedEvent } from './shapedEvents.ts';
import { isName, isNumber, isShaped, isText, pickShaped } from './shapes.ts';
import type {
  PromptCancelledEvent,
  TextDeltaEvent,
  TurnCompletedEvent,
  TurnFailedEvent,
  UserAttachmentEvent,
} from './uiEvents.ts';

interface ApprovalModeChangedEvent extends UiEventBase {
  type: 'session.approval_mode.changed';
  sessionId: string;
  previous: string;
  next: string;
  persisted: boolean;
}

const normalizeApprovalModeChanged: Normalize<ApprovalModeChangedEvent> = (event, base) => {
  const fields = pickShaped(event.data, { sessionId: isName, previous: isName, next: isName });
  if (!fields) return fallbackDebug(event, base, 'missing sessionId / previous / next');
  // Read outside the shape, so that a missing or odd value means false and doesn't turn the whole
  // event into a diagnostic.
  const persisted = readMember(event.data, 'persisted') === true;
  return [{ ...base, type: 'session.approval_mode.changed', ...fields, persisted }];
};

/**
 * The inner shape only checks. `change` is passed on as the same record, with any members beyond
 * these two.
 */
const normalizeWholeArtifactChange = shapedEvent('session.artifact.changed', {
  sessionId: isName,
  change: isShaped({ action: isName, artifactId: isName }),
});

const normalizeArtifactChanged: typeof normalizeWholeArtifactChange = (event, base) => {
  const events = normalizeWholeArtifactChange(event, base);
  // The type has to be tested too, since a good event also has a record in `change` and must pass
  // through as it is. Without such a record, the general diagnostic stands.
  const isPartial = events[0]?.type === 'debug' && isRecord(readMember(event.data, 'change'));
  return isPartial ? fallbackDebug(event, base, 'missing action or artifactId') : events;
};

/** What becomes of a session as a whole, by the daemon's name of the event. */
export const shapedSessionEvents = {
  [STREAM_FRAMES.stateResyncRequired]: shapedEvent('session.state_resync_required', {
    reason: isName,
    lastDeliveredId: isNumber,
    earliestAvailableId: isNumber,
  }),
  [SESSION_EVENTS.rewound]: shapedEvent(
    'session.rewound',
    { promptId: isName, targetTurnIndex: isNumber },
    { extras: { sessionId: isName } },
  ),
  [SESSION_EVENTS.branched]: shapedEvent('session.branched', {
    sourceSessionId: isName,
    newSessionId: isName,
    displayName: isName,
  }),
  [SESSION_EVENTS.followupSuggestion]: shapedEvent('followup.suggestion', {
    sessionId: isName,
    suggestion: isName,
    promptId: isName,
  }),
  /** Without a name, the session has lost the one that it had. */
  [SESSION_EVENTS.metadataUpdated]: shapedEvent(
    'session.metadata.changed',
    { sessionId: isName },
    { extras: { displayName: isText }, reason: 'missing sessionId' },
  ),
  [SESSION_EVENTS.artifactChanged]: normalizeArtifactChanged,
  [SESSION_EVENTS.approvalModeChanged]: normalizeApprovalModeChanged,
};

/**
 * Gives no diagnostic: a payload without a stopReason still completes the turn, as "end_turn".
 * `neverRan` is set only for a literal true, and an empty record id is left out like a missing
 * one.
 */
export const normalizeTurnComplete: Normalize<TurnCompletedEvent> = ({ data }, base) => {
  const answerRecordId = readText(readMember(data, 'branchPoint'), 'assistantRecordUuid');
  return [
    {
      ...base,
      type: 'turn.completed',
      stopReason: readText(data, 'stopReason') ?? 'end_turn',
      ...(readMember(data, 'neverRan') === true && { neverRan: true }),
      ...(answerRecordId && { answerRecordId }),
    },
  ];
};

export const normalizeTurnError: Normalize<TurnFailedEvent> = ({ data }, base) => {
  const code = readText(data, 'code');
  // With `||` an empty message is replaced as well, so a failed turn has some text to show.
  const message = readText(data, 'message') || 'The turn has failed.';
  return [{ ...base, type: 'turn.failed', ...(code && { code }), message }];
};

/** After a failure the daemon says it once more in this way; the failure has been told. */
export const normalizePromptCancelled: Normalize<PromptCancelledEvent> = ({ data }, base) => {
  const reason = readText(data, 'reason');
  // The empty list means that no event goes out, not even a diagnostic.
  if (reason === 'forward_failed') return [];
  return [{ ...base, type: 'prompt.cancelled', ...(reason && { reason }) }];
};

/** Each message stands by itself, and none of them has begun a turn. */
export const normalizeMidTurnMessages: Normalize<TextDeltaEvent | UserAttachmentEvent> = (
  event,
  base,
) => {
  const data = asMidTurnMessageInjectedData(event.data);
  if (!data) return fallbackDebug(event, base, `malformed ${event.type} payload`);
  // `messages`, `messageIds` and `items` belong together by index: the text at 1 takes its id from
  // `messageIds[1]` and its attachments from `items[1]`. So none of them may be filtered or sorted
  // before this point.
  const items = Array.isArray(data.items) ? data.items : [];
  return data.messages.flatMap((text, index) => {
    const messageId = data.messageIds?.[index];
    // The text and its attachments share this object, so that they can be recognised as parts of
    // one message. `messageId` is left out when the list has none at this index.
    const meta = {
      tarnDiscreteMessage: true,
      midTurn: true,
      ...(messageId !== undefined && { messageId }),
    };
    const content = readMember(items[index], 'content');
    // Blocks without a non-empty `type` are dropped one by one; the text and the other blocks
    // still go out.
    const attachments = Array.isArray(content) ? content.filter(isShaped({ type: isName })) : [];
    return [
      { ...base, type: 'user.text.delta' as const, text, meta },
      ...attachments.map(attachment => ({
        ...base,
        type: 'user.attachment' as const,
        attachment,
        meta,
      })),
    ];
  });
};
