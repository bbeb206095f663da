import {
  SERVE_CONTROL_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import {
  BACKGROUND_WORK_KINDS,
  isActive,
  listBackgroundWork,
  stopBackgroundWork,
} from '@tarn-code/core/agents/background/backgroundWork';
import { findAgentFolder } from '@tarn-code/core/agents/records/agentFolder';
import { readAgentMetas } from '@tarn-code/core/agents/records/agentMeta';
import {
  getTranscriptPath,
  readAgentHistory,
} from '@tarn-code/core/agents/records/agentTranscript';
import type { Config } from '@tarn-code/core/config/config';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { hideUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import {
  describeUserShellResult,
  recordUserShellCommand,
} from '../../slashCommands/shared/userShellRecord.ts';
import { invalidParams } from '../requestErrors.ts';
import type { Session } from '../session/acpSession.ts';
import { dispatchGoalControl } from '../upkeep/goalControl.ts';
import { type ExtHandlers, type ExtParams, ofSession } from './extHandler.ts';
import { readChoice, readOptionalString, readRequiredString } from './requestFields.ts';
import { changeWorkflowTask, readSavedWorkflow, WORKFLOW_ACTIONS } from './workflowActions.ts';

const {
  sessionForkAgent,
  sessionGoalControl,
  sessionSavedWorkflow,
  sessionShellCommand,
  sessionTaskCancel,
  sessionWorkflowTaskAction,
} = SERVE_CONTROL_EXT_METHODS;

/** Work that a client starts or ends beside the conversation. */
export const SESSION_WORK_HANDLERS: ExtHandlers = {
  [sessionGoalControl]: ofSession(({ config }, { request }) =>
    dispatchGoalControl(config, request),
  ),
  [sessionShellCommand]: ofSession(runShellCommand),
  [sessionForkAgent]: ofSession(forkAgent),
  [sessionTaskCancel]: ofSession(async ({ config }, params) => {
    const id = readRequiredString(params['taskId'], 'taskId');
    const kind = readChoice(params['taskKind'], 'taskKind', BACKGROUND_WORK_KINDS);
    const task = listBackgroundWork(config).find(each => each.id === id && each.kind === kind);
    if (!task) return { cancelled: false, reason: 'not_found' };
    if (!isActive(task)) return { cancelled: false, reason: 'not_running' };
    stopBackgroundWork(config, task);
    return { cancelled: true };
  }),
  [sessionWorkflowTaskAction]: ofSession(async ({ config }, params) => {
    const taskId = readRequiredString(params['taskId'], 'taskId');
    const action = readChoice(params['action'], 'action', WORKFLOW_ACTIONS);
    return changeWorkflowTask(config, taskId, action);
  }),
  [sessionSavedWorkflow]: ofSession(async ({ id, config }, params) => {
    const name = readRequiredString(params['name'], 'name');
    const workflow = await readSavedWorkflow(config, name);
    return { v: STATUS_SCHEMA_VERSION, sessionId: id, name, workflow };
  }),
  [SERVE_STATUS_EXT_METHODS.sessionAgentTrace]: ofSession(async ({ id, config }, params) => {
    const rootAgentId = readOptionalString(params['rootAgentId'], 'rootAgentId');
    return { v: STATUS_SCHEMA_VERSION, sessionId: id, ...(await readTrace(config, rootAgentId)) };
  }),
};

/** All agents of the session, or one with those that it has started, and what it has done. */
async function readTrace(config: Config, rootAgentId: string | undefined): Promise<object> {
  const parents = new Map(
    config
      .getBackgroundTaskRegistry()
      ?.getAll()
      .map(({ agentId, parentAgentId }) => [agentId, parentAgentId]),
  );
  const agents = (await readAgentMetas(findAgentFolder(config))).map(meta => {
    const parentAgentId = parents.get(meta.agentId);
    return { ...meta, ...(parentAgentId && { parentAgentId }) };
  });
  if (rootAgentId === undefined) return { agents };
  const isBelow = (agentId: string | undefined): boolean =>
    agentId === rootAgentId || (agentId !== undefined && isBelow(parents.get(agentId)));
  const shown = agents.filter(({ agentId }) => isBelow(agentId));
  if (!shown.some(({ agentId }) => agentId === rootAgentId)) {
    return { rootAgentId, agents: [], history: [] };
  }
  const { history } = await readAgentHistory(getTranscriptPath(config, rootAgentId));
  return { rootAgentId, agents: shown, history };
}

/** The user has typed it himself, so nobody is asked. The model learns of it. */
async function runShellCommand(
  session: Session,
  params: ExtParams,
  _agent: unknown,
  signal: AbortSignal,
): Promise<object> {
  const command = readRequiredString(params['command'], 'command');
  const { config, messages } = session;
  if (config.isTrustedFolder() === false) throw invalidParams('The folder is not trusted');
  await session.assertCanStartTurn();
  const controller = new AbortController();
  return session.gates.runTurn('prompt', controller, async () => {
    const { ShellExecutionService } = await import(
      '@tarn-code/core/shell/execution/shellExecutionService'
    );
    const handle = await ShellExecutionService.execute({
      command,
      directory: config.getTargetDir(),
      mayUseTerminal: false,
      signal: AbortSignal.any([signal, controller.signal]),
      settings: config.getShellExecutionConfig(),
      session: { id: config.getSessionId(), projectDir: config.getStorage().getProjectDir() },
      onOutput: () => {},
    });
    const result = await handle.result;
    const output = hideUsedKeys(describeUserShellResult(result));
    await messages.emitNotice(output, 'user-shell', { command });
    const items = [
      { type: 'user', text: `!${command}`, sentToModel: false },
      { type: 'info', text: output },
    ];
    recordUserShellCommand(config, command, output, items);
    return { output, exitCode: result.exitCode ?? null, aborted: result.aborted };
  });
}

/** Goes on by itself from where the conversation is, and speaks up when it has ended. */
async function forkAgent(
  { config }: Session,
  params: ExtParams,
  { signal }: { signal: AbortSignal },
): Promise<object> {
  const directive = readRequiredString(params['directive'] ?? params['prompt'], 'prompt');
  const prompt = await admitText(directive, config, signal);
  const tool = await config.getToolRegistry()?.ensureTool(ToolNames.AGENT);
  if (!tool) throw invalidParams('This session can not start agents');
  const call = {
    description: cutText(directive.replace(/\s+/g, ' '), 60),
    prompt,
    subagent_type: 'fork',
    run_in_background: true,
  };
  const known = new Set(
    config
      .getBackgroundTaskRegistry()
      ?.getAll()
      .map(({ id }) => id),
  );
  const result = await tool.build(call).execute(signal);
  if (result.error) throw invalidParams(result.error.message);
  const started = config
    .getBackgroundTaskRegistry()
    ?.getAll()
    .find(({ id }) => !known.has(id));
  return { launched: started !== undefined, ...(started && { taskId: started.id }) };
}
