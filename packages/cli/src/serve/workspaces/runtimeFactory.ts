import {
  type AcpSessionBridge,
  createAcpSessionBridge,
} from '@tarn-code/acp-bridge/bridge/acpSessionBridge';
import { type AgentChild, startAgentChild } from '@tarn-code/acp-bridge/process/agentChild';
import { resolveSessionRestoreTimeoutMs } from '@tarn-code/acp-bridge/timeouts/restoreTimeout';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { evaluateDaemonWorkspaceTrust } from '../../config/trust/daemonTrust.ts';
import type { TrustPolicySnapshot } from '../../config/trust/trustPolicySnapshot.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import type { DaemonOptions } from '../runner/serveOptions.ts';
import { getServeRuntimeBaseDir } from '../runner/serveRuntimeBaseDir.ts';
import { createPromptLedgerSink } from '../sessions/promptTerminalLedger.ts';
import { findRestorableSession } from '../sessions/sessionLocation.ts';
import { createSubSession, subSessionPlaces } from '../sessions/subSessions.ts';
import type { DaemonTelemetry } from '../telemetry/daemonTelemetry.ts';
import { createToolGuard } from '../toolGuards/createToolGuard.ts';
import { createWorkspaceGenerationGuard } from './generationGuard.ts';
import { workspaceRegistrationId } from './workspaceRegistrationId.ts';
import type { WorkspaceProvenance, WorkspaceRuntime } from './workspaceRuntime.ts';

export interface RuntimeRequest {
  /** The canonical path. */
  workspaceCwd: string;
  provenance: WorkspaceProvenance;
  policy: TrustPolicySnapshot;
  options: DaemonOptions;
  log: DaemonLog;
  /** The environment in which the daemon was started. Agents read their project's files themselves. */
  env: NodeJS.ProcessEnv;
  entryScript: string;
  telemetry?: DaemonTelemetry | undefined;
  /** Around the start of each agent: the daemon has a limit for them and tells of them. */
  followAgent?: (start: () => Promise<AgentChild>) => Promise<AgentChild>;
  /** Throws when the daemon has no room for another session. Gives what frees the place. */
  admission?: () => () => void;
  /** Shared by all runtimes that the workspace has one after the other. */
  runtimeEpoch?: { current: number };
}

export function createWorkspaceRuntime(request: RuntimeRequest): WorkspaceRuntime {
  const { workspaceCwd, provenance, policy, options, log, env, entryScript } = request;
  const { followAgent = start => start(), admission, runtimeEpoch } = request;
  const trusted = evaluateDaemonWorkspaceTrust(policy, workspaceCwd).targetTrusted;
  const sessionRuntimeBaseDir = getServeRuntimeBaseDir(workspaceCwd, trusted);
  const store = new SessionService(workspaceCwd, { runtimeBaseDir: sessionRuntimeBaseDir });
  const logLine = (line: string) => log.warn(line);
  const subSessions = {
    workspaceCwd,
    getBridge: () => bridge,
    getPlaces: () => subSessionPlaces(options),
    log: logLine,
  };
  const bridge: AcpSessionBridge = createAcpSessionBridge({
    boundWorkspace: workspaceCwd,
    startAgent: client =>
      followAgent(() =>
        startAgentChild({
          entryScript,
          // A question that stood open when an agent was cut off is asked again.
          args: ['--restore-ask-user-question'],
          cwd: workspaceCwd,
          env: { ...env, ...createAgentVariables(options) },
          ...client,
        }),
      ),
    ...(admission && { admission }),
    ...(runtimeEpoch && { runtimeEpoch }),
    limits: {
      ...(options.maxSessions !== undefined && { maxSessions: options.maxSessions }),
      ...(options.maxPendingPrompts !== undefined && {
        maxPendingPromptsPerSession: options.maxPendingPrompts,
      }),
      ...(options.initializeTimeoutMs !== undefined && {
        initTimeoutMs: options.initializeTimeoutMs,
      }),
      sessionRestoreTimeoutMs: resolveSessionRestoreTimeoutMs(options),
      promptDeadlineMs: options.promptDeadlineMs,
    },
    permissionPolicy: options.permissionPolicy,
    telemetry: request.telemetry?.bridge,
    services: {
      promptLedger: createPromptLedgerSink(store, logLine),
      findRestorable: sessionId => findRestorableSession(store, sessionId),
      toolGuard: createToolGuard(options, env),
      createSubSession: (...call) => createSubSession(subSessions, ...call),
    },
    log: logLine,
  });
  return {
    workspaceId: workspaceRegistrationId(workspaceCwd),
    workspaceCwd,
    primary: provenance === 'boot',
    removable: provenance === 'registered',
    registrationIds: [],
    provenance,
    trusted,
    bridge,
    generationGuard: createWorkspaceGenerationGuard(),
    sessionRuntimeBaseDir,
  };
}

/** Options of the daemon that its agents carry out. */
function createAgentVariables({
  mcpClientBudget,
  mcpBudgetMode,
}: DaemonOptions): NodeJS.ProcessEnv {
  return {
    ...(mcpClientBudget !== undefined && { TARN_SERVE_MCP_CLIENT_BUDGET: `${mcpClientBudget}` }),
    ...(mcpBudgetMode !== undefined && { TARN_SERVE_MCP_BUDGET_MODE: mcpBudgetMode }),
  };
}
