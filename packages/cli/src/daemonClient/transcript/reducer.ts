/*
 * Folds a batch of daemon events into a transcript state. One draft serves the whole batch: each
 * event goes through the APPLIERS table to the function for its type, which changes the draft's
 * state, blocks or maps. Events are applied in array order, since many rows build on what earlier
 * ones left behind, such as the ids of open texts and the current tool call. Trimming runs once,
 * after the last event, and the draft's state is the result.
 */
import type { DaemonUiEvent, ShellOutputEvent } from '../events/uiEvents.ts';
import { TranscriptDraft } from './copyOnWrite.ts';
import { applyPermissionRequest, resolvePermissionBlock } from './permissionBlocks.ts';
import { appendUnrecognizedDiagnostic, handleStateResyncRequired } from './resync.ts';
import { rewindTranscriptToUserTurn } from './rewind.ts';
import {
  applyTextDelta,
  applyUserAttachment,
  clearActiveText,
  finishAssistant,
} from './textStreams.ts';
import {
  applyToolUpdate,
  discardToolBlock,
  propagateCancellationToInFlightTools,
} from './toolBlocks.ts';
import type { DaemonTranscriptState } from './transcriptState.ts';
import { trimTranscriptState } from './trimming.ts';
import { applyUsage } from './usage.ts';

/** The state after these events. What they don't touch is the same object as before. */
export function reduceDaemonTranscriptEvents(
  state: DaemonTranscriptState,
  events: readonly DaemonUiEvent[],
  options: { maxBlocks?: number; now?: number } = {},
): DaemonTranscriptState {
  // Hands back the very same object, so a caller that compares by identity sees no change. A
  // maxBlocks passed with an empty batch isn't stored either.
  if (events.length === 0) return state;
  const draft = new TranscriptDraft(state, options);
  // The limit becomes part of the returned state, so later batches that don't pass the option go
  // on with it.
  if (options.maxBlocks !== undefined) draft.state.maxBlocks = options.maxBlocks;
  for (const event of events) applyDaemonTranscriptEvent(draft, event);
  trimTranscriptState(draft);
  return draft.state;
}

function applyDaemonTranscriptEvent(draft: TranscriptDraft, event: DaemonUiEvent): void {
  // The compiler can't follow that the row belongs to the type of the event.
  const apply = APPLIERS[event.type] as
    | ((draft: TranscriptDraft, event: DaemonUiEvent) => void)
    | undefined;
  apply?.(draft, event);
}

/**
 * Mapped over the event union, so each function gets exactly the event of its own key. The rows
 * are optional, so a new event type still compiles without one.
 */
type Appliers = {
  [Type in DaemonUiEvent['type']]?: (
    draft: TranscriptDraft,
    event: Extract<DaemonUiEvent, { type: Type }>,
  ) => void;
};

/** Events without a row change nothing in the conversation. */
const APPLIERS: Appliers = {
  'user.text.delta': applyTextDelta,
  'assistant.text.delta': applyTextDelta,
  'thought.text.delta': applyTextDelta,
  'user.attachment': applyUserAttachment,
  'assistant.usage': applyUsage,
  'tool.update': applyToolUpdate,
  'tool.discarded': (draft, { toolCallId }) => discardToolBlock(draft, toolCallId),
  'shell.output': appendShellBlock,
  'permission.request': applyPermissionRequest,
  'permission.resolved': resolvePermissionBlock,
  'turn.completed'(draft, event) {
    // One that never ran says nothing about the turn that does.
    if (!event.neverRan) finishAssistant(draft, event);
  },
  'turn.failed'(draft, event) {
    // Texts are ended with this event's id and time, then running calls become cancelled, and the
    // error line is appended below them.
    finishAssistant(draft, event);
    propagateCancellationToInFlightTools(draft);
    draft.append('status', event, { level: 'error', text: event.message });
  },
  'prompt.cancelled'(draft, event) {
    propagateCancellationToInFlightTools(draft);
    clearActiveText(draft);
    // A missing or empty reason leaves the key out instead of storing an empty value.
    draft.append('prompt_cancelled', event, { ...(event.reason && { reason: event.reason }) });
  },
  'session.state_resync_required': handleStateResyncRequired,
  'session.rewound': (draft, event) => rewindTranscriptToUserTurn(draft, event.targetTurnIndex),
  'followup.suggestion'({ state }, { sessionId, suggestion, promptId }) {
    state.lastFollowupSuggestion = { sessionId, suggestion, promptId };
  },
  debug: appendUnrecognizedDiagnostic,
};

/** The output of commands that the user has run. */
function appendShellBlock(draft: TranscriptDraft, event: ShellOutputEvent): void {
  const { text, stream, segmentId, eventId } = event;
  // Empty output neither adds a block nor ends a text that is still growing.
  if (!text) return;
  const last = draft.blocks.at(-1);
  // Only the very last block can go on. Two pieces of one stream and then one of another give two
  // blocks, and a block of any other kind in between also makes the next piece start anew.
  if (last?.kind === 'shell' && last.stream === stream && last.segmentId === segmentId) {
    draft.appendText(last, text, eventId === undefined ? {} : { eventId });
    return;
  }
  draft.append('shell', event, { text, ...(stream && { stream }) });
  clearActiveText(draft);
}
