import type { BackgroundWorkKind } from '@tarn-code/core/agents/background/backgroundWork';
import {
  SERVE_CONTROL_EXT_METHODS as CONTROL,
  SERVE_STATUS_EXT_METHODS as STATUS,
} from '../../protocol/extMethods.ts';
import type { BridgeState, ClientContext } from '../bridgeState.ts';
import { askSession, requireAnsweringSession, runSessionOperation } from './askSession.ts';

/**
 * What the agent of a session answers by itself: a row is the method, with the type of what it is given.
 * The answer goes back to the caller as it is.
 */
export const SESSION_OPERATIONS = {
  // Documents. Any client may look, and by looking keeps no agent from its rest.
  getSessionContextStatus: look(STATUS.sessionContext),
  getSessionContextUsage: look<{ detail?: boolean }>(STATUS.sessionContextUsage),
  getSessionSupportedCommands: look(STATUS.sessionSupportedCommands),
  getSessionLspStatus: look(STATUS.sessionLsp),
  getSessionStats: look(STATUS.sessionStats),
  getSessionAgents: look(STATUS.sessionAgents),
  getSessionHooks: look(STATUS.sessionHooks),
  getSessionTasksStatus: look<{ includeWorkflows?: boolean }>(STATUS.sessionTasks),
  getSessionAgentTrace: look<{ rootAgentId?: string }>(STATUS.sessionAgentTrace),
  getSessionSavedWorkflow: look<{ name: string }>(CONTROL.sessionSavedWorkflow),
  getRewindSnapshots: look(STATUS.sessionRewindSnapshots),

  // Background work and the goal. Only clients of the session change them.
  cancelSessionTask: change<{ taskId: string; taskKind: BackgroundWorkKind }>(
    CONTROL.sessionTaskCancel,
  ),
  controlSessionWorkflowTask: change<{ taskId: string; action: WorkflowTaskAction }>(
    CONTROL.sessionWorkflowTaskAction,
  ),
  controlSessionGoal: change<{ request: object }>(CONTROL.sessionGoalControl),
  launchSessionForkAgent: change<{ directive: string }>(CONTROL.sessionForkAgent),

  // Spoken calls, which the daemon holds
  setSessionLiveConversation: change<{ active: boolean }>(CONTROL.sessionLiveConversation),
  appendSessionLiveTranscript: change<{ entries: readonly object[]; model: string }>(
    CONTROL.sessionLiveTranscript,
  ),
};

export type WorkflowTaskAction =
  'pause' | 'resume' | 'retry' | 'rerun' | 'delete-history' | 'run-saved';

function look<Params extends object>(method: string) {
  return (state: BridgeState, sessionId: string, params?: Params): Promise<object> =>
    askSession(state, requireAnsweringSession(state, sessionId).entry, method, params);
}

function change<Params extends object>(method: string) {
  return (
    state: BridgeState,
    sessionId: string,
    params: Params,
    context?: ClientContext,
  ): Promise<object> => {
    const { entry } = requireAnsweringSession(state, sessionId, context);
    return runSessionOperation(entry, () => askSession(state, entry, method, params));
  };
}
