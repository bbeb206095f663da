import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { PendingPermission } from '../../permissions/permissionMediator.ts';
import type { BridgeState } from '../bridgeState.ts';
import { getActiveWorkState } from './activeWork.ts';
import type { SessionEntry } from './sessionEntries.ts';

export type SessionSummary = ReturnType<typeof summarizeSession>;

/** What lists of sessions show. */
export function summarizeSession({ permissions }: BridgeState, entry: SessionEntry) {
  const { sessionId, workspaceCwd, createdAt, lastTurnAt, turnErrorEvent } = entry;
  const interactions = permissions.listOf(sessionId);
  const pendingInteractions = interactions.map(describeInteraction);
  const isQuestion = ({ kind }: { kind: string }) => kind === 'question';
  return {
    sessionId,
    workspaceCwd,
    createdAt,
    ...(lastTurnAt !== undefined && { updatedAt: new Date(lastTurnAt).toISOString() }),
    ...pickKnown(entry, 'displayName', 'sourceType', 'sourceId', 'parentSessionId', 'prs'),
    ...pickKnown(entry, 'currentModelId', 'currentApprovalMode', 'worktree', 'worktreeState'),
    clientCount: entry.clientIds.size,
    hasActivePrompt: entry.promptActive,
    activeWorkState: getActiveWorkState(entry),
    isWaitingForPermission: pendingInteractions.some(each => !isQuestion(each)),
    isWaitingForUserQuestion: pendingInteractions.some(isQuestion),
    pendingInteractionCount: pendingInteractions.length,
    pendingInteractions,
    hasTurnError: turnErrorEvent !== undefined,
    ...(turnErrorEvent && { turnError: turnErrorEvent.data }),
  };
}

/** A client that joins now has missed the event that brought the question. */
function describeInteraction({ requestId, question }: PendingPermission) {
  const { toolCall, options } = question;
  const toolName = readText(readMember(toolCall, '_meta'), 'toolName');
  const kind = toolName === 'ask_user_question' ? 'question' : 'permission';
  return { requestId, kind, toolCall, options };
}

function pickKnown<Name extends keyof SessionEntry>(
  entry: SessionEntry,
  ...names: Name[]
): Partial<Pick<SessionEntry, Name>> {
  const known: Partial<Pick<SessionEntry, Name>> = {};
  for (const name of names) if (entry[name] !== undefined) known[name] = entry[name];
  return known;
}
