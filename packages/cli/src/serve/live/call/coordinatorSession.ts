/** The session in which a call stands: an agent works there for the voice, and what was said is kept. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import {
  type Conversations,
  conversationRuntime,
} from '../../conversations/conversationRuntime.ts';
import { discardConversation } from '../../conversations/standaloneCreation.ts';
import { standaloneSessions } from '../../conversations/standaloneSessionService.ts';
import { limitApprovalMode } from '../../sessions/limitApprovalMode.ts';
import { storedSessions } from '../../sessions/storedSessions.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import {
  holdLiveSession,
  isReservedLiveSessionSource,
  LIVE_VOICE_SOURCE_TYPE,
} from '../liveSessionSource.ts';
import type { LiveCallContext } from './callContext.ts';

export interface AgentSession {
  sessionId: string;
  clientId: string;
  runtime: WorkspaceRuntime;
  /** Made for this call. Without a word in it, it goes with the call. */
  isFresh: boolean;
  hasWords: boolean;
  release: () => void;
}

/** The newest session of an earlier call that the user has kept. */
export async function findRecentCompatibleSession(
  runtime: WorkspaceRuntime,
): Promise<string | undefined> {
  let cursor: number | undefined;
  do {
    const position = cursor === undefined ? {} : { cursor };
    const page = await storedSessions(runtime).listSessions({ size: SCAN_SIZE, ...position });
    const found = page.items.find(isReservedLiveSessionSource);
    if (found) return found.sessionId;
    cursor = page.nextCursor === cursor ? undefined : page.nextCursor;
  } while (cursor !== undefined);
  return undefined;
}

export async function openAgentSession(
  daemon: ServeDaemon,
  { runtime }: Conversations,
  { callId, resumeCandidate }: Pick<LiveCallContext, 'callId' | 'resumeCandidate'>,
): Promise<AgentSession> {
  const { bridge } = runtime;
  const clientId = `live-${callId}`;
  const service = standaloneSessions(daemon);
  const resumed =
    resumeCandidate === undefined
      ? undefined
      : await service.restore('resume', resumeCandidate, { clientId }).catch(error => {
          // Its folder or its transcript may be damaged. The user wants to talk all the same.
          logger.warn('an earlier call could not be continued:', error);
          return undefined;
        });
  const { sessionId } =
    resumed ?? (await service.create({ clientId, sourceType: LIVE_VOICE_SOURCE_TYPE }));
  const agent: AgentSession = {
    sessionId,
    clientId,
    runtime,
    isFresh: resumed === undefined,
    hasWords: false,
    release: holdLiveSession(sessionId),
  };
  try {
    // A voice can come out of a video.
    await limitApprovalMode(runtime, sessionId);
    await bridge.setSessionLiveConversation(sessionId, { active: true });
    return agent;
  } catch (error) {
    await closeAgentSession(daemon, agent);
    throw error;
  }
}

/** The session stays with what stands in it, and its work goes on. */
export async function closeAgentSession(daemon: ServeDaemon, agent: AgentSession): Promise<void> {
  const { sessionId, clientId, runtime, isFresh, hasWords, release } = agent;
  const { bridge } = runtime;
  try {
    if (!bridge.hasSession(sessionId)) return;
    await bridge.setSessionLiveConversation(sessionId, { active: false });
  } catch (error) {
    logger.warn('the agent was not told of the end of a call:', error);
  } finally {
    release();
    bridge.detachClient(sessionId, clientId);
  }
  if (isFresh && !hasWords) await rollbackPreparedCoordinator(daemon, agent);
  else await releaseTranscript(agent);
}

/** So that a terminal can go on with it at once. While it works, or somebody has it open, it stays. */
async function releaseTranscript({ runtime, sessionId }: AgentSession): Promise<void> {
  const { bridge } = runtime;
  if (!bridge.hasSession(sessionId) || bridge.getSessionSummary(sessionId).clientCount > 0) return;
  await bridge.closeIdleSession(sessionId, 'call_ended');
}

async function rollbackPreparedCoordinator(
  daemon: ServeDaemon,
  { runtime, sessionId }: AgentSession,
): Promise<void> {
  try {
    const { bridge } = runtime;
    if (bridge.hasSession(sessionId)) {
      const { clientCount, hasActivePrompt } = bridge.getSessionSummary(sessionId);
      if (clientCount > 0 || hasActivePrompt) return;
    }
    await discardConversation(await conversationRuntime(daemon).ensure(), sessionId);
  } catch (error) {
    logger.warn('an empty session of a call is left:', error);
  }
}

const SCAN_SIZE = 50;
const logger = createDebugLogger('LIVE');
