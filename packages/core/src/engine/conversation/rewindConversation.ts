import type { Config } from '../../config/config.ts';
import { keepForSession } from '../../config/sessionState.ts';
import type { RewindOptions, RewindResult } from '../../sessions/fileHistory/fileHistoryService.ts';
import type { ChatRecord } from '../../sessions/records/chatRecord.ts';
import { SessionApiHistoryAccumulator } from '../../sessions/resume/apiHistory.ts';
import {
  findRewindPoint,
  listRewindPoints,
  type RewindPoint,
} from '../../sessions/resume/rewindPoints.ts';
import { readText } from '../../utils/json/members.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { LlmClient } from '../client/llmClient.ts';
import { findAttributionSnapshot } from '../client/resumeClient.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { getStartupContextLength } from '../content/startupEntries.ts';
import { wrapSystemReminder } from '../content/systemReminderTags.ts';
import { keepTypedPrompts } from './typedPrompts.ts';

export interface RewoundConversation extends RewindResult {
  /** False when files could not be brought back: then the conversation stays as it is as well. */
  isRewound: boolean;
  /** The prompt that is taken back, to be sent again in another way. */
  point: RewindPoint;
  /** How many prompts are left before it. */
  targetTurnIndex: number;
  /** Where the session goes on, if what is left of the conversation names another folder. */
  folder?: string;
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
  {
    rewindFiles,
    restoresOutside = false,
  }: { rewindFiles: boolean } & Pick<RewindOptions, 'restoresOutside'>,
): Promise<RewoundConversation> {
  const recorder = config.getChatRecordingService();
  const client = config.getLlmClient();
  // After a full disk, the transcript may lack the last turns until somebody asks.
  await recorder?.assertCanStartTurn();
  if (!recorder?.isSaving || !client) {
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
  // An agent in the background would go on writing into files that are restored already.
  const removed = records.slice(records.findIndex(({ uuid }) => uuid === point.recordId));
  const hasStoppedWork = await stopWorkOf(config, removed);
  const files =
    rewindFiles && point.promptId
      ? await config.getFileHistoryService()?.rewind(point.promptId, { restoresOutside })
      : undefined;
  const { filesChanged = [], filesFailed = [], filesOutside } = files ?? {};
  const changes = { filesChanged, filesFailed, ...(filesOutside && { filesOutside }) };
  const tellOfFailure = () => {
    if (hasStoppedWork) tellModel(config, client, [STOPPED_FOR_REWIND]);
  };
  if (filesFailed.length > 0) {
    tellOfFailure();
    return { isRewound: false, point, targetTurnIndex: index, ...changes };
  }

  // Several steps back are undone together.
  const earlier = canUndoRewind(config) ? leftOf(config).conversation : undefined;
  const left = earlier ?? { records, history: client.getHistory(), hasStoppedWork: false };
  try {
    await recorder.rewindToTurn(index);
  } catch (error) {
    await config.getFileHistoryService()?.returnToLeftSnapshots();
    tellOfFailure();
    throw error;
  }
  const kept = await recorder.readActiveTranscriptChain();
  keepTypedPrompts(config, kept);
  config.getCommitAttributionService().takeBack(filesChanged, findAttributionSnapshot(kept));
  cutHistory(client, point, kept);
  const isElsewhere = await goOnFrom(config, client, findLostEnds(records, kept));
  leftOf(config).conversation = {
    ...left,
    turnCount: index,
    hasStoppedWork: left.hasStoppedWork || hasStoppedWork,
  };
  return {
    isRewound: true,
    point,
    targetTurnIndex: index,
    ...changes,
    ...(isElsewhere && { folder: config.getTargetDir() }),
  };
}

/** Whether the last rewind can be taken back: with the next prompt, the user has decided for another way. */
export function canUndoRewind(config: Config): boolean {
  const state = leftOf(config);
  const turns = config.getChatRecordingService()?.getTurnParentUuids().length;
  if (state.conversation?.turnCount !== turns) delete state.conversation;
  return state.conversation !== undefined;
}

/** Goes on with the conversation as it was before the last rewind. The files stay as they are. */
export async function undoRewind(config: Config): Promise<void> {
  const recorder = config.getChatRecordingService();
  const client = config.getLlmClient();
  const left = canUndoRewind(config) ? leftOf(config).conversation : undefined;
  if (!recorder || !client || !left) throw new Error('There is no conversation to bring back.');
  const { records, history, hasStoppedWork } = left;
  const current = await recorder.readActiveTranscriptChain();
  await recorder.returnToBranch(records);
  delete leftOf(config).conversation;
  await config.getFileHistoryService()?.returnToLeftSnapshots();
  keepTypedPrompts(config, records);
  client.setHistory(history);
  const workSince = describeWorkSince(current, records);
  const news = workSince ? [workSince] : findLostEnds(current, records);
  await goOnFrom(config, client, hasStoppedWork ? [...news, STOPPED_WORK] : news);
}

/**
 * The end of a task, or a command of the user, may have led to work after the rewind. The model would do it
 * again if it did not know of it.
 */
function describeWorkSince(
  current: readonly ChatRecord[],
  left: readonly ChatRecord[],
): string | undefined {
  const known = new Set(left.map(({ uuid }) => uuid));
  const since = current.filter(({ uuid }) => !known.has(uuid));
  const hasWork = since.some(
    ({ type, systemPayload }) =>
      type === 'assistant' || readText(systemPayload, 'rawCommand')?.startsWith('!'),
  );
  if (!hasWork) return undefined;
  const said = since.flatMap(({ message }) => message?.parts?.flatMap(describePart) ?? []);
  return `${WORK_SINCE}\n\n${cutText(said.join('\n\n'), MAX_WORK_LENGTH)}`;
}

function describePart({ text, thought, functionCall }: Part): string[] {
  if (functionCall) {
    const call = `${functionCall.name} ${JSON.stringify(functionCall.args ?? {})}`;
    return [`[Call: ${cutText(call, MAX_CALL_LENGTH)}]`];
  }
  return text && !thought ? [text.replaceAll(/<\/?system-reminder>/g, '').trim()] : [];
}

const WORK_SINCE =
  'The user had taken the conversation back and has returned to it. Meanwhile the following was said and done. What it has changed is still there, so do not do it again:';
const MAX_WORK_LENGTH = 20_000;
const MAX_CALL_LENGTH = 500;

const STOPPED_FOR_REWIND =
  'The user wanted to take the conversation back, which has failed. What its last calls had started in the background was stopped.';
const STOPPED_WORK =
  'The user had taken the conversation back and has returned to it. What its last calls had started in the background was stopped meanwhile.';

interface LeftConversation {
  records: readonly ChatRecord[];
  /** What the model had, which the provider may still know. */
  history: readonly Content[];
  /** How many turns there were after the rewind. */
  turnCount: number;
  hasStoppedWork: boolean;
}

const leftOf = keepForSession<{ conversation?: LeftConversation }>(() => ({}));

/** Gives whether the session works in another folder than what is left of the conversation says. */
async function goOnFrom(
  config: Config,
  client: LlmClient,
  news: readonly string[],
): Promise<boolean> {
  // Files and folder of the session stay, while what the model was told of a move may be gone.
  const isElsewhere = await client.repeatWorkingDirectory();
  await client.refreshStartupContextReminder();
  tellModel(config, client, news);
  client.getChat().estimateHistoryAnew();
  if (config.getGoalRuntime()) {
    const { takeGoalBack } = await import('../../goals/goalTurns.ts');
    await takeGoalBack(config);
  }
  return isElsewhere;
}

function tellModel(config: Config, client: LlmClient, news: readonly string[]): void {
  for (const text of news) {
    const parts = [{ text: wrapSystemReminder(text) }];
    client.addHistory({ role: 'user', parts });
    config.getChatRecordingService()?.recordNotification(parts);
  }
}

/** As it was before the prompt: then the provider still knows it, and no reminder is lost. */
function cutHistory(client: LlmClient, point: RewindPoint, kept: readonly ChatRecord[]): void {
  const current = client.getHistoryShallow();
  const place = point.promptId && client.promptPlaces.find(point.promptId, current);
  if (typeof place === 'number') {
    client.truncateHistory(place);
    return;
  }
  // It was compressed, or said before the session was resumed: the transcript knows more.
  const history = new SessionApiHistoryAccumulator();
  for (const record of kept) history.add(record);
  const left = history.finish();
  client.setHistory([
    ...current.slice(0, getStartupContextLength(current)),
    // A compressed conversation was written down with the opening that it had then.
    ...left.slice(getStartupContextLength(left)),
  ]);
}

/** Ends of tasks that are still known to the model: else it would wait for them for ever. */
function findLostEnds(before: readonly ChatRecord[], kept: readonly ChatRecord[]): string[] {
  const left = new Set(kept.map(({ uuid }) => uuid));
  const known = JSON.stringify(kept.map(({ message }) => message));
  return before.flatMap(({ uuid, subtype, message }) => {
    if (left.has(uuid) || subtype !== 'notification') return [];
    return (message?.parts ?? []).flatMap(({ text = '' }) => {
      const [notice = '', id, end] = NOTICE_OF_END.exec(text) ?? [];
      return id && end && known.includes(id) ? [notice] : [];
    });
  });
}

const NOTICE_OF_END =
  /<task-notification>\s*<task-id>([^<]+)<\/task-id>(?:.*<(\/task-notification>)|.*)/s;

async function stopWorkOf(config: Config, records: readonly ChatRecord[]): Promise<boolean> {
  const calls = records.flatMap(({ message }) =>
    (message?.parts ?? []).flatMap(({ functionCall }) => functionCall?.id ?? []),
  );
  if (calls.length === 0) return false;
  const { stopWorkOfCalls } = await import('../../agents/background/backgroundWork.ts');
  return stopWorkOfCalls(config, new Set(calls));
}
