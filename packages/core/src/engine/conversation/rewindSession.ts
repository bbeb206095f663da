import type { Config } from '../../config/config.ts';
import type { ResumedSessionData } from '../../sessions/records/chatRecord.ts';
import { opensTurn } from '../../sessions/records/recordKinds.ts';
import { SessionApiHistoryAccumulator } from '../../sessions/resume/apiHistory.ts';
import { getStartupContextLength } from '../content/startupEntries.ts';

/**
 * Takes the conversation back to before a prompt. The transcript decides what that means: its turns are
 * known by the ids of their prompts, and the model gets what a resume would give it. Fails, and
 * changes nothing, when the prompt is not part of the conversation or can't be cut off.
 */
export async function rewindConversation(
  config: Config,
  promptId: string,
): Promise<ResumedSessionData> {
  const recorder = config.getChatRecordingService();
  const client = config.getLlmClient();
  const service = config.getSessionService();
  if (!recorder || !client || !service) throw new Error('This session is not saved.');
  const turns = (await recorder.readActiveTranscriptChain()).filter(opensTurn);
  const index = turns.findIndex(record => record.promptId === promptId);
  const isKnown = index >= 0 && turns.length === recorder.getTurnParentUuids().length;
  if (!isKnown) throw new Error('The conversation can not be taken back to this prompt.');

  await recorder.rewindToTurn(index);
  await recorder.flush();
  const data = await service.loadSession(config.getSessionId());
  if (!data) throw new Error('The session could not be read again.');
  const history = new SessionApiHistoryAccumulator();
  for (const record of data.conversation.messages) history.add(record);
  const current = client.getHistoryShallow();
  const opening = current.slice(0, getStartupContextLength(current));
  const rest = history.finish();
  client.setHistory([...opening, ...rest.slice(getStartupContextLength(rest))]);
  if (config.getGoalRuntime()) {
    const { takeGoalBack } = await import('../../goals/goalTurns.ts');
    await takeGoalBack(config);
  }
  return data;
}
