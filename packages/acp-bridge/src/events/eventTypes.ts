// The browser loads this file, so it imports nothing.

export const EVENT_SCHEMA_VERSION = 1;

/** What the daemon tells the clients of a session, one JSON object for each event. */
export interface DaemonEventEnvelope {
  /** Counts up within one bus. Frames that are made for one subscriber have none, so no client resumes at them. */
  id?: number;
  v: typeof EVENT_SCHEMA_VERSION;
  type: string;
  data?: unknown;
  promptId?: string;
  /** The client whose action caused the event. By it, a client knows the echo of its own actions. */
  originatorClientId?: string;
  _meta: { serverTimestamp: number; [name: string]: unknown };
}

/** Events of one session, told to all of its clients. */
export const SESSION_EVENTS = {
  update: 'session_update',

  turnComplete: 'turn_complete',
  turnError: 'turn_error',
  promptCancelled: 'prompt_cancelled',
  pendingPromptCompleted: 'pending_prompt_completed',
  midTurnMessageInjected: 'mid_turn_message_injected',
  followupSuggestion: 'followup_suggestion',

  permissionRequest: 'permission_request',
  permissionResolved: 'permission_resolved',
  permissionForbidden: 'permission_forbidden',
  permissionPartialVote: 'permission_partial_vote',

  approvalModeChanged: 'approval_mode_changed',
  modelSwitched: 'model_switched',
  metadataUpdated: 'session_metadata_updated',
  artifactChanged: 'artifact_changed',
  recordingDegraded: 'session_recording_degraded',
  terminalSequence: 'terminal_sequence',
  channelDeliveryResult: 'channel_delivery_result',

  rewound: 'session_rewound',
  branched: 'session_branched',
  closed: 'session_closed',
  died: 'session_died',
} as const;

/** Events of a workspace, told in each of its sessions. */
export const WORKSPACE_EVENTS = {
  initialized: 'workspace_initialized',
  memoryChanged: 'memory_changed',
  agentChanged: 'agent_changed',
  toolToggled: 'tool_toggled',
  settingsChanged: 'settings_changed',
  settingsReloaded: 'settings_reloaded',
  trustChangeRequested: 'trust_change_requested',
  githubSetupCompleted: 'github_setup_completed',
  gitStatusChanged: 'git_status_changed',
  liveStatusChanged: 'live_status_changed',
  extensionsChanged: 'extensions_changed',

  mcpBudgetWarning: 'mcp_budget_warning',
  mcpChildRefusedBatch: 'mcp_child_refused_batch',
  mcpServerAdded: 'mcp_server_added',
  mcpServerRemoved: 'mcp_server_removed',
  mcpServerManaged: 'mcp_server_managed',
  mcpServerRestarted: 'mcp_server_restarted',
  mcpServerRestartRefused: 'mcp_server_restart_refused',

  mcpDiscoveryCompleted: 'mcp_discovery_completed',

  deviceFlowStarted: 'auth_device_flow_started',
  deviceFlowThrottled: 'auth_device_flow_throttled',
  deviceFlowAuthorized: 'auth_device_flow_authorized',
  deviceFlowFailed: 'auth_device_flow_failed',
  deviceFlowCancelled: 'auth_device_flow_cancelled',
} as const;

/** Frames that one subscriber gets about its own stream. They carry no id. */
export const STREAM_FRAMES = {
  sessionSnapshot: 'session_snapshot',
  replayComplete: 'replay_complete',
  stateResyncRequired: 'state_resync_required',
  slowClientWarning: 'slow_client_warning',
  clientEvicted: 'client_evicted',
  historyTruncated: 'history_truncated',
} as const;
