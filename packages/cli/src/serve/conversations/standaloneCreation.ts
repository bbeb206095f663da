import type { SpawnedSession } from '@tarn-code/acp-bridge/bridge/sessions/newSession';
import {
  BridgeChannelClosedError,
  BridgeTimeoutError,
} from '@tarn-code/acp-bridge/errors/serveErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { dispatchPrompt } from '../sessions/dispatchPrompt.ts';
import { limitApprovalMode } from '../sessions/limitApprovalMode.ts';
import { findSessionOwner } from '../sessions/sessionOwner.ts';
import { storedSessions } from '../sessions/storedSessions.ts';
import type { WorkspaceRegistry } from '../workspaces/workspaceRegistry.ts';
import type { Conversations } from './conversationRuntime.ts';
import { StandaloneSessionServiceError } from './standaloneErrors.ts';
import { STANDALONE } from './standaloneSummary.ts';
import { createConflictError, requireStoredStandalone } from './storedStandalone.ts';

export interface CreationRequest {
  sessionId?: string | undefined;
  clientId?: string | undefined;
  modelServiceId?: string | undefined;
  approvalMode?: string | undefined;
  /** Only the daemon itself names another one. */
  sourceType?: string | undefined;
  /** It is in no freer mode than the default one, whatever the user has chosen for others. */
  asksFirst?: boolean;
  /** Sent at once. When it isn't admitted, there is no conversation either. */
  firstPrompt?: string | undefined;
}

/** All of it or nothing: a creation that is reported as failed leaves no session, transcript or folder. */
export async function createConversation(
  conversations: Conversations,
  registry: WorkspaceRegistry,
  { firstPrompt, asksFirst, ...request }: CreationRequest & { sessionId: string },
): Promise<SpawnedSession & typeof STANDALONE> {
  const { runtime } = conversations;
  const { sessionId } = request;
  const store = storedSessions(runtime);
  const known = await store.findSessionIdIgnoringCase(sessionId).catch(() => sessionId);
  if (known !== undefined || (await findSessionOwner(registry, sessionId))) {
    throw createConflictError(sessionId);
  }
  try {
    const session = await runtime.bridge.spawnOrAttach({
      ...request,
      workspaceCwd: runtime.workspaceCwd,
      sourceType: request.sourceType ?? STANDALONE.sourceType,
    });
    // The transcript says at once for whom the session was made. Without it, nobody would find it again.
    await requireStoredStandalone(runtime, sessionId);
    if (asksFirst) await limitApprovalMode(runtime, sessionId);
    if (firstPrompt !== undefined) await dispatchPrompt(runtime.bridge, sessionId, firstPrompt);
    return { ...session, ...STANDALONE };
  } catch (error) {
    if (error instanceof BridgeTimeoutError) throw createUnknownOutcomeError(sessionId, error);
    await discardConversation(conversations, sessionId).catch(failure => {
      throw createUnknownOutcomeError(sessionId, failure);
    });
    if (!(error instanceof BridgeChannelClosedError)) throw error;
    throw new StandaloneSessionServiceError(
      'standalone_session_operation_failed',
      `The conversation could not be made: ${getErrorMessage(error)}`,
      { sessionId, cause: error },
    );
  }
}

/** One that has come to nothing. What lies in its folder stays. */
export async function discardConversation(
  { runtime, workspace, folders }: Conversations,
  sessionId: string,
): Promise<void> {
  const { bridge } = runtime;
  if (bridge.hasSession(sessionId)) await bridge.closeSession(sessionId);
  if (await storedSessions(runtime).removeSession(sessionId)) bridge.markSessionCatalogChanged();
  await workspace.discardEmptyConversationDirectory(sessionId);
  folders.forget(sessionId);
}

/** The agent may still open it. The client looks for it later. */
function createUnknownOutcomeError(sessionId: string, cause: unknown) {
  return new StandaloneSessionServiceError(
    'standalone_creation_outcome_unknown',
    'It is not known yet whether the conversation was made. Look for it in a moment.',
    { sessionId, isRetryable: true, cause },
  );
}
