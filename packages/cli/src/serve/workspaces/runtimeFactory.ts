/*
 * Assembles the runtime of one workspace: it settles trust first, derives the session folder and
 * the file access from it, and then builds the bridge with its limits and services. The bridge
 * gets functions rather than finished objects for much of this, so agents, attachment stores and
 * sub-sessions come into being when it calls them. Several of these functions refer back to the
 * bridge, and therefore may run only once it has been built. What is returned is not registered
 * anywhere here; that is up to the caller.
 */
import { SessionArtifactStore } from '@tarn-code/acp-bridge/artifacts/sessionArtifactStore';
import { SessionAttachmentStore } from '@tarn-code/acp-bridge/attachments/sessionAttachmentStore';
import {
  type AcpSessionBridge,
  createAcpSessionBridge,
} from '@tarn-code/acp-bridge/bridge/acpSessionBridge';
import type { BridgeServices } from '@tarn-code/acp-bridge/bridge/bridgeState';
import type { AgentServices } from '@tarn-code/acp-bridge/client/agentServices';
import { type AgentChild, startAgentChild } from '@tarn-code/acp-bridge/process/agentChild';
import { resolveSessionRestoreTimeoutMs } from '@tarn-code/acp-bridge/timeouts/restoreTimeout';
import {
  PRIVATE_CONVERSATIONS_RUNTIME_ENABLE,
  PRIVATE_CONVERSATIONS_RUNTIME_ENV,
} from '@tarn-code/core/runtime/envKeys';
import { getAttachmentFolder } from '@tarn-code/core/sessions/store/sessionPaths';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { evaluateDaemonWorkspaceTrust } from '../../config/trust/daemonTrust.ts';
import type { TrustPolicySnapshot } from '../../config/trust/trustPolicySnapshot.ts';
import { clientMcpHosts } from '../acpEndpoint/clientMcpHosts.ts';
import { createRuntimeFiles } from '../files/runtimeFiles.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import type { DaemonOptions } from '../runner/serveOptions.ts';
import { getServeRuntimeBaseDir } from '../runner/serveRuntimeBaseDir.ts';
import { createPromptLedgerSink } from '../sessions/promptTerminalLedger.ts';
import { createScheduledTaskWithExistingSession } from '../sessions/scheduledTasks/existingSessionTask.ts';
import { findRestorableSession } from '../sessions/sessionLocation.ts';
import { createSubSession, subSessionPlaces } from '../sessions/subSessions.ts';
import { assertNotSuperseded } from '../sessions/worktreeOwnership.ts';
import type { DaemonTelemetry } from '../telemetry/daemonTelemetry.ts';
import { createToolGuard } from '../toolGuards/createToolGuard.ts';
import { createWorkspaceGenerationGuard } from './generationGuard.ts';
import { sessionWatchers } from './sessionWatchers.ts';
import { workspaceRegistrationId } from './workspaceRegistrationId.ts';
import type { WorkspaceProvenance, WorkspaceRuntime } from './workspaceRuntime.ts';

export interface RuntimePlace {
  /** The canonical path. */
  workspaceCwd: string;
  provenance: WorkspaceProvenance;
  /** There where each session has a folder of its own. */
  prepareConversationFolder?: BridgeServices['prepareConversationFolder'];
  /** What agents can do while the user talks with them. */
  live?: BridgeServices['live'];
}

export interface RuntimeRequest extends RuntimePlace {
  /**
   * Trust is judged against this snapshot, so a later change of the policy doesn't reach a runtime
   * that exists.
   */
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
  /** Brings the answer of a prompt to somebody in a chat. */
  channelDelivery?: AgentServices['channelDelivery'];
  /** Shared by all runtimes that the workspace has one after the other. */
  runtimeEpoch?: { current: number };
}

/**
 * Runs synchronously and starts no agent by itself; it only tells the bridge how to start one.
 */
