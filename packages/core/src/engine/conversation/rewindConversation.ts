import type { Config } from '../../config/config.ts';
import type { RewindResult } from '../../sessions/fileHistory/fileHistoryService.ts';
import { SessionApiHistoryAccumulator } from '../../sessions/resume/apiHistory.ts';
import {
  findRewindPoint,
  listRewindPoints,
  type RewindPoint,
} from '../../sessions/resume/rewindPoints.ts';
import { getStartupContextLength } from '../content/startupEntries.ts';

export interface RewoundConversation extends RewindResult {
  /** False when files could not be brought back: then the conversation stays as it is as well. */
  isRewound: boolean;
  /** The prompt that is taken back, to be sent again in another way. */
  point: RewindPoint;
}

/**
 * Takes back a prompt and all that came after it. Nothing may be at work in the session. Gives nothing
 * when the conversation has no such prompt.
 */
export async function rewindConversation(
  config: Config,
  promptId: string,
  { rewindFiles }: { rewindFiles: boolean },
): Promise<RewoundConversation | undefined> {
  const recorder = config.getChatRecordingService();
  const client = config.getLlmClient();
  if (!recorder || !client)
    throw new Error('This conversation is not saved, so it can not go back.');
  await recorder.flush();
  const points = listRewindPoints(
    await recorder.readActiveTranscriptChain(),
    config.getSessionId(),
  );
  const index = findRewindPoint(points, promptId);
  const point = points[index];
  if (!point) return undefined;
  const files =
    rewindFiles && point.promptId
      ? await config.getFileHistoryService()?.rewind(point.promptId)
      : undefined;
  const { filesChanged = [], filesFailed = [] } = files ?? {};
  if (filesFailed.length > 0) return { isRewound: false, point, filesChanged, filesFailed };

  await recorder.rewindToTurn(index);
  const left = new SessionApiHistoryAccumulator();
  for (const record of await recorder.readActiveTranscriptChain()) left.add(record);
  const history = client.getHistoryShallow();
  client.setHistory([...history.slice(0, getStartupContextLength(history)), ...left.finish()]);
  if (config.getGoalRuntime()) {
    const { takeGoalBack } = await import('../../goals/goalTurns.ts');
    // Below a daemon the user may be away, and would have to resume it.
    await takeGoalBack(config, { isPaused: false });
  }
  return { isRewound: true, point, filesChanged, filesFailed };
}
