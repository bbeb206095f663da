import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import { ServeError } from '../../errors/serveErrors.ts';
import { SESSION_EVENTS } from '../../events/eventTypes.ts';
import { SERVE_CONTROL_EXT_METHODS, SESSION_HISTORY_METHODS } from '../../protocol/extMethods.ts';
import { askAgent, type BridgeState, type ClientContext } from '../bridgeState.ts';
import { askSession, requireAnsweringSession, runSessionOperation } from './askSession.ts';
import { type RestoredSession, type RestoreRequest, restoreSession } from './restore.ts';
import type { SessionEntry, SessionSource } from './sessionEntries.ts';

export interface BranchRequest extends SessionSource {
  name?: string | undefined;
  /** The answer behind which the branch begins. Without it: the last one that is complete. */
  atRecordId?: string | undefined;
}

export interface BranchedSession extends RestoredSession {
  forkedFrom: string;
}

/**
 * Opens a copy of the session, which goes its own way. The agent copies, because it may be writing the
 * transcript just now.
 */
export async function branchSession(
  state: BridgeState,
  sessionId: string,
  request: BranchRequest = {},
  context: ClientContext = {},
): Promise<BranchedSession> {
  const { entry, clientId } = requireAnsweringSession(state, sessionId, context);
  return runSessionOperation(entry, async () => {
    const copy = await askSession(state, entry, SERVE_CONTROL_EXT_METHODS.sessionBranch, request, {
      timeoutMs: BRANCH_TIMEOUT_MS,
    });
    const newSessionId = readText(copy, 'sessionId');
    if (newSessionId === undefined) throw new BranchFailedError(sessionId);
    const branch = await openCopy(state, entry, {
      sessionId: newSessionId,
      clientId,
      sourceType: request.sourceType,
      sourceId: request.sourceId,
    });
    const displayName = readText(copy, 'title') ?? newSessionId;
    const live = state.byId.get(newSessionId);
    if (live) live.displayName = displayName;
    state.options.onCatalogChanged?.();
    entry.events.publish({
      type: SESSION_EVENTS.branched,
      data: { sourceSessionId: sessionId, newSessionId, displayName },
      ...(clientId !== undefined && { originatorClientId: clientId }),
    });
    return { ...branch, displayName, forkedFrom: sessionId };
  });
}

/** A copy that can't be opened would lie in the list without anybody having asked for it. */
async function openCopy(
  state: BridgeState,
  { channel }: SessionEntry,
  request: RestoreRequest,
): Promise<RestoredSession> {
  try {
    return await restoreSession(state, 'load', request);
  } catch (error) {
    const { sessionId } = request;
    const params = { sessionId, cwd: state.boundWorkspace };
    await askAgent(state, channel, SESSION_HISTORY_METHODS.delete, params).catch(failure =>
      state.log(`the copy ${sessionId} stays on the disk: ${getErrorMessage(failure)}`),
    );
    throw error;
  }
}

/**
 * A session for something beside the work of this one. Its model knows what was said. Clients don't see
 * it: the agent leaves it out of the history of each session with this source.
 */
export async function createSideTaskSession(
  state: BridgeState,
  sessionId: string,
  { name }: Pick<BranchRequest, 'name'> = {},
  context?: ClientContext,
): Promise<RestoredSession & { parentSessionId: string }> {
  const { forkedFrom, ...session } = await branchSession(
    state,
    sessionId,
    { name, sourceType: 'side_task', sourceId: sessionId },
    context,
  );
  return { ...session, parentSessionId: forkedFrom };
}

class BranchFailedError extends ServeError {
  override readonly name = 'BranchFailedError';

  constructor(sessionId: string) {
    super('The agent has not told of a copy of the session.', {
      status: 502,
      code: 'agent_error',
      fields: { sessionId },
    });
  }
}

const BRANCH_TIMEOUT_MS = 120_000;
