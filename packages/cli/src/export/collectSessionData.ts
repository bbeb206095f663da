/*
 * Turns the records of a conversation into the messages and metadata from which an export is made.
 * The records are first scanned for notices, gaps and refused calls, then replayed one by one into
 * an `ExportContext` that gathers the messages. After the replay, tool calls are checked against
 * the permission rules, and the metadata is collected last. The replay must stay lazy, because
 * pictures are slipped in between its records.
 */
import type { Config } from '@tarn-code/core/config/config';
import type { ChatRecord, HistoryGap } from '@tarn-code/core/sessions/records/chatRecord';
import { replayTranscript } from '@tarn-code/core/sessions/replay/replayDriver';
import { createToolPresentation } from '@tarn-code/core/sessions/replay/replayPresentation';
import { createBreather } from '@tarn-code/core/utils/async/breathe';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { ExportContext, type ExportMessage } from './exportContext.ts';
import {
  collectSessionMetadata,
  type ExportedConversation,
  type SessionMetadata,
} from './exportMetadata.ts';
import { type ClosingSession, leaveOutClosedFile } from './redaction/closedFiles.ts';

export interface CollectedSession {
  sessionId: string;
  startTime: string;
  messages: ExportMessage[];
  metadata: SessionMetadata;
}

/** Replays a session into what a reader of its export will see. */
export async function collectSessionData(
  conversation: ExportedConversation,
  config: Pick<Config, 'getToolRegistry'> & Partial<Pick<Config, 'getChannel'>> & ClosingSession,
  gaps: readonly HistoryGap[] = [],
): Promise<CollectedSession> {
  const { sessionId, startTime, messages: records } = conversation;
  // These are worked out before the replay, since the decision on a refused call may be recorded
  // only after its result.
  const context = new ExportContext({
    noticeRecordIds: new Set(records.filter(isNotice).map(({ uuid }) => uuid)),
    newsRecordIds: new Set(records.filter(isNews).map(({ uuid }) => uuid)),
    gapRecordIds: new Set(gaps.map(({ childUuid }) => childUuid)),
    refusals: findRefusals(records),
  });
  /** The next record is asked for when everything of the last one has been shown. */
  function* followedByPictures(): Generator<ChatRecord, void, void> {
    for (const record of records) {
      yield record;
      // Runs when the replay asks for the next record, so the pictures land behind the messages of
      // their own. Draining the replay into an array first would put them ahead of all text.
      if (record.type === 'user' || record.type === 'tool_result') context.addPictures(record);
    }
  }
  const emissions = replayTranscript(followedByPictures(), {
    gaps,
    presentation: createToolPresentation({ sessionId, sendUpdate: async () => {}, config }),
  });
  const breathe = createBreather();
  for (const emission of emissions) {
    context.add(emission);
    await breathe();
  }
  for (const message of context.messages) {
    // Works on the call in place, and only after the replay, when everything that belongs to the
    // call has been added.
    if (message.type === 'tool') leaveOutClosedFile(message.call, config);
    await breathe();
  }
  const metadata = await collectSessionMetadata(conversation, config);
  return { sessionId, startTime, messages: context.messages, metadata };
}

/** By the records of their results. What was decided stands with the figures of the call. */
function findRefusals(records: readonly ChatRecord[]): Map<string, string> {
  // Maps the uuid of a result record to the decision, while `waiting` leads from the call id to
  // that uuid. A cancelled call `c` with result `r2` first gives `r2: cancelled`; a later event
  // for `c` with `reject` makes it `r2: reject`.
  const refused = new Map<string, string>();
  const waiting = new Map<string, string>();
  for (const { uuid, subtype, systemPayload, toolCallResult } of records) {
    const { callId, status, executionStatus } = toolCallResult ?? {};
    if (callId && status === 'cancelled' && executionStatus === 'not_started') {
      refused.set(uuid, 'cancelled');
      waiting.set(callId, uuid);
    }
    if (subtype !== 'ui_telemetry') continue;
    const event = readMember(systemPayload, 'uiEvent');
    // A decision about a call that did run finds nothing here and is ignored.
    const decided = waiting.get(readText(event, 'call_id') ?? '');
    const decision = readText(event, 'decision');
    if (decided !== undefined && decision) refused.set(decided, decision);
  }
  return refused;
}

/** Said by the program, not by the model. */
function isNotice(record: ChatRecord): boolean {
  // News are notices too, so their uuids stand in both sets.
  return record.type === 'system' || isNews(record);
}

function isNews({ subtype }: ChatRecord): boolean {
  return subtype === 'notification' || subtype === 'cron';
}
