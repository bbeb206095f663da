/*
 * Registers the workspace routes for trust, environment, providers, preflight and preheating the
 * agent. Handlers answer from the workspace's runtime and bridge. The environment and preflight
 * routes share one status provider. The trust route reads the policy anew per request and has two
 * answer shapes: a flat one built from the policy alone, and one that sets the policy's decision
 * beside what the live runtime applies.
 */
import { SERVE_STATUS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { evaluateDaemonWorkspaceTrust } from '../../../config/trust/daemonTrust.ts';
import { readTrustPolicy } from '../../../config/trust/readTrustPolicy.ts';
import type { TrustPolicySnapshot } from '../../../config/trust/trustPolicySnapshot.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { createDaemonStatusProvider } from '../../status/daemonStatusProvider.ts';
import type { WorkspaceRegistryEntry } from '../../workspaces/workspaceRegistry.ts';
import { getActiveRuntime } from '../../workspaces/workspaceRegistry.ts';
import {
  getWorkspaceProvidersStatus,
  requestWorkspaceTrustChange,
} from '../../workspaces/workspaceService.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** How a workspace stands: trust, environment, providers, and whether all that it needs is there. */
export function registerWorkspaceTrustRoutes(routes: ServeRoutes): void {
  const { daemon } = routes;
  const provider = createDaemonStatusProvider();

  onWorkspace(routes, 'get', '/trust', {}, async ({ runtime, request }) => {
    const policy = await readTrustPolicy();
    const entry = daemon.registry.getManagedEntryByWorkspaceId(runtime.workspaceId);
    // The second shape needs a registry entry, since it reports revisions and apply errors kept
    // there. Without an entry the first shape is sent even if version 2 was asked for.
    if (entry && request.query['statusVersion'] === '2') return trustStatusV2(entry, policy);
    const { state, source, explicitTrustLevel } = evaluateDaemonWorkspaceTrust(
      policy,
      runtime.workspaceCwd,
    );
    return {
      v: 1,
      workspaceCwd: runtime.workspaceCwd,
      folderTrustEnabled: policy.folderTrustEnabled,
      effective: { state, source },
      explicitTrustLevel,
      requiresDaemonRestartForChanges: false,
    };
  });
  onWorkspace(routes, 'post', '/trust', { isStrict: true }, ({ response, body, ...call }) => {
    const { desiredState, reason } = body;
    // Checked before the status is set, so a bad value ends in the request error and not in a 202.
    if (desiredState !== 'trusted' && desiredState !== 'untrusted') {
      throw new RequestError('`desiredState` must be "trusted" or "untrusted"');
    }
    // The reason is optional: a value that is not a string is dropped without an error, and a long
    // one is cut.
    const given = typeof reason === 'string' ? reason.slice(0, MAX_REASON_LENGTH) : undefined;
    response.status(202);
    return requestWorkspaceTrustChange(call, { desiredState, reason: given }, daemon.log);
  });

  onWorkspace(routes, 'get', '/env', {}, ({ runtime: { bridge, workspaceCwd } }) =>
    provider.getEnvStatus(workspaceCwd, bridge.agentPid !== undefined),
  );
  onWorkspace(routes, 'get', '/providers', {}, ({ runtime }) =>
    getWorkspaceProvidersStatus(runtime),
  );
  onWorkspace(routes, 'get', '/preflight', {}, async ({ runtime: { bridge, workspaceCwd } }) => {
    const method = SERVE_STATUS_EXT_METHODS.workspacePreflight;
    // Both sources are asked at once. The callback supplies a stand-by answer with no live channel
    // and no cells, so that the daemon's own cells can still be reported.
    const [own, { cells, ...agent }] = await Promise.all([
      provider.getDaemonPreflightCells(),
      bridge.requestWorkspaceStatus(method, () => ({ acpChannelLive: false, cells: [] })),
    ]);
    // The agent's answer comes from another process, so its cells are used only if they are an
    // array.
    const ofAgent = Array.isArray(cells) ? cells : [];
    return { v: STATUS_SCHEMA_VERSION, workspaceCwd, ...agent, cells: [...own, ...ofAgent] };
  });
  onWorkspace(routes, 'post', '/acp/preheat', {}, async ({ runtime: { bridge }, request }) => {
    const given = Number(request.query['timeoutMs'] ?? DEFAULT_PREHEAT_MS);
    // Text that is no number, zero and negative values fall back to the default: "abc" and "0"
    // both give 5000 ms. A request for 200000 is later cut to 120000.
    const timeoutMs = Number.isFinite(given) && given > 0 ? given : DEFAULT_PREHEAT_MS;
    const startedAt = performance.now();
    const isLate = new Promise<false>(resolve =>
      setTimeout(resolve, Math.min(timeoutMs, MAX_PREHEAT_MS), false).unref(),
    );
    // Running out of time is an answer, `ready: false`, and does not cancel the preheating. A
    // preheat that fails before the limit rejects the race and so fails the request.
    const isReady = await Promise.race([bridge.preheat().then(() => true), isLate]);
    return { ready: isReady, durationMs: Math.round(performance.now() - startedAt) };
  });
}

export function trustStatusV2(entry: WorkspaceRegistryEntry, policy: TrustPolicySnapshot) {
  const { workspaceCwd, state, configuredRevision, appliedRevision, applyError } = entry;
  const decision = evaluateDaemonWorkspaceTrust(policy, workspaceCwd);
  const [runtime] = getActiveRuntime(entry);
  // With policy revision 7 and applied revision 6 the runtime still lags behind, so this holds
  // even when no transition is marked.
  const isApplying = state === 'transitioning' || appliedRevision !== policy.revision;
  // A decision error counts as failed at once. A blocked state or an apply error gives way to
  // "applying" while a newer revision is outstanding.
  const hasFailed = state === 'blocked' || applyError !== undefined || decision.error !== undefined;
  // The decision's own code wins over the one for a failed rebuild. A blocked entry with neither
  // is reported as failed without an `error` field.
  const code = decision.error?.code ?? (applyError && 'runtime_rebuild_failed');
  return {
    v: 2,
    workspaceCwd,
    folderTrustEnabled: policy.folderTrustEnabled,
    configured: {
      state: decision.state,
      source: decision.source,
      explicitTrustLevel: decision.explicitTrustLevel,
    },
    effective: runtime
      ? { state: runtime.trusted ? 'trusted' : 'untrusted', trusted: runtime.trusted }
      : { state: 'unavailable', trusted: null },
    reconciliation: {
      state:
        decision.error || (hasFailed && !isApplying)
          ? 'failed'
          : isApplying
            ? 'applying'
            : 'stable',
      revision: policy.revision,
      appliedRevision,
      configuredRevision,
      ...(code && { error: { code } }),
    },
    requiresDaemonRestartForChanges: false,
  };
}

const MAX_REASON_LENGTH = 500;
const DEFAULT_PREHEAT_MS = 5_000;
const MAX_PREHEAT_MS = 120_000;
