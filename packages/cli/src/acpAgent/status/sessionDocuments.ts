/*
 * Answers requests for the state of one session: its models, modes and options, its commands, its
 * tasks, its language server status, and its skills and tool servers. The handlers are keyed by
 * protocol method names, and `ofSession` hands each the session that it describes. They mostly
 * gather what the shared builders return, hold no state here and don't depend on one another's
 * order.
 */
import { SERVE_STATUS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { listSavedWorkflows } from '@tarn-code/core/workflows/scriptFiles';
import { type ExtHandlers, ofSession } from '../extMethods/extHandler.ts';
import { buildAvailableCommandsSnapshot } from '../session/availableCommands.ts';
import { refreshWorkflowHistory } from '../session/daemon/workflowHistory.ts';
import { buildAvailableModels, buildModesData } from '../sessionPayloads.ts';
import { buildWorkspaceMcpStatus } from './mcpStatus.ts';
import { buildSessionTasksStatus } from './sessionTasks.ts';
import { describeWorkspace } from './statusDocument.ts';
import { buildWorkspaceSkillsStatus } from './workspaceDocuments.ts';

const { sessionContext, sessionSupportedCommands, sessionTasks, sessionLsp, sessionResources } =
  SERVE_STATUS_EXT_METHODS;

export const SESSION_DOCUMENT_HANDLERS: ExtHandlers = {
  [sessionContext]: ofSession(async ({ id, config, choices }) => ({
    sessionId: id,
    ...describeWorkspace(config),
    state: {
      models: buildAvailableModels(config),
      modes: buildModesData(config),
      configOptions: choices.buildOptions(),
    },
  })),
  [sessionSupportedCommands]: ofSession(async ({ id, config }) => {
    const { availableCommands, availableSkills = [] } =
      await buildAvailableCommandsSnapshot(config);
    // Two different questions: whether workflows can be used now, and whether the setting asks for
    // them. With the setting off, the `workflows` command stays in the list; with the setting on
    // but workflows unavailable, it is filtered out. In both cases `savedWorkflows` is empty.
    const hasWorkflows = config.isWorkflowsEnabled();
    // Where they are switched off, the command says so. Where they can't be had, it is of no use.
    const hasCommand = hasWorkflows || !config.workflowsEnabled;
    const saved = hasWorkflows ? await listSavedWorkflows(config) : [];
    // The schema version is set here by hand, because this document leaves out the workspace
    // description that the others spread in.
    return {
      v: STATUS_SCHEMA_VERSION,
      sessionId: id,
      availableSkills,
      availableCommands: availableCommands.filter(({ name }) => hasCommand || name !== 'workflows'),
      workflowsEnabled: hasWorkflows,
      savedWorkflows: saved.map(({ name, source }) => ({ name, source })),
    };
  }),
  [sessionTasks]: ofSession(async ({ id, config }, { includeWorkflows }) => {
    // Only a literal `true` counts, since the parameter comes from the client and may be anything.
    // The history is refreshed only for those who ask, and before the document is built from it.
    if (includeWorkflows !== true) return buildSessionTasksStatus(id, config);
    const workflowHistory = await refreshWorkflowHistory(config);
    return buildSessionTasksStatus(id, config, { includeWorkflows, workflowHistory });
  }),
  [sessionLsp]: ofSession(async ({ id, config }) => {
    // These three are taken out so that the last two can be left out when they say nothing. The
    // other members of the snapshot go to the client as they are, so a new one there shows up
    // here.
    const { enabled, statusUnavailable, initializationError, ...status } =
      config.getLspStatusSnapshot();
    return {
      sessionId: id,
      ...describeWorkspace(config),
      enabled,
      ...status,
      ...(statusUnavailable && { statusUnavailable }),
      ...(initializationError && { initializationError }),
    };
  }),
  [sessionResources]: ofSession(async ({ id, config }, _params, agent) => ({
    sessionId: id,
    ...describeWorkspace(config),
    skills: await buildWorkspaceSkillsStatus(config),
    mcp: await buildWorkspaceMcpStatus(agent, config, 'session'),
  })),
};
