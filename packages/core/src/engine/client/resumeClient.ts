/** Brings a conversation back to where it was left. Its recorded messages are all there is. */

import type { SessionValues } from '../../config/values.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ChatRecordingService } from '../../sessions/recording/chatRecordingService.ts';
import { isTurnResultRecordPayload } from '../../sessions/recording/turnResult.ts';
import type { ChatRecord, ResumedSessionData } from '../../sessions/records/chatRecord.ts';
import { opensTurn } from '../../sessions/records/recordKinds.ts';
import {
  type ResumedRecord,
  SessionApiHistoryAccumulator,
} from '../../sessions/resume/apiHistory.ts';
import { replayUiTelemetryFromConversation } from '../../sessions/resume/telemetryReplay.ts';
import {
  isResumeTokenCountsCandidate,
  type ResumeTokenCounts,
} from '../../sessions/resume/tokenCounts.ts';
import {
  buildVisibleNotice,
  detectTurnInterruption,
  type ResumeOutcomeKind,
} from '../../sessions/resume/turnInterruption.ts';
import { readMember } from '../../utils/json/members.ts';
import {
  ORPHAN_TOOL_USE_REPAIR_REASON,
  repairOrphanedToolUseTurns,
} from '../chat/historyRepair.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { REFUSED_CALL, REFUSED_WITH_REASON } from '../content/parts.ts';
import { findRestorableAskUserQuestion } from '../content/pendingQuestions.ts';
import type { ToolResultRecorder } from '../scheduler/toolResultRecorder.ts';

export interface ResumedConversation {
  history: Content[];
  tokenCounts?: ResumeTokenCounts;
  /** How many entries of the history those figures cover. */
  countedLength: number;
  outcome: ResumeOutcome;
}

/** How a session was left. */
export interface ResumeOutcome {
  kind: ResumeOutcomeKind;
  /** For the user, who may not know that something was cut off. */
  notice?: string;
  /** What the model has not answered: a prompt, or results of tools. */
  unanswered: Part[];
}

/**
 * Rebuilds the history from the records, closes tool calls that never got a result, and then
 * judges how the session was left. The order matters: the interruption is looked for before the
 * repair, the outcome after it, and notices are adjusted last.
 */
export function readResumedConversation(
  config: Pick<SessionValues, 'getRestoreAskUserQuestion' | 'getSessionId'> & {
    getChatRecordingService(): ChatRecordingService | undefined;
  },
  { conversation, historyGaps = [], misplacedCount = 0 }: ResumedSessionData,
): ResumedConversation {
  const histories = new SessionApiHistoryAccumulator();
  let countedLength = 0;
  for (const record of conversation.messages) {
    histories.add(record);
    // Overwritten by each record that qualifies, so the last one decides. If the history has 4
    // entries at that point and 6 at the end, the result is 4; it stays 0 when no record
    // qualifies.
    if (isResumeTokenCountsCandidate(record)) countedLength = histories.length;
  }
  const tokenCounts = replayUiTelemetryFromConversation(conversation, config.getSessionId());
  const history = histories.finish();
  const pendingQuestions =
    (config.getRestoreAskUserQuestion() && findRestorableAskUserQuestion(history.at(-1))) || [];
  // Questions that can be put to the user again must keep their calls open, so the repair is told
  // to leave these ids alone.
  const preserveCallIds = new Set(pendingQuestions.flatMap(({ id }) => id ?? []));
  const interruption = detectTurnInterruption(history);
  // Taken before the repair, like the interruption above, so that both describe the session as it
  // was left.
  const lastTurn = history.findLast(({ role }) => role === 'model');
  const { injected } = repairOrphanedToolUseTurns(history, undefined, { preserveCallIds });

  // Only calls of the last model turn are recorded and counted. Results added for older turns
  // complete the history in memory, but do not make the session look freshly interrupted.
  const repairs = injected.filter(({ callId }) =>
    lastTurn?.parts?.some(part => part.functionCall?.id === callId),
  );
  for (const call of repairs) recordFailedResult(config.getChatRecordingService(), call);
  // Either the user has to answer, or nothing was cut off before the repair. In both cases results
  // that the repair added must not count as unanswered.
  const isWaiting = pendingQuestions.length > 0 || interruption.kind === 'none';
  const outcome = describeOutcome(history, isWaiting, repairs.length, historyGaps);
  if (outcome.kind !== 'degraded_history') {
    // Must come before the next step: with the notice gone, `&&=` below leaves it undefined, so a
    // refusal is not reported as a cancelled turn.
    if (hasEndedWithRefusal(history)) Object.assign(outcome, { notice: undefined, unanswered: [] });
    // Only replaces a notice that is already there. A cancelled turn that left nothing to tell
    // stays silent.
    outcome.notice &&= describeCancel(conversation.messages) ?? outcome.notice;
  }
  const damage = describeDamage(history, conversation.messages, misplacedCount);
  // Damage is told for every kind of outcome, on a line before the other notice if there is one.
  if (damage) outcome.notice = [damage, outcome.notice].filter(Boolean).join('\n');
  return { history, tokenCounts, countedLength, outcome };
}

