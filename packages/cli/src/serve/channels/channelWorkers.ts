import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';
import type { ChannelWorkerManager } from './workers/workerManager.ts';

/** The chats of all workspaces. Their code is loaded when the first channel runs, or is asked for. */
export const channelWorkers = hostedService(
  'channels',
  (daemon: ServeDaemon) => new DaemonChannels(daemon),
  channels => channels.shutdown(),
);

export class DaemonChannels {
  /** There as soon as it was needed once. */
  manager: ChannelWorkerManager | undefined;
  /** What the operator has given the daemon. Agents lose the tokens of the bots. */
  readonly operatorEnv: NodeJS.ProcessEnv;
  private readonly daemon: ServeDaemon;
  private loading: Promise<ChannelWorkerManager> | undefined;

  constructor(daemon: ServeDaemon) {
    this.daemon = daemon;
    this.operatorEnv = { ...daemon.agents.env };
  }

  getManager(): Promise<ChannelWorkerManager> {
    this.loading ??= this.load().catch(error => {
      this.loading = undefined;
      throw error;
    });
    return this.loading;
  }

  // What becomes of the workspaces. A failure is told in the log, and keeps no other follower from its turn.

  async followAdded(): Promise<void> {
    await this.manager?.refreshWorkspaces().catch(this.noteFailure);
  }

  async endWorkspace(workspaceCwd: string): Promise<void> {
    await this.manager?.beginWorkspaceDrain(workspaceCwd).catch(this.noteFailure);
  }

  async restoreWorkspace(workspaceCwd: string): Promise<void> {
    await this.manager?.cancelWorkspaceDrain(workspaceCwd).catch(this.noteFailure);
  }

  async shutdown(): Promise<void> {
    const manager = await this.loading?.catch(() => undefined);
    await manager?.shutdown();
  }

  private readonly noteFailure = (error: unknown): void => {
    this.daemon.log.error(`channels: ${getErrorMessage(error)}`, { error });
  };

  private async load(): Promise<ChannelWorkerManager> {
    const { createWorkerManager } = await import('./channelServices.ts');
    this.manager = createWorkerManager(this.daemon);
    return this.manager;
  }
}
