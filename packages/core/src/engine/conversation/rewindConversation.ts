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

/** Nothing has changed. */
export class UnknownPromptError extends Error {
  override readonly name = 'UnknownPromptError';
  constructor() {
    super('The conversation can not be taken back to this prompt.');
  }
}

/**
 * Takes back a prompt and all that came after it. The transcript decides what that means: the model
 * gets what a resume would give it. Nothing may be at work in the session.
 */
export async function rewindConversation(
  config: Config,
  promptId: string,
  { rewindFiles }: { rewindFiles: boolean },
): Promise<RewoundConversation> {
  const recorder = config.getChatRecordingService();
  const client = config.getLlmClient();
  if (!recorder || !client) {
    throw new Error('This conversation is not saved, so it can not go back.');
  }
  const records = await recorder.readActiveTranscriptChain();
  const points = listRewindPoints(records, config.getSessionId());
  const index = findRewindPoint(points, promptId);
  const point = points[index];
  // The recorder counts turns, too. Where it counts others, the cut would be at the wrong place.
  if (!point || points.length !== recorder.getTurnParentUuids().length) {
    throw new UnknownPromptError();
  }
  const files =
    rewindFiles && point.promptId
      ? await config.getFileHistoryService()?.rewind(point.promptId)
      : undefined;
  const { filesChanged = [], filesFailed = [] } = files ?? {};
  if (filesFailed.length > 0) return { isRewound: false, point, filesChanged, filesFailed };

  await recorder.rewindToTurn(index);
  const history = new SessionApiHistoryAccumulator();
  for (const record of await recorder.readActiveTranscriptChain()) history.add(record);
  const left = history.finish();
  const current = client.getHistoryShallow();
  client.setHistory([
    ...current.slice(0, getStartupContextLength(current)),
    // A compressed conversation was written down with the opening that it had then.
    ...left.slice(getStartupContextLength(left)),
  ]);
  if (config.getGoalRuntime()) {
    const { takeGoalBack } = await import('../../goals/goalTurns.ts');
    await takeGoalBack(config);
  }
  return { isRewound: true, point, filesChanged, filesFailed };
}
