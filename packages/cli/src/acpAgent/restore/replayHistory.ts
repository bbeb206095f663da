import type { FunctionCall } from '@tarn-code/core/engine/content/contentTypes';
import { findRestorableAskUserQuestion } from '@tarn-code/core/engine/content/pendingQuestions';
import type { ChatRecord, HistoryGap } from '@tarn-code/core/sessions/records/chatRecord';
import { replayTranscript } from '@tarn-code/core/sessions/replay/replayDriver';
import { toClientUpdate } from '@tarn-code/core/sessions/replay/replayPage';
import { createToolPresentation } from '@tarn-code/core/sessions/replay/replayPresentation';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import type { Session } from '../session/acpSession.ts';

export interface ReplayedHistory {
  records: readonly ChatRecord[];
  gaps?: readonly HistoryGap[] | undefined;
  /** There when the records are not the first ones. */
  initialState?: object;
}

/** The updates that the client would have got if it had been there. */
export function* replayUpdates(
  session: Session,
  { records, gaps = [], initialState }: ReplayedHistory,
): Generator<SessionUpdate, void, void> {
  const kept = getOpenQuestions(session).flatMap(({ id }) => id ?? []);
  const replay = replayTranscript(records, {
    gaps,
    initialState,
    presentation: createToolPresentation(session.context),
    ...(kept.length > 0 && { skipFinalizeCallIds: new Set(kept) }),
  });
  for (;;) {
    const { done, value } = replay.next();
    if (done) {
      // It goes on where the history ends.
      session.context.usage = value.cumulativeUsage;
      return;
    }
    yield toClientUpdate(session.id, value);
  }
}

/** A question can be asked again only when the client was started for that. */
export function getOpenQuestions({ config }: Pick<Session, 'config'>): readonly FunctionCall[] {
  if (!config.getRestoreAskUserQuestion()) return [];
  return findRestorableAskUserQuestion(config.getLlmClient()?.getHistoryShallow().at(-1)) ?? [];
}
