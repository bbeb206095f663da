import type { DaemonLog } from '../log/daemonLog.ts';
import type { ServeOptions } from '../runner/serveOptions.ts';
import type { WorkspaceRegistry } from '../workspaces/workspaceRegistry.ts';

/** One `tarn serve`: all that its application and its services stand on. */
export interface ServeDaemon {
  readonly options: ServeOptions;
  readonly log: DaemonLog;
  readonly registry: WorkspaceRegistry;
  /** The port that is bound, which is only known then when any free one was asked for. */
  getPort: () => number;
}
