import type { BrandedSecret } from '@tarn-code/core/secrets/brandSecret';
import type { DaemonLog } from '../log/daemonLog.ts';
import type { ServeAppLifecycleController } from '../runner/appLifecycle.ts';
import type { DaemonOptions } from '../runner/serveOptions.ts';
import type { DaemonStartup } from '../status/daemonStatus.ts';
import type { DaemonTelemetry } from '../telemetry/daemonTelemetry.ts';
import type { RuntimePlace } from '../workspaces/runtimeFactory.ts';
import type { WorkspaceRegistry } from '../workspaces/workspaceRegistry.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

export interface AgentSurroundings {
  /** The environment in which the daemon was started. */
  env: NodeJS.ProcessEnv;
  /** The program that agents run. */
  entryScript: string;
}

/** One `tarn serve`: all that its application and its services stand on. */
export interface ServeDaemon {
  readonly options: DaemonOptions;
  /** What agents are started with. */
  readonly agents: AgentSurroundings;
  /** What clients have to show; `readSecret` gives it to those that the daemon starts itself. */
  readonly token: BrandedSecret | undefined;
  /** Tells this daemon from an earlier one at the same address. */
  readonly instanceNonce: string;
  readonly log: DaemonLog;
  readonly registry: WorkspaceRegistry;
  readonly lifecycle: ServeAppLifecycleController;
  readonly startup: DaemonStartup;
  /** There once the daemon can answer. Makes what serves another folder. */
  createRuntime?: (place: RuntimePlace) => { runtime: WorkspaceRuntime; policyRevision: string };
  /** There while the user has telemetry on. */
  telemetry?: DaemonTelemetry | undefined;
  /** The port that is bound, which is only known then when any free one was asked for. */
  getPort: () => number;
}