/** The user has refused a call, and knows that nothing followed. Who says why waits for an answer. */
function hasEndedWithRefusal(history: readonly Content[]): boolean {
  // Only the last entry counts; a refusal that was followed by anything else no longer matters.
  // One refused call among several results is enough.
  const responses = history.at(-1)?.parts?.flatMap(part => part.functionResponse ?? []) ?? [];
  return responses.some(({ response = {} }) =>
    Object.values(response).some(
      text =>
        String(text).startsWith(REFUSED_CALL) && !String(text).startsWith(REFUSED_WITH_REASON),
    ),
  );
}

/** Nothing when the last turn was not ended by the user, or by a limit that the user has set. */
function describeCancel(records: readonly ChatRecord[]): string | undefined {
  const start = records.findLastIndex(opensTurn);
  // Searching from the last record that opens a turn keeps the result of an earlier, cancelled
  // turn from being taken for this one.
  const result = records.slice(start).findLast(({ subtype }) => subtype === 'turn_result');
  const { systemPayload: payload } = result ?? {};
  if (!isTurnResultRecordPayload(payload) || payload.state !== 'cancelled') return undefined;
  return payload.stopReason
    ? `The last turn of this session was stopped: ${payload.stopReason}`
    : 'The last turn of this session was cancelled before it was complete.';
}

function describeDamage(
  history: readonly Content[],
  records: readonly ChatRecord[],
  misplacedCount: number,
): string | undefined {
  // The more specific reasons come first, as an empty history alone does not tell why it is empty.
  // Misplaced records are mentioned only when there is a conversation whose order they could
  // affect.
  if (history.length === 0) {
    if (records.some(isRewind)) {
      return 'This session was taken back to before its first prompt, and begins anew here.';
    }
    if (records.some(({ subtype }) => subtype === 'realtime_message')) {
      return 'What was said in the call stands above. The agent itself has not heard it.';
    }
    return 'This session holds no conversation that can be read. A new one begins here.';
  }
  return misplacedCount > 0
    ? `${misplacedCount} record(s) of this session do not say where they belong. The conversation is in the order in which it was written, and may hold what was taken back.`
    : undefined;
}

function isRewind({ subtype, systemPayload }: ChatRecord): boolean {
  return subtype === 'slash_command' && readMember(systemPayload, 'rawCommand') === '/rewind';
}

/**
 * Expects the history after the repair, so that results just added are among the unanswered parts.
 */
