/**
 * The names by which agent, daemon and channels call each other beside the methods of the protocol.
 * What acts on one session begins so that the agent runs it in that session's context.
 */
export const SERVE_CONTROL_EXT_METHODS = {
  // To the agent, about one session
  sessionArtifactsPersist: 'tarn/control/session/persist_artifacts',
  sessionBackgroundNotification: 'tarn/control/session/background_notification',
  /** Copies the conversation into a new session. */
  sessionBranch: 'tarn/control/session/branch',
  sessionBranchWorkingDirectory: 'tarn/control/session/change_directory',
  sessionBtw: 'tarn/control/session/btw',
  sessionClose: 'tarn/control/session/close',
  sessionCommitBinding: 'tarn/control/session/commitBinding',
  sessionContinue: 'tarn/control/session/continue',
  sessionForkAgent: 'tarn/control/session/fork_agent',
  sessionGoalControl: 'tarn/control/session/goal',
  sessionLanguage: 'tarn/control/session/language',
  sessionLiveConversation: 'tarn/control/session/live_conversation',
  sessionLiveTranscript: 'tarn/control/session/live_transcript',
  sessionRecap: 'tarn/control/session/recap',
  sessionReleaseBinding: 'tarn/control/session/releaseBinding',
  sessionRewind: 'tarn/control/session/rewind',
  sessionSavedWorkflow: 'tarn/control/session/saved_workflow',
  sessionShellCommand: 'tarn/control/session/shell_command',
  sessionSource: 'tarn/control/session/source',
  sessionTaskCancel: 'tarn/control/session/cancel_task',
  sessionWorkflowTaskAction: 'tarn/control/session/workflow_task',

  // To the agent, about its workspace
  userLanguage: 'tarn/control/workspace/language',
  workspaceAgentGenerate: 'tarn/control/workspace/generate_agent',
  workspaceExtensionsRefresh: 'tarn/control/workspace/extensions_refresh',
  workspaceMcpInitialize: 'tarn/control/workspace/mcp_initialize',
  workspaceMcpReload: 'tarn/control/workspace/mcp_reload',
  workspaceMcpRestart: 'tarn/control/workspace/mcp_restart',
  workspaceMcpRuntimeAdd: 'tarn/control/workspace/mcp_runtime_add',
  workspaceMcpRuntimeRemove: 'tarn/control/workspace/mcp_runtime_remove',
  workspaceMemoryDream: 'tarn/control/workspace/memory_dream',
  workspaceMemoryForget: 'tarn/control/workspace/memory_forget',
  workspaceMemoryRemember: 'tarn/control/workspace/memory_remember',
  workspaceMemoryRememberAvailability: 'tarn/control/workspace/memory_availability',
  workspaceModelProvidersReload: 'tarn/control/workspace/model_providers_reload',
  workspaceSkillsRefresh: 'tarn/control/workspace/skills_refresh',

  // To the client
  activeWork: 'tarn/client/active_work',
  channelDelivery: 'tarn/client/channel_delivery',
  clientMcpMessage: 'tarn/client/mcp_message',
  createSubSession: 'tarn/client/create_sub_session',
  externalToolGuard: 'tarn/client/tool_guard',
  liveCaptureScreenContext: 'tarn/client/live_screen_context',
  liveSpeakToUser: 'tarn/client/live_speak',
  liveTaskTool: 'tarn/client/live_task_tool',
  scheduledTaskCreate: 'tarn/client/create_scheduled_task',
} as const;

/**
 * The path of an entry, not its key, decides whether `isSessionScopedExtMethod` accepts it.
 * 'tarn/status/session/stats' passes by its prefix, while 'tarn/status/ping' and the paths under
 * 'tarn/status/workspace/' do not. An entry about one session that is put under another path would
 * compile, but it would no longer count as acting on a session. The values are what both ends
 * compare, so changing one breaks a peer that still uses the old text; renaming a key touches only
 * the code that imports it.
 */
export const SERVE_STATUS_EXT_METHODS = {
  /** Asked when nothing was heard for a while. */
  agentPing: 'tarn/status/ping',
  sessionAgentTrace: 'tarn/status/session/agent_trace',
  sessionAgents: 'tarn/status/session/agents',
  sessionContext: 'tarn/status/session/context',
  sessionContextUsage: 'tarn/status/session/context_usage',
  sessionHooks: 'tarn/status/session/hooks',
  sessionLsp: 'tarn/status/session/lsp',
  sessionResources: 'tarn/status/session/resources',
  sessionRewindSnapshots: 'tarn/status/session/rewind_snapshots',
  sessionStats: 'tarn/status/session/stats',
  sessionSupportedCommands: 'tarn/status/session/commands',
  sessionTasks: 'tarn/status/session/tasks',
  sessionTranscript: 'tarn/status/session/transcript',
  sessionTurnIndex: 'tarn/status/session/turn_index',
  sessionTurnStatus: 'tarn/status/session/turn',
  workspaceMcp: 'tarn/status/workspace/mcp',
  /** The page of an app that belongs to a tool. */
  workspaceMcpResource: 'tarn/status/workspace/mcp_resource',
  workspaceMcpResources: 'tarn/status/workspace/mcp_resources',
  workspaceMcpTools: 'tarn/status/workspace/mcp_tools',
  workspacePreflight: 'tarn/status/workspace/preflight',
  workspaceProviders: 'tarn/status/workspace/providers',
  workspaceSkills: 'tarn/status/workspace/skills',
  workspaceTools: 'tarn/status/workspace/tools',
} as const;

