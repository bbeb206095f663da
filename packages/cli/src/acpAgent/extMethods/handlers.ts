import {
  SERVE_CONTROL_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { closeIdleSession, closeSession } from '../sessionRemoval.ts';
import { SESSION_DOCUMENT_HANDLERS } from '../status/sessionDocuments.ts';
import { SESSION_REPORT_HANDLERS } from '../status/sessionReports.ts';
import type { ExtHandlers } from './extHandler.ts';
import { HOOK_SETTINGS_HANDLERS } from './hookSettings.ts';
import { MCP_SERVER_SETTINGS_HANDLERS } from './mcpServerSettings.ts';
import { MEMORY_SETTINGS_HANDLERS } from './memorySettings.ts';
import { MODEL_PROVIDER_HANDLERS } from './modelProviders.ts';
import { RUNTIME_MCP_HANDLERS } from './runtimeMcp.ts';
import { SESSION_AUTOMATIC_HANDLERS } from './sessionAutomatic.ts';
import { SESSION_DAEMON_HANDLERS } from './sessionDaemon.ts';
import { SESSION_HISTORY_HANDLERS } from './sessionHistory.ts';
import { SESSION_SIDE_HANDLERS } from './sessionSide.ts';
import { SESSION_WORK_HANDLERS } from './sessionWork.ts';
import { SKILL_HANDLERS } from './skills.ts';
import { TRANSCRIPT_HANDLERS } from './transcripts.ts';
import { WORKSPACE_HANDLERS } from './workspaceControls.ts';
import { WORKSPACE_MCP_HANDLERS } from './workspaceMcp.ts';
import { WORKSPACE_MEMORY_HANDLERS } from './workspaceMemory.ts';

/** One file for each group of methods. */
export const EXT_HANDLERS: ExtHandlers = {
  [SERVE_CONTROL_EXT_METHODS.sessionClose]: (agent, params) =>
    params['ifIdle'] === true ? closeIdleSession(agent, params) : closeSession(agent, params),
  [SERVE_STATUS_EXT_METHODS.agentPing]: async () => ({ v: STATUS_SCHEMA_VERSION }),
  ...SESSION_HISTORY_HANDLERS,
  ...SESSION_SIDE_HANDLERS,
  ...SESSION_AUTOMATIC_HANDLERS,
  ...SESSION_DAEMON_HANDLERS,
  ...SESSION_WORK_HANDLERS,
  ...SESSION_DOCUMENT_HANDLERS,
  ...SESSION_REPORT_HANDLERS,
  ...TRANSCRIPT_HANDLERS,
  ...WORKSPACE_HANDLERS,
  ...WORKSPACE_MCP_HANDLERS,
  ...RUNTIME_MCP_HANDLERS,
  ...WORKSPACE_MEMORY_HANDLERS,
  ...HOOK_SETTINGS_HANDLERS,
  ...MCP_SERVER_SETTINGS_HANDLERS,
  ...MEMORY_SETTINGS_HANDLERS,
  ...MODEL_PROVIDER_HANDLERS,
  ...SKILL_HANDLERS,
};

/** What an editor has no business with. */
export const PARENT_ONLY_METHODS: ReadonlySet<string> = new Set([
  SERVE_CONTROL_EXT_METHODS.sessionBackgroundNotification,
  ...Object.keys(SESSION_DAEMON_HANDLERS),
]);