function describeOutcome(
  history: readonly Content[],
  isWaiting: boolean,
  repairCount: number,
  gaps: readonly unknown[],
): ResumeOutcome {
  const left = detectTurnInterruption(history);
  const unanswered = !isWaiting && left.kind === 'interrupted_prompt' ? left.parts : [];
  const hasPrompt = unanswered.some(part => !part.functionResponse);
  // Failed results may stand next to a prompt. With a repair made now, the turn counts as
  // interrupted. With `repairCount` 0, a failed result beside a prompt gives `interrupted_prompt`,
  // since the result was there before, while a failed result alone still gives `interrupted_turn`.
  const isOfTools = unanswered.some(isFailedResult) && (repairCount > 0 || !hasPrompt);
  // One entry for each repair, so two repaired calls give a list of two.
  const repairs = Array.from({ length: repairCount }, () => ({ type: 'synthesized_tool_result' }));
  // `chooseKind` reads `unanswered` and `isOfTools`, so it can be called only after both are set.
  const kind = chooseKind();
  // Once the results were added, the user has been told.
  const isKnown = kind === 'interrupted_turn' && repairCount === 0;
  const notice = isKnown ? undefined : buildVisibleNotice(kind, repairs, gaps);
  return { kind, ...(notice && { notice }), unanswered };

  function chooseKind(): ResumeOutcomeKind {
    // Gaps outrank everything else, even when nothing is unanswered. The unanswered parts are
    // still returned with this kind.
    if (gaps.length > 0) return 'degraded_history';
    if (unanswered.length === 0) return 'clean';
    return isOfTools ? 'interrupted_turn' : 'interrupted_prompt';
  }
}

/**
 * Goes by the exact error text. It thus finds results that the repair has just added as well as
 * those that `recordFailedResult` wrote when the session was opened earlier.
 */
function isFailedResult({ functionResponse }: Part): boolean {
  return functionResponse?.response?.['error'] === ORPHAN_TOOL_USE_REPAIR_REASON;
}

/** So that the next one who opens the session finds it whole. */
function recordFailedResult(
  recorder: ToolResultRecorder | undefined,
  { callId, name }: { callId: string; name: string },
): void {
  // Must hold the same text under `error` that `isFailedResult` compares with, or a later resume
  // would not recognise the result.
  const response = { error: ORPHAN_TOOL_USE_REPAIR_REASON };
  // Without a recorder, or one that lacks this method, nothing is written and the resume goes on.
  recorder?.recordToolResult?.([{ functionResponse: { id: callId, name, response } }], {
    callId,
    status: 'error',
    resultDisplay: ORPHAN_TOOL_USE_REPAIR_REASON,
    error: new Error(ORPHAN_TOOL_USE_REPAIR_REASON),
    errorType: undefined,
  });
}

/** Where the service that knows who wrote which line can take up its work again. */
export interface AttributionHost extends Pick<SessionValues, 'getSessionId'> {
  getCommitAttributionService(): { restoreFromSnapshot(snapshot: object): void };
}

/** Without its snapshot, only the share of the earlier work in commits is unknown. */
export function restoreAttributionFromSession(
  config: AttributionHost,
  messages: readonly ResumedRecord[],
): void {
  const state = findAttributionSnapshot(messages);
  const service = config.getCommitAttributionService();
  // Covers both a session without a snapshot and a payload of the wrong type; the service keeps
  // the state it has.
  if (typeof state !== 'object' || state === null) return;
  try {
    service.restoreFromSnapshot(state);
    logger.debug('Restored attribution state from session snapshot');
  } catch (error) {
    // A snapshot that cannot be restored is only logged, so it does not keep the session from
    // opening.
    logger.warn('Failed to restore attribution snapshot', error);
  }
}

/**
 * The newest record that has a snapshot wins. Records of this subtype without one are passed over,
 * so an older snapshot can still be found.
 */
export function findAttributionSnapshot(messages: readonly ResumedRecord[]): unknown {
  const snapshot = messages.findLast(
    ({ subtype, systemPayload }) =>
      subtype === 'attribution_snapshot' && readSnapshot(systemPayload) !== undefined,
  );
  return readSnapshot(snapshot?.systemPayload);
}

/**
 * The payload has an unknown shape, so each step is checked before the member is read. Undefined
 * means that there is none.
 */
function readSnapshot(payload: unknown): unknown {
  const hasSnapshot = typeof payload === 'object' && payload !== null && 'snapshot' in payload;
  return hasSnapshot ? payload.snapshot : undefined;
}

const logger = createDebugLogger('CLIENT');
