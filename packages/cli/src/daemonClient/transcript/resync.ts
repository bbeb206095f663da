/*
 * Records that events were lost, and keeps events that weren't understood apart from the
 * conversation. A resync demand raises the flag and the counter, stores the ids around the gap,
 * cancels running calls and appends an error line with the missed range. Diagnostics go to a
 * bounded list in the state and add no block.
 */
import type { DaemonUiEvent, DebugEvent } from '../events/uiEvents.ts';
import type { TranscriptDraft } from './copyOnWrite.ts';
import { propagateCancellationToInFlightTools } from './toolBlocks.ts';

type ResyncEvent = Extract<DaemonUiEvent, { type: 'session.state_resync_required' }>;

/** Events are missing. What stands here may be wrong until the session was loaded again. */
export function handleStateResyncRequired(draft: TranscriptDraft, event: ResyncEvent): void {
  const { state } = draft;
  const { reason, lastDeliveredId, earliestAvailableId } = event;
  state.awaitingResync = true;
  state.resyncRequiredCount++;
  state.lastResyncRequired = { reason, lastDeliveredId, earliestAvailableId };
  // The updates that would have ended these calls may be among the lost events, so they must not
  // go on looking as if they ran.
  propagateCancellationToInFlightTools(draft);
  const range = formatMissedRange(lastDeliveredId, earliestAvailableId);
  draft.append('status', event, { level: 'error', text: `State resync required: ${range}.` });
}

export function formatMissedRange(lastDeliveredId: number, earliestAvailableId: number): string {
  // Both given ids lie outside the gap. Delivered 4 and available 8 give 5-7, available 6 gives
  // just id 5, and available 5 gives last 4 below first 5, so nothing was lost.
  const [first, last] = [lastDeliveredId + 1, earliestAvailableId - 1];
  if (last < first) return 'no events lost (resync requested without gap)';
  return last === first
    ? `missed 1 daemon event (id ${first})`
    : `missed daemon events ${first}-${last}`;
}

/** What isn't understood is kept for those who look for faults, and draws nothing. */
export function appendUnrecognizedDiagnostic({ state }: TranscriptDraft, event: DebugEvent): void {
  const { type: _type, rawEvent: _rawEvent, segmentId: _segmentId, text, ...known } = event;
  // The next words of the user begin a block of their own.
  state.activeUserBlockId = undefined;
  // The cut is made from the end: with 50 entries held, one more pushes out the oldest.
  state.unrecognizedDiagnostics = [
    ...state.unrecognizedDiagnostics,
    { ...known, text: text.slice(0, MAX_DIAGNOSTIC_TEXT), clientReceivedAt: state.now },
  ].slice(-UNRECOGNIZED_DIAGNOSTICS_LIMIT);
}

const UNRECOGNIZED_DIAGNOSTICS_LIMIT = 50;
const MAX_DIAGNOSTIC_TEXT = 2_000;