export function createWorkspaceRuntime(request: RuntimeRequest): WorkspaceRuntime {
  const { workspaceCwd, provenance, policy, options, log, env, entryScript } = request;
  // Without a `followAgent`, an agent is started directly, with no limit or report around it.
  const { followAgent = start => start(), admission, runtimeEpoch } = request;
  // Decides three things below: that the folder is trusted without asking the policy, that
  // sub-sessions have folders of their own, and that the agent gets the variable for private
  // conversations.
  const isForConversations = provenance === 'live-conversation';
  // The daemon has made these folders itself, and no other user can write there.
  const trusted =
    isForConversations || evaluateDaemonWorkspaceTrust(policy, workspaceCwd).targetTrusted;
  // The value of `trusted` is fixed from here on: the base folder and the file access are built
  // with it. That is why a change of trust needs a new runtime and not just another flag.
  const sessionRuntimeBaseDir = getServeRuntimeBaseDir(workspaceCwd, trusted);
  const store = new SessionService(workspaceCwd, { runtimeBaseDir: sessionRuntimeBaseDir });
  const logLine = (line: string) => log.warn(line);
  // One guard is shared by the file access and the returned runtime, so closing it there is seen
  // by both.
  const generationGuard = createWorkspaceGenerationGuard();
  const files = createRuntimeFiles({ root: workspaceCwd, trusted, generationGuard, log }, env);
  const subSessions = {
    workspaceCwd,
    hasOwnFolders: isForConversations,
    // A function, because `bridge` is declared further down: reading it here directly would throw
    // a ReferenceError.
    getBridge: () => bridge,
    getPlaces: () => subSessionPlaces(options),
    log: logLine,
  };
  // The type is written out because the initializer refers to `bridge` itself, which gets in the
  // way of inference. Most optional settings are spread in only when they are given, so that the
  // bridge sees no key for a missing one. The limits are compared with `undefined`, so a 0 is
  // passed on and not taken for missing.
  const bridge: AcpSessionBridge = createAcpSessionBridge({
    boundWorkspace: workspaceCwd,
    // Later spreads win. The daemon's own options override variables of the same name in its
    // environment, and what the bridge gives in `client` overrides the fields above it. Spreading
    // `false`, as for a workspace that isn't for conversations, adds nothing.
    startAgent: client =>
      followAgent(() =>
        startAgentChild({
          entryScript,
          // A question that stood open when an agent was cut off is asked again.
          args: ['--restore-ask-user-question'],
          cwd: workspaceCwd,
          env: {
            ...env,
            ...createAgentVariables(options),
            ...(isForConversations && {
              [PRIVATE_CONVERSATIONS_RUNTIME_ENV]: PRIVATE_CONVERSATIONS_RUNTIME_ENABLE,
            }),
          },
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
      ...(request.prepareConversationFolder && {
        prepareConversationFolder: request.prepareConversationFolder,
      }),
      ...(request.live && { live: request.live }),
      ...(files.agentFiles && { fileSystem: files.agentFiles }),
      promptLedger: createPromptLedgerSink(store, logLine),
      // The session is looked up first, and the check for a successor is made on the id that was
      // found, not on the requested one. If the check throws, no id is given and the restore can't
      // go on with it.
      async findRestorable(requested) {
        const sessionId = await findRestorableSession(store, requested);
        await assertNotSuperseded(store, sessionId, bridge.hasSession);
        return sessionId;
      },
      // Each call makes a store for the folder of one session. The second argument lets it ask
      // later whether that session still exists, in whatever state.
      attachments: sessionId =>
        new SessionAttachmentStore(getAttachmentFolder(store.storage, sessionId), () =>
          store.sessionExistsInAnyState(sessionId),
        ),
      // `log` comes after the spread, so it replaces one that the session might bring along.
      artifacts: session => new SessionArtifactStore({ ...session, log: logLine }),
      toolGuard: createToolGuard(options, env),
      // The bridge knows only the arguments of the call; the surroundings in `subSessions` are put
      // before them.
      createSubSession: (...call) => createSubSession(subSessions, ...call),
      ...(request.channelDelivery && { channelDelivery: request.channelDelivery }),
      // The object is made at the time of the call, when `bridge` has its value.
      createScheduledTask: (...call) =>
        createScheduledTaskWithExistingSession({ workspaceCwd, provenance, bridge }, ...call),
      // Being `async`, it turns an error thrown while looking up the hosts into a rejected
      // promise.
      clientMcpMessage: async message => clientMcpHosts(bridge).deliver(message),
    },
    log: logLine,
    // Other lifecycle events are passed over. The watchers run synchronously, one after the other,
    // so one that throws keeps the rest from being called. A watcher may remove itself meanwhile,
    // as a `Set` allows that during iteration.
    onSessionLifecycle({ type }) {
      if (type === 'added') for (const watcher of sessionWatchers(bridge)) watcher();
    },
  });
  // `primary` and `removable` both follow from the provenance: `boot` gives true and false,
  // `registered` false and true, and `live-conversation` false for both.
  return {
    workspaceId: workspaceRegistrationId(workspaceCwd),
    workspaceCwd,
    primary: provenance === 'boot',
    removable: provenance === 'registered',
    registrationIds: [],
    provenance,
    trusted,
    bridge,
    generationGuard,
    env,
    files: files.clientFiles,
    sessionRuntimeBaseDir,
  };
}

/** Options of the daemon that its agents carry out. */
function createAgentVariables({
  mcpClientBudget,
  mcpBudgetMode,
}: DaemonOptions): NodeJS.ProcessEnv {
  // Variables are text, so a budget of 4 becomes `'4'`, and 0 is passed as `'0'`. An option that
  // isn't set adds no key, which leaves a value from the daemon's environment in force.
  return {
    // Its clients show what was made, whatever the user wants in a terminal.
    TARN_SERVE_RECORD_ARTIFACTS: '1',
    ...(mcpClientBudget !== undefined && { TARN_SERVE_MCP_CLIENT_BUDGET: `${mcpClientBudget}` }),
    ...(mcpBudgetMode !== undefined && { TARN_SERVE_MCP_BUDGET_MODE: mcpBudgetMode }),
  };
}
