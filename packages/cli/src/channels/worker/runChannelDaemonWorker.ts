/*
 * Runs the chat channels of one workspace as a child process of the daemon. It takes its settings
 * from the environment, reads the channels, starts a host whose bridge talks back to the daemon
 * over HTTP, and then serves orders that arrive over the IPC channel. Reports go back the same
 * way: first the failures and the ready message, then the state of the channels as a heartbeat.
 * The process stays until a signal aborts `life`, then stops the host and exits; it ends at once
 * when the IPC channel closes.
 */
import { once } from 'node:events';
import { DaemonChannelBridge } from '@tarn-code/channel-base/bridge/daemon/daemonChannelBridge';
import { exitAfterCleanup, registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import {
  writeStderrLineSafe,
  writeStdoutLine,
} from '@tarn-code/core/utils/process/standardStreams';
import { startProcessTelemetry } from '../../config/processTelemetry.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import {
  type ParsedChannel,
  parseConfiguredChannels,
  readUserChannels,
  readWorkspaceChannels,
  selectFirstModel,
} from '../configuredChannels.ts';
import { ChannelHost } from '../host/channelHost.ts';
import type { ChannelStatus, ChannelStatusStore } from '../host/channelStatus.ts';
import { createDaemonSessions } from './daemonSessions.ts';
import { validateDaemonWorkerUrl } from './daemonUrl.ts';
import { LoopToolOffers } from './loopToolOffers.ts';
import { readDaemonWorkerEnv } from './workerEnv.ts';
import { WorkerMessageLoop } from './workerMessageLoop.ts';
import {
  CHANNEL_WORKER_HEARTBEAT_INTERVAL_MS,
  type StartupFailure,
  type WorkerOrder,
  type WorkerReport,
} from './workerMessages.ts';

/** The process in which a daemon runs the chats of one workspace. */
export async function runChannelDaemonWorker(names: readonly string[]): Promise<void> {
  // This call also deletes the variables from the environment, so it works once per process and
  // has to come before anything that could pass the environment on.
  const daemon = readDaemonWorkerEnv();
  validateDaemonWorkerUrl(daemon.daemonUrl);
  // No bot outlives its daemon. An end in order would tell the chats that their work is lost.
  process.on('disconnect', () => process.exit(1));
  const life = new AbortController();
  // Registered before the slow steps of the start, so that a signal during them is kept in `life`.
  // The first signal is taken; later ones return false.
  registerSignalHandler(() => {
    if (life.signal.aborted) return false;
    life.abort();
    return true;
  });
  const { channels, failures } = await readChannels(names, daemon.workspace);
  await startProcessTelemetry('channels');
  const status = new ReportedStatus();
  const loopTools = new LoopToolOffers(report);
  // Has to listen before the host starts: an offer made during the start waits for its order, and
  // the message loop below doesn't exist yet.
  process.on('message', (order: WorkerOrder) => loopTools.take(order));
  const host = await ChannelHost.start({
    channels,
    workspaceCwd: daemon.workspace,
    print: writeStdoutLine,
    signal: life.signal,
    status,
    isWorker: true,
    startBridge: async () =>
      new DaemonChannelBridge({
        offerLoopTools: loopTools.offer,
        ...createDaemonSessions({
          daemon,
          model: selectFirstModel(channels),
          onReplaced() {
            writeStderrLineSafe('[Channel] Another process has taken over the chats.');
            process.exit(1);
          },
        }),
      }),
  });
  const loop = new WorkerMessageLoop(host, report);
  // Both listeners see each order. The loop skips `loop_tools_settled`, and `loopTools` skips the
  // rest. The promise can be dropped because `take` reports failures itself.
  process.on('message', (order: WorkerOrder) => void loop.take(order));
  tellReady(names, status, failures);
  // The signal may have come during the start. The abort event isn't fired again, so waiting for
  // it then would never end.
  if (!life.signal.aborted) await once(life.signal, 'abort');
  await host.stop();
  await exitAfterCleanup(0);
}

/** A faulty entry costs its own channel and no other one. */
async function readChannels(
  names: readonly string[],
  workspace: string,
): Promise<{ channels: ParsedChannel[]; failures: StartupFailure[] }> {
  const settings = loadSettings(workspace);
  // Later entries of a map win, so a channel of the workspace replaces the user's channel of the
  // same name.
  const entries = new Map([...readUserChannels(settings), ...readWorkspaceChannels(settings)]);
  const channels: ParsedChannel[] = [];
  const failures: StartupFailure[] = [];
  for (const name of names) {
    try {
      // Parsed one name at a time, so that an error can be caught and put down to that name.
      const parsed = await parseConfiguredChannels(entries, [name], workspace);
      for (const { config } of parsed) {
        // Real paths are compared, so a link to the workspace is accepted. With workspace `/work`
        // and a cwd `/link` that leads there, the check passes and the channel is stored with
        // `/work`.
        const cwd = getRealPath(config.cwd);
        if (cwd !== getRealPath(workspace)) {
          throw new Error(
            `Channel "${name}" cwd "${cwd}" must use daemon workspace "${workspace}".`,
          );
        }
        // Sessions are found by it, so it has one spelling.
        channels.push({ name, config: { ...config, cwd: workspace } });
      }
    } catch (error) {
      failures.push({ channel: name, message: getErrorMessage(error) });
    }
  }
  return { channels, failures };
}

function tellReady(
  names: readonly string[],
  status: ReportedStatus,
  faulty: readonly StartupFailure[],
): void {
  const isConnected = (name: string) => status.get(name).bot !== undefined;
  // A name without a bot is reported if a problem is known for it. One that nobody has given a
  // status reads as an empty object and adds nothing here.
  const unconnected = names.flatMap(channel => {
    const { problem } = status.get(channel);
    return isConnected(channel) || problem === undefined ? [] : [{ channel, message: problem }];
  });
  report({ type: 'startup_failures', failures: [...faulty, ...unconnected] });
  report({
    type: 'ready',
    pid: process.pid,
    channels: names.filter(isConnected),
    requestedChannels: [...names],
  });
  // Comes last, so that no heartbeat is sent ahead of the ready message.
  status.tellChanges();
}

/** The daemon learns at once how a channel is, and by the same message that this process lives. */
class ReportedStatus implements ChannelStatusStore {
  private readonly channels = new Map<string, ChannelStatus>();
  /**
   * Until this is true, `set` just stores the status, and the first heartbeat then carries all of
   * it.
   */
  private isTold = false;

  set(name: string, status: ChannelStatus): void {
    this.channels.set(name, status);
    if (this.isTold) this.tell();
  }

  get(name: string): ChannelStatus {
    return this.channels.get(name) ?? {};
  }

  tellChanges(): void {
    this.isTold = true;
    this.tell();
    // The timer is unreferenced, so it alone doesn't keep the process running.
    setInterval(() => this.tell(), CHANNEL_WORKER_HEARTBEAT_INTERVAL_MS).unref();
  }

  private tell(): void {
    // Sends the whole map and not just the change, so a later heartbeat makes up for a lost one.
    report({ type: 'heartbeat', channels: Object.fromEntries(this.channels) });
  }
}

function report(message: WorkerReport): void {
  // It fails only when the daemon is gone, and then this process ends.
  process.send?.(message, undefined, undefined, () => {});
}
