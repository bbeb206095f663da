import { pickArtifactInput } from '@tarn-code/acp-bridge/artifacts/artifactNormalisation';
import {
  SERVE_CONTROL_EXT_METHODS as CONTROL,
  DAEMON_METHODS,
  SESSION_HISTORY_METHODS,
  SERVE_STATUS_EXT_METHODS as STATUS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { BACKGROUND_WORK_KINDS } from '@tarn-code/core/agents/background/backgroundWork';
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { OperatorRequiredError } from '../gates/mutationGate.ts';
import { RequestError } from '../http/requestParsing.ts';
import { organizeSession } from '../sessions/sessionArrangement.ts';
import {
  archiveSessions,
  deleteSessions,
  unarchiveSessions,
} from '../sessions/sessionBatchOperations.ts';
import { parseOptionalText } from '../sessions/sessionRequestParsing.ts';
import { UntrustedWorkspaceError } from '../workspaces/untrustedWorkspace.ts';
import type { AcpCall, AcpMethod, SessionCall } from './acpCall.ts';
import { parseChoice, parseSessionIds, requireSessionId, requireTaskId } from './acpParams.ts';
import { deleteSession } from './sessionCatalog.ts';

/** What the protocol itself doesn't know. The names are those that the agent has for the same. */
export const EXT_METHODS: Readonly<Record<string, AcpMethod>> = {
  [STATUS.sessionContext]: ofSession(call =>
    call.runtime.bridge.getSessionContextStatus(call.sessionId),
  ),
  [STATUS.sessionContextUsage]: ofSession(({ runtime, sessionId, params }) =>
    runtime.bridge.getSessionContextUsage(sessionId, { detail: params['detail'] === true }),
  ),
  [STATUS.sessionSupportedCommands]: ofSession(call =>
    call.runtime.bridge.getSessionSupportedCommands(call.sessionId),
  ),
  [STATUS.sessionLsp]: ofSession(call => call.runtime.bridge.getSessionLspStatus(call.sessionId)),
  [STATUS.sessionStats]: ofSession(call => call.runtime.bridge.getSessionStats(call.sessionId)),
  [STATUS.sessionAgents]: ofSession(call => call.runtime.bridge.getSessionAgents(call.sessionId)),
  [STATUS.sessionHooks]: ofSession(call => call.runtime.bridge.getSessionHooks(call.sessionId)),
  [STATUS.sessionTasks]: ofSession(call =>
    call.runtime.bridge.getSessionTasksStatus(call.sessionId),
  ),
  [STATUS.sessionRewindSnapshots]: ofSession(call =>
    call.runtime.bridge.getRewindSnapshots(call.sessionId),
  ),

  [CONTROL.sessionBtw]: ofSession(({ runtime, sessionId, params, signal }) =>
    runtime.bridge.generateSessionBtw(sessionId, requireText(params, 'question'), signal),
  ),
  [CONTROL.sessionRecap]: ofSession(call =>
    call.runtime.bridge.generateSessionRecap(call.sessionId),
  ),
  [CONTROL.sessionRewind]: ofSession(rewind),
  [SESSION_HISTORY_METHODS.rewind]: ofSession(rewind),
  [SESSION_HISTORY_METHODS.rename]: ofSession(async ({ runtime, sessionId, params, context }) => {
    const displayName = requireText(params, 'title');
    await runtime.bridge.updateSessionMetadata(sessionId, { displayName }, context);
    return { success: true };
  }),
  [SESSION_HISTORY_METHODS.delete]: ofConnection(async call => {
    await deleteSession(call, requireSessionId(call.params));
    return { success: true };
  }),
  [CONTROL.sessionGoalControl]: ofSession(({ runtime, sessionId, params, context }) => {
    const { request } = params;
    if (!isRecord(request)) throw new RequestError('`request` must be an object');
    return runtime.bridge.controlSessionGoal(sessionId, { request }, context);
  }),
  [CONTROL.sessionForkAgent]: ofSession(call => {
    assertMayAct(call);
    const directive = requireText(call.params, 'directive');
    return call.runtime.bridge.launchSessionForkAgent(call.sessionId, { directive }, call.context);
  }),
  [CONTROL.sessionShellCommand]: ofSession(runShellCommand),
  [CONTROL.sessionTaskCancel]: ofSession(cancelTask),
  [CONTROL.sessionWorkflowTaskAction]: ofSession(changeWorkflowTask),
  [DAEMON_METHODS.sessionAddArtifact]: ofSession(({ runtime, sessionId, params, context }) =>
    runtime.bridge.addSessionArtifact(sessionId, pickArtifactInput(params), context),
  ),

  [DAEMON_METHODS.sessionOrganize]: ofConnection(call =>
    organizeSession(call.daemon, call.runtime, requireSessionId(call.params), call.params),
  ),
  [DAEMON_METHODS.sessionArchive]: ofConnection(call =>
    archiveSessions(call.daemon, toBatch(call)),
  ),
  [DAEMON_METHODS.sessionUnarchive]: ofConnection(call =>
    unarchiveSessions(call.daemon, toBatch(call)),
  ),
  [DAEMON_METHODS.sessionDelete]: ofConnection(call => deleteSessions(call.daemon, toBatch(call))),
};

function toBatch({ runtime, params }: AcpCall) {
  return { sessionIds: parseSessionIds(params), runtime };
}

function ofSession(handle: (call: SessionCall) => unknown): AcpMethod {
  return { kind: 'session', handle };
}

function ofConnection(handle: (call: AcpCall) => unknown): AcpMethod {
  return { kind: 'connection', handle };
}

/** Nobody is asked about such a command. */
function runShellCommand(call: SessionCall): Promise<object> {
  const { daemon, runtime, binding, sessionId, params, context } = call;
  if (!daemon.options.sessionShell) {
    throw new RequestError('The daemon was started without --session-shell.', 'shell_disabled');
  }
  assertMayAct(call);
  const { command } = params;
  if (typeof command !== 'string' || !command.trim()) {
    throw new RequestError('`command` required and must be non-empty');
  }
  const shown = describeCommand(command);
  const [session, client] = [sessionId, context.clientId].map(id => id.slice(0, 8));
  daemon.log.info(`/acp session/shell session=${session} client=${client} cmd=${shown}`);
  const signal = AbortSignal.any([binding.signal, call.signal]);
  return runtime.bridge.executeShellCommand(sessionId, command, signal, context);
}

/** For the log. A key that is cut in the middle is not recognised any more. */
export function describeCommand(command: string): string {
  return sanitizeLine(redactLogCredentials(command)).slice(0, 120);
}

/** What acts with all of the user's rights. */
function assertMayAct({ runtime, connection }: SessionCall): void {
  if (!runtime.trusted) throw new UntrustedWorkspaceError(runtime.workspaceCwd);
  if (!connection.options.isOperator) throw new OperatorRequiredError();
}

function rewind({ runtime, sessionId, params, context }: SessionCall): Promise<object> {
  const promptId = requireText(params, 'promptId');
  const request = { promptId, rewindFiles: params['rewindFiles'] !== false };
  return runtime.bridge.rewindSession(sessionId, request, context);
}

function cancelTask({ runtime, sessionId, params, context }: SessionCall): unknown {
  const taskId = requireTaskId(params);
  const taskKind = parseChoice(params, 'kind', BACKGROUND_WORK_KINDS);
  if (taskKind === 'workflow' && !runtime.trusted) return { cancelled: false, reason: 'disabled' };
  return runtime.bridge.cancelSessionTask(sessionId, { taskId, taskKind }, context);
}

function changeWorkflowTask({ runtime, sessionId, params, context }: SessionCall): unknown {
  const taskId = requireTaskId(params);
  const action = parseChoice(params, 'action', [
    'pause',
    'resume',
    'retry',
    'rerun',
    'delete-history',
    'run-saved',
  ]);
  if (!runtime.trusted) return { changed: false };
  return runtime.bridge.controlSessionWorkflowTask(sessionId, { taskId, action }, context);
}

function requireText(params: SessionCall['params'], name: string): string {
  const text = parseOptionalText(params, name);
  if (text !== undefined) return text;
  throw new RequestError(`\`${name}\` is required and must be a non-empty string`);
}
