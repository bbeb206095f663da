import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { getNumber } from '../events/accessors.ts';
import type { UserBlock } from '../transcript/transcriptState.ts';
import type { SessionView } from './sessionView.ts';

/** A prompt to which the session can go back. */
export interface WayBack {
  /** That of the agent, which is not the daemon's. */
  promptId: string;
  /** Files that were changed since then. */
  changedFileCount: number;
}

export async function findWayBack(
  { client, sessionId }: SessionView,
  { promptId, sourceRecordIds = [] }: UserBlock,
): Promise<WayBack | undefined> {
  const { snapshots } = await client.getRewindSnapshots(sessionId);
  const found = (Array.isArray(snapshots) ? snapshots : []).find(
    snapshot =>
      isRecord(snapshot) &&
      ((promptId !== undefined && snapshot['daemonPromptId'] === promptId) ||
        sourceRecordIds.includes(readText(snapshot, 'recordId') ?? '')),
  );
  const id = readText(found, 'promptId');
  return id === undefined
    ? undefined
    : { promptId: id, changedFileCount: getNumber(found, 'changedFileCount') ?? 0 };
}

/**
 * Takes the prompt back with all that came of it, and the changes of files too if that is wanted. Gives the files
 * that could not be restored: then nothing was taken back of the conversation.
 */
export async function goBack(
  view: SessionView,
  { promptId }: WayBack,
  rewindFiles: boolean,
): Promise<string[]> {
  const { client, sessionId, clientId } = view;
  const answer = await client.rewindSession(sessionId, promptId, { rewindFiles, clientId });
  const failed = readMember(answer, 'filesFailed');
  return Array.isArray(failed) ? failed.map(String) : [];
}

/** Gives the id of a new session, which begins as this one up to the answer to the prompt. */
export async function branchBehind(view: SessionView, prompt: UserBlock): Promise<string> {
  const { client, sessionId, clientId } = view;
  const atRecordId = findAnswerRecord(view, prompt);
  const branch = await client.branchSession(sessionId, atRecordId ? { atRecordId } : {}, clientId);
  return readText(branch, 'sessionId') ?? sessionId;
}

/** None for the last prompt: its branch begins with all that is there. */
function findAnswerRecord(view: SessionView, prompt: UserBlock): string | undefined {
  const told = view.facts.answerRecords.get(prompt.promptId ?? '');
  if (told !== undefined) return told;
  const blocks = [...view.earlier, ...view.blocks];
  const start = blocks.indexOf(prompt) + 1;
  const next = blocks.findIndex(({ kind }, index) => index >= start && kind === 'user');
  if (next < 0) return undefined;
  const answer = blocks.slice(start, next).findLast(({ kind }) => kind === 'assistant');
  return answer?.sourceRecordIds?.at(-1);
}
