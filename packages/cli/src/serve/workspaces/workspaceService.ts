/** What routes ask of a workspace as a whole, beside its sessions. Nothing here knows of HTTP. */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  BridgeChannelClosedError,
  SessionNotFoundError,
  WorkspaceInitConflictError,
  WorkspaceInitPathEscapeError,
} from '@tarn-code/acp-bridge/errors/serveErrors';
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import {
  SERVE_CONTROL_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS,
  SET_PERMISSION_RULES_METHOD,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { readMember } from '@tarn-code/core/utils/json/members';
import { getRealPath, isResolvedPathWithinDirectory } from '@tarn-code/core/utils/paths/paths';
import { SettingScope } from '../../config/settings/settings.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import { openWorkspaceSettings, persistEntry } from '../services/settings/persistSettings.ts';
import type { WireScope } from '../services/settings/settingsWrites.ts';
import type { WorkspaceRuntime } from './workspaceRuntime.ts';

/** Who asks, and by when the answer is worth nothing. */
export interface WorkspaceRequest {
  runtime: WorkspaceRuntime;
  clientId: string | undefined;
  assertOpen: () => void;
}

/** "deferred": no agent runs, and the next one reads the files by itself. */
export type ReloadStatus = 'applied' | 'deferred' | 'failed';

export type RuleType = 'allow' | 'ask' | 'deny';
const RULE_TYPES: readonly RuleType[] = ['allow', 'ask', 'deny'];

export function getWorkspaceProvidersStatus({ bridge, workspaceCwd }: WorkspaceRuntime) {
  return bridge.requestWorkspaceStatus(SERVE_STATUS_EXT_METHODS.workspaceProviders, () => ({
    v: STATUS_SCHEMA_VERSION,
    workspaceCwd,
    initialized: false,
    acpChannelLive: false,
    providers: [],
  }));
}

/** The daemon grants no trust: a person at the machine does. */
export function requestWorkspaceTrustChange(
  { runtime, clientId, assertOpen }: WorkspaceRequest,
  { desiredState, reason }: { desiredState: 'trusted' | 'untrusted'; reason?: string | undefined },
  log: DaemonLog,
) {
  assertOpen();
  const { workspaceCwd } = runtime;
  const who = clientId === undefined ? 'A client' : `The client ${clientId}`;
  log.warn(
    `${who} asks that ${workspaceCwd} be ${desiredState}. Start tarn in that folder to decide it.`,
    { reason },
  );
  publish(runtime, clientId, WORKSPACE_EVENTS.trustChangeRequested, {
    workspaceCwd,
    desiredState,
    ...(reason !== undefined && { reason }),
  });
  return { accepted: false, desiredState, requiresOperatorAction: true };
}

export function readPermissionRules(runtime: WorkspaceRuntime) {
  const settings = openWorkspaceSettings(runtime);
  const read = (scope: 'user' | 'workspace') => {
    const { permissions } = settings[scope].originalSettings;
    return {
      rules: Object.fromEntries(RULE_TYPES.map(type => [type, permissions?.[type] ?? []])),
    };
  };
  return { user: read('user'), workspace: read('workspace') };
}

export interface PermissionRulesChange {
  scope: WireScope;
  ruleType: RuleType;
  rules: readonly string[];
  /** The list as the client has read it. What others have changed since stays. */
  known?: readonly string[] | undefined;
}

/** The agent writes them, so that they count in its open sessions at once. One is started where none runs. */
export async function setWorkspacePermissionRules(
  { runtime, clientId, assertOpen }: WorkspaceRequest,
  { scope, ruleType, rules, known }: PermissionRulesChange,
) {
  assertOpen();
  const { bridge, workspaceCwd } = runtime;
  await bridge.preheat();
  await bridge.invokeWorkspaceCommand(SET_PERMISSION_RULES_METHOD, {
    cwd: workspaceCwd,
    scope: scope === 'user' ? 'user' : 'project',
    ruleType,
    rules,
    ...(known && { known }),
  });
  assertOpen();
  const key = `permissions.${ruleType}`;
  const written = readPermissionRules(runtime);
  const value = written[scope].rules[ruleType];
  publish(runtime, clientId, WORKSPACE_EVENTS.settingsChanged, { key, value, scope });
  return written;
}

/** Counts in agents that are started later; running sessions keep what they have. */
export async function setWorkspaceToolEnabled(
  { runtime, clientId, assertOpen }: WorkspaceRequest,
  toolName: string,
  enabled: boolean,
) {
  const change = (present: unknown) => {
    const names = Array.isArray(present) ? present.filter(name => name !== toolName) : [];
    return enabled ? names : [...names, toolName];
  };
  const write = { scope: SettingScope.Workspace, path: ['tools', 'disabled'], change };
  await persistEntry(runtime, write, assertOpen);
  assertOpen();
  publish(runtime, clientId, WORKSPACE_EVENTS.toolToggled, { toolName, enabled });
  return { toolName, enabled };
}

/** An empty file for what the agent should always know. What stands in one already stays. */
export async function initializeWorkspace(
  { runtime, clientId, assertOpen }: WorkspaceRequest,
  { force }: { force: boolean },
) {
  assertOpen();
  const { workspaceCwd } = runtime;
  const path = join(workspaceCwd, CONTEXT_FILE);
  // A project may bring a link that leads to a file of the user's.
  if (!isResolvedPathWithinDirectory(getRealPath(path), workspaceCwd)) {
    throw new WorkspaceInitPathEscapeError(CONTEXT_FILE, workspaceCwd);
  }
  try {
    await writeFile(path, '', { flag: 'wx' });
  } catch {
    const present = readRegularText(path);
    if (present.trim() !== '' && !force) {
      throw new WorkspaceInitConflictError(path, Buffer.byteLength(present));
    }
    assertOpen();
    await writeFile(path, '');
  }
  publish(runtime, clientId, WORKSPACE_EVENTS.initialized, { path });
  return { path, created: true };
}

/** Never fails: a change of the settings counts, whatever an agent makes of it. */
export async function reloadModelProviders(
  { bridge, workspaceCwd: cwd, generationGuard }: WorkspaceRuntime,
  log: DaemonLog,
): Promise<ReloadStatus> {
  generationGuard.assertOpen();
  const method = SERVE_CONTROL_EXT_METHODS.workspaceModelProvidersReload;
  try {
    const answer = await bridge.invokeWorkspaceCommand(method, { cwd }, { timeoutMs: RELOAD_MS });
    return Number(readMember(answer, 'configsFailed') ?? 0) > 0 ? 'failed' : 'applied';
  } catch (error) {
    generationGuard.assertOpen();
    const isWithoutAgent =
      error instanceof SessionNotFoundError || error instanceof BridgeChannelClosedError;
    if (isWithoutAgent) return 'deferred';
    log.warn(`model-provider ACP child sync failed: ${getErrorMessage(error)}`);
    return 'failed';
  }
}

function publish(
  { bridge }: WorkspaceRuntime,
  originatorClientId: string | undefined,
  type: string,
  data: object,
): void {
  bridge.publishWorkspaceEvent({ type, data, originatorClientId });
}

const CONTEXT_FILE = 'TARN.md';
const RELOAD_MS = 30_000;
