/*
 * Reads the trust policy and starts telemetry side by side, then puts a runtime factory on the
 * shared daemon object and builds a runtime for each configured workspace. These runtimes are all
 * built with the same policy and registered under its revision. The monitors start once the
 * registry holds the configured workspaces; after them come the restored workspaces and the
 * channels, and the app is made last from the filled daemon.
 */
import { journalGrowth } from '@tarn-code/acp-bridge/events/journalGrowth';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { readTrustPolicy } from '../../config/trust/readTrustPolicy.ts';
import { createServeApp, type ServeApplication } from '../app/createServeApp.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { startChosenChannels } from '../channels/chosenChannels.ts';
import { liveDiscovery } from '../local/liveDiscovery.ts';
import { pullRequestStates } from '../sessions/pullRequestStates.ts';
import { processWatch } from '../status/processWatch.ts';
import { startDaemonTelemetry } from '../telemetry/daemonTelemetry.ts';
import { buildRuntime } from '../workspaces/buildRuntime.ts';
import { trustPolicyMonitor } from '../workspaces/trustPolicyMonitor.ts';
import { restoreRegisteredWorkspacesSoon } from '../workspaces/workspaceRegistration.ts';
import { agentPlaces } from './limits/agentPlaces.ts';
import { formatMemoryBudgetStderr, serveJournalGrowthPoolMb } from './limits/memoryBudget.ts';

/** All that answers requests. It is loaded when the address is open, so that this takes no time. */
export async function startServeRuntime(daemon: ServeDaemon): Promise<ServeApplication> {
  const { options, log, registry } = daemon;
  const [policy, telemetry] = await Promise.all([
    readTrustPolicy(),
    startDaemonTelemetry(registry),
  ]);
  daemon.telemetry = telemetry;
  // The policy is held in this closure, so its revision goes out beside the runtime and tells the
  // caller by which reading of the policy it was built.
  daemon.createRuntime = place => ({
    runtime: buildRuntime(daemon, place, policy),
    policyRevision: policy.revision,
  });
  const { budget } = agentPlaces(daemon);
  // The pool is reckoned in megabytes but resized in bytes: 2 becomes 2 * 1,048,576 = 2,097,152.
  journalGrowth.resize(serveJournalGrowthPoolMb(budget) * MIB);
  writeStderrLineSafe(formatMemoryBudgetStderr(budget));
  for (const [index, workspaceCwd] of options.workspace.entries()) {
    // The position decides: of two folders the first is 'boot', the second 'registered'.
    const provenance = index === 0 ? 'boot' : 'registered';
    const runtime = buildRuntime(daemon, { workspaceCwd, provenance }, policy);
    registry.add(runtime, policy.revision);
    pullRequestStates(runtime).start();
    if (!runtime.trusted) {
      log.warn(
        `${workspaceCwd} is not trusted: clients can talk with the agent there, but change no files and settings. Start tarn once in that folder, and it asks for your trust.`,
      );
    }
  }
  trustPolicyMonitor(daemon);
  processWatch(daemon);
  liveDiscovery(daemon);
  await restoreRegisteredWorkspacesSoon(daemon);
  await startChosenChannels(daemon);
  return createServeApp(daemon);
}

const MIB = 1024 * 1024;
