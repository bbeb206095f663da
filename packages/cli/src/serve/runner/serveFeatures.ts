/*
 * Tells clients by name what this daemon can do. A fixed table holds the names, and a row may
 * carry a check that looks at the machine or at the daemon's options. `listServeFeatures` runs
 * these checks and returns the names that remain, in the order of the table.
 */
import { hasTerminals } from '../browser/terminals/webTerminalRegistry.ts';
import {
  isLocalPathOpenAvailable,
  isLocalTerminalAvailable,
  isNativeDirectoryPickerAvailable,
} from '../local/desktop.ts';
import type { DaemonOptions } from './serveOptions.ts';

/**
 * A row without `isThere` stands in the list of every daemon.
 */
interface FeatureRow {
  /**
   * Goes to clients as it is. After a renaming, clients that look for the old name take the
   * feature for absent.
   */
  name: string;
  /** Not all daemons can do it. */
  isThere?: (options: DaemonOptions) => boolean;
}

/** Clients ask for these before they use what not every daemon has. Added together with its route. */
const SERVE_FEATURES: readonly FeatureRow[] = [
  { name: 'client_heartbeat' },
  { name: 'session_permission_vote' },
  { name: 'session_mid_turn_message_query' },
  /** Model, effort, approval mode and language. */
  { name: 'session_choices' },
  { name: 'session_metadata' },
  { name: 'session_working_directory' },
  { name: 'session_side_questions' },
  { name: 'session_rewind' },
  { name: 'session_branch' },
  { name: 'session_documents' },
  { name: 'session_worktrees' },
  { name: 'session_attachments' },
  { name: 'session_artifacts' },
  { name: 'session_organization' },
  { name: 'session_search' },
  { name: 'session_source_metadata' },
  { name: 'standalone_sessions' },
  { name: 'standalone_session_options' },
  /** Whether there can be a call, `GET /live/setup` says. */
  { name: 'live_voice' },
  { name: 'workspace_runtime' },
  { name: 'workspace_registration' },
  { name: 'workspace_settings' },
  { name: 'workspace_permissions' },
  { name: 'workspace_tool_toggle' },
  { name: 'workspace_init' },
  { name: 'mcp_server_runtime_mutation' },
  { name: 'mcp_server_config' },
  { name: 'workspace_trust' },
  { name: 'auth_providers' },
  { name: 'workspace_agents' },
  { name: 'a2ui_actions' },
  { name: 'daemon_status' },
  { name: 'usage_dashboard' },
  { name: 'acp_websocket' },
  { name: 'acp_http' },
  { name: 'client_mcp' },
  { name: 'local_control' },
  { name: 'auth_device_flow' },
  { name: 'open_path', isThere: () => isLocalPathOpenAvailable() },
  { name: 'open_terminal', isThere: () => isLocalTerminalAvailable() },
  { name: 'directory_picker', isThere: () => isNativeDirectoryPickerAvailable() },
  { name: 'mcp_apps' },
  { name: 'browser_tunnel' },
  { name: 'web_terminal', isThere: hasTerminals },
  { name: 'scheduled_tasks' },
  { name: 'workspace_files' },
  { name: 'workspace_file_upload' },
  { name: 'workspace_git' },
  { name: 'workspace_github' },
  { name: 'workspace_extensions' },
  { name: 'workspace_skills_install' },
  { name: 'workspace_skill_settings_toggle' },
  { name: 'workspace_skill_settings_batch_toggle' },
  { name: 'workspace_memory' },
  { name: 'workspace_voice' },
  { name: 'workspace_memory_remember_project_scope' },
  { name: 'workspace_memory_remember_user_scope' },
  { name: 'workspace_memory_forget_scope' },
  { name: 'channel_management' },
  { name: 'channel_notify' },
  { name: 'session_shell', isThere: ({ sessionShell }) => sessionShell },
];

/**
 * Nothing is kept between calls: each one runs the checks again with the options it is given.
 */
export function listServeFeatures(options: DaemonOptions): string[] {
  // A row without a check gives undefined, which `??` turns into true, while a false from a check
  // stays false; `||` would let all rows through. With `sessionShell` false, `session_shell` is
  // dropped and `session_search` stays.
  return SERVE_FEATURES.filter(({ isThere }) => isThere?.(options) ?? true).map(({ name }) => name);
}
