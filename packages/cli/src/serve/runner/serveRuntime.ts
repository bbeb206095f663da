import { readTrustPolicy } from '../../config/trust/readTrustPolicy.ts';
import { createServeApp, type ServeApplication } from '../app/createServeApp.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { startDaemonTelemetry } from '../telemetry/daemonTelemetry.ts';
import { createWorkspaceRuntime } from '../workspaces/runtimeFactory.ts';

export interface RuntimeSurroundings {
  workspaceCwd: string;
  /** The environment in which the daemon was started. */
  env: NodeJS.ProcessEnv;
  /** The program that agents run. */
  entryScript: string;
}

/** All that answers requests. It is loaded when the address is open, so that this takes no time. */
export async function startServeRuntime(
  daemon: ServeDaemon,
  surroundings: RuntimeSurroundings,
): Promise<ServeApplication> {
  const { options, log, registry } = daemon;
  const [policy, telemetry] = await Promise.all([
    readTrustPolicy(),
    startDaemonTelemetry(registry),
  ]);
  daemon.telemetry = telemetry;
  const request = { ...surroundings, policy, options, log, telemetry };
  const { revision: policyRevision } = policy;
  daemon.createRuntime = place => ({
    runtime: createWorkspaceRuntime({ ...request, ...place }),
    policyRevision,
  });
  registry.add(createWorkspaceRuntime({ ...request, provenance: 'boot' }), policyRevision);
  return createServeApp(daemon);
}