/** For clients with a screen for settings. */
export const SETTINGS_EXT_METHODS = {
  hooksList: 'tarn/settings/hooks/list',
  hooksWrite: 'tarn/settings/hooks/write',
  hooksRemove: 'tarn/settings/hooks/remove',
  mcpServersList: 'tarn/settings/mcp_servers/list',
  mcpServersWrite: 'tarn/settings/mcp_servers/write',
  mcpServersRemove: 'tarn/settings/mcp_servers/remove',
  memoryPaths: 'tarn/settings/memory/paths',
  memoryRead: 'tarn/settings/memory/read',
  memoryWrite: 'tarn/settings/memory/write',
  providersConnect: 'tarn/settings/providers/connect',
  providersList: 'tarn/settings/providers/list',
  skillsDelete: 'tarn/settings/skills/delete',
  skillsInstall: 'tarn/settings/skills/install',
  skillsSetEnabled: 'tarn/settings/skills/set_enabled',
} as const;

/**
 * Stands outside the table of control methods, so code that walks `SERVE_CONTROL_EXT_METHODS`
 * doesn't meet it. Its path still starts with 'tarn/control/session/', which is enough for
 * `isSessionScopedExtMethod` to give true.
 */
export const PROMPT_CANCEL_METHOD = 'tarn/control/session/cancel_prompt';
export const TODO_STOP_GUARD_QUEUE_RELEASE_METHOD = 'tarn/control/session/release_todo_guard';
/**
 * The path starts with 'tarn/client/', which is none of the session prefixes.
 * `isSessionScopedExtMethod` therefore gives false here and for the queue method below, unlike for
 * the two constants above.
 */
export const TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD = 'tarn/client/claim_continuation';
export const MID_TURN_QUEUE_DRAIN_METHOD = 'tarn/client/drain_queue';

/**
 * No session prefix fits this path either, so it isn't counted as acting on one session.
 */
export const SET_PERMISSION_RULES_METHOD = 'tarn/permissions/setRules';
/**
 * The one name here that the prefix 'tarn/session/' is needed for. Without that prefix in the
 * list, this method would stop counting as session-scoped, as neither of the longer prefixes
 * covers it.
 */
export const LOAD_UPDATES_METHOD = 'tarn/session/loadUpdates';

/** Only a daemon answers these to its clients. */
export const DAEMON_METHODS = {
  sessionAddArtifact: 'tarn/daemon/session/add_artifact',
  sessionArchive: 'tarn/daemon/session/archive',
  sessionDelete: 'tarn/daemon/session/delete',
  sessionOrganize: 'tarn/daemon/session/organize',
  sessionUnarchive: 'tarn/daemon/session/unarchive',
} as const;

/** Older names of what acts on one session. */
export const SESSION_HISTORY_METHODS = {
  delete: 'deleteSession',
  rename: 'renameSession',
  rewind: 'rewindSession',
  restore: 'restoreSessionHistory',
} as const;

/** From the agent, without an answer. */
export const NOTIFY_METHODS = {
  authUpdate: 'authenticate/update',
  artifacts: 'tarn/notify/session/artifact-event',
  endTurn: '_tarncode/end_turn',
  mcpBudget: 'tarn/notify/session/mcp-budget-event',
  mode: 'tarn/notify/session/mode-update',
  /** From now on the conversation isn't saved. */
  recordingDegraded: 'tarn/notify/session/recording-degraded',
  /** What the user may want to say next. */
  suggestion: 'tarn/notify/session/suggestion',
  terminalSequence: 'tarn/notify/session/terminal-sequence',
} as const;

/** Whether a method acts on the session that its `sessionId` names. */
export function isSessionScopedExtMethod(method: string): boolean {
  // Looks at the name alone: any text under a session prefix passes, even when no table lists it,
  // so true doesn't mean that the method exists or that a `sessionId` was sent. The older names
  // share no prefix and have to match in full, by value and not by key: 'deleteSession' gives
  // true, 'delete' gives false. The type argument widens the values to `string`, as `includes` on
  // the literal types would not accept `method`.
  return (
    SESSION_PREFIXES.some(prefix => method.startsWith(prefix)) ||
    Object.values<string>(SESSION_HISTORY_METHODS).includes(method)
  );
}

/**
 * Each prefix has to fit from the first character, so 'tarn/session/' doesn't take in
 * 'tarn/daemon/session/delete' or 'tarn/notify/session/suggestion', though both contain
 * 'session/'. The closing slash keeps out a longer word, such as 'tarn/control/sessions'. A new
 * family of session methods needs its own entry here. The constant is declared below the function
 * that reads it, which works because it is read only on a call; a call made before this line has
 * run would throw.
 */
const SESSION_PREFIXES = ['tarn/control/session/', 'tarn/status/session/', 'tarn/session/'];
