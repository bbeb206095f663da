import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { reloadModelProvidersAcrossWorkspaces } from '../../app/providerReload.ts';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import type { Reconciliation } from '../../workspaces/reconciliationLeg.ts';
import { runtimeCoordinator } from '../../workspaces/runtimeCoordinator.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import type { ReloadStatus } from '../../workspaces/workspaceService.ts';
import type { WireScope } from './settingsWrites.ts';

export interface SettingsChange {
  scope: WireScope;
  key: string;
  /** Without what the client must not see. */
  value: unknown;
  originatorClientId?: string | undefined;
}

/** Agents follow the files by themselves; clients and the rest are told here. */
export async function followSettingsChange(
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
  { scope, key, value, originatorClientId }: SettingsChange,
): Promise<void> {
  const data = { key, value, scope };
  for (const { bridge } of listConcerned(daemon, runtime, scope)) {
    bridge.publishWorkspaceEvent({
      type: WORKSPACE_EVENTS.settingsChanged,
      data,
      originatorClientId,
    });
  }
  if (/^mcp(?:Servers|\.|$)/.test(key)) reconcileMcpServers(daemon, runtime, scope);
  if (/^(?:modelProviders|providerProtocol|env|security\.auth)(?:\.|$)/.test(key)) {
    await reloadProviders(daemon, runtime, scope);
  }
}

/** "reconciling" as soon as one agent takes the change over. */
export function reconcileMcpServers(
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
  scope: WireScope,
): Reconciliation {
  const outcomes = listConcerned(daemon, runtime, scope).map(each =>
    runtimeCoordinator(each).reconcileMcpConfiguration(),
  );
  return outcomes.includes('reconciling') ? 'reconciling' : 'deferred';
}

export function reloadProviders(
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
  scope: WireScope,
): Promise<ReloadStatus> {
  return reloadModelProvidersAcrossWorkspaces(daemon, runtime, { isOfUser: scope === 'user' });
}

/** The user's own settings count everywhere. */
function listConcerned(
  { registry }: ServeDaemon,
  runtime: WorkspaceRuntime,
  scope: WireScope,
): WorkspaceRuntime[] {
  return scope === 'user' ? registry.listAll() : [runtime];
}
