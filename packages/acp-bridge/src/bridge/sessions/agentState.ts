import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { takeRestoreAskUserQuestionHint } from '../../protocol/acpMeta.ts';
import type { SessionEntry } from './sessionEntries.ts';
import { noteWorktree } from './sessionWorktree.ts';

/** Keeps what the agent has said of a session when it opened it: its models, modes and options. */
export function noteAgentState(entry: SessionEntry, answer: unknown): void {
  if (!isRecord(answer)) return;
  const { hint, state } = takeRestoreAskUserQuestionHint(answer);
  // Artifacts have a list of their own, which goes on.
  const {
    sessionId: _id,
    artifactSnapshot: _artifacts,
    artifactWarnings: _warnings,
    _meta,
    ...agentState
  } = state;
  entry.agentState = agentState;
  entry.hasOpenQuestionOfRestore = hint;
  const modelId = readText(readMember(answer, 'models'), 'currentModelId');
  const modeId = readText(readMember(answer, 'modes'), 'currentModeId');
  if (modelId !== undefined) entry.currentModelId = modelId;
  if (modeId !== undefined) entry.currentApprovalMode = modeId;
  noteWorktree(entry, answer);
}

/** For a client that joins: with the model and the mode of this moment. */
export function describeAgentState(entry: SessionEntry): Record<string, unknown> {
  const { agentState, currentModelId, currentApprovalMode } = entry;
  const { models, modes } = agentState;
  return {
    ...agentState,
    ...(isRecord(models) && { models: { ...models, currentModelId } }),
    ...(isRecord(modes) && { modes: { ...modes, currentModeId: currentApprovalMode } }),
  };
}
