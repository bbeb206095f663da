/*
 * Builds each configured channel from its plugin, connects it, and passes messages between the
 * channels and one agent bridge that they share. `start` makes the bridge, then the host, then
 * opens the channels; when any step after the bridge fails, `stop` undoes what was begun. The
 * channel map is handed by reference to the relays, the router's callbacks and the loop scheduler,
 * so it is filled in place and not exchanged. One abort controller marks the end of the host and
 * stops connecting, retrying and replacing. When the bridge disconnects, the gate holds messages
 * back until a new bridge has taken its place.
 */
import { join } from 'node:path';
import type { ChannelBridge } from '@tarn-code/channel-base/bridge/channelBridge';
import { registerRelays } from '@tarn-code/channel-base/bridge/relays';
import type { ChannelBase } from '@tarn-code/channel-base/channelBase';
import { ChannelLoopScheduler } from '@tarn-code/channel-base/loops/channelLoopScheduler';
import { ChannelLoopStore } from '@tarn-code/channel-base/loops/channelLoopStore';
import { LoopController } from '@tarn-code/channel-base/loops/loopController';
import { ChannelLoopMcpServer } from '@tarn-code/channel-base/loops/loopMcpServer';
import { LoopTools } from '@tarn-code/channel-base/loops/loopTools';
import { RoutesFile } from '@tarn-code/channel-base/routing/routesFile';
import { SessionRouter } from '@tarn-code/channel-base/routing/sessionRouter';
import { getWorkspaceChannelsFolder } from '@tarn-code/channel-base/state/channelPaths';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import type { ParsedChannel } from '../configuredChannels.ts';
import { getPlugin } from '../plugins/pluginRegistry.ts';
import {
  ChannelStatusFile,
  type ChannelStatusStore,
  describeChannelStatus,
} from './channelStatus.ts';
import { ReadinessGate } from './readinessGate.ts';

export interface ChannelHostOptions {
  channels: readonly ParsedChannel[];
  /**
   * Decides the state folder, where the routes and the loops of the channels are kept.
   */
  workspaceCwd: string;
  /** Called again whenever the agent has ended. */
  startBridge: () => Promise<ChannelBridge>;
  /** Ends the start, and is of no use afterwards: then `stop` does that. */
  signal?: AbortSignal;
  /** One line for each channel. */
  print: (line: string) => void;
  /** Where it is kept how each channel is; for `tarn channel status`, unless given. */
  status?: ChannelStatusStore;
  /** The sessions live on without this process, and it may be started anew at any time. */
  isWorker?: boolean;
}

/** Runs channels over any way to an agent, and lives on when the agent dies. */
export class ChannelHost {
  private readonly options: ChannelHostOptions;
  /**
   * Holds a channel once its plugin has created it, connected or not; whether it is connected is
   * told by the `bot` in its status.
   */
  private readonly channels = new Map<string, ChannelBase>();
  private readonly gate = new ReadinessGate();
  private readonly status: ChannelStatusStore;
  /**
   * Aborted once and not renewed, so a stopped host can't be opened again.
   */
  private readonly life = new AbortController();
  private readonly router: SessionRouter;
  private readonly loops: LoopController;
  private readonly loopServer: ChannelLoopMcpServer;
  private readonly scheduler: ChannelLoopScheduler;
  private readonly tidying: NodeJS.Timeout;
  /**
   * Exchanged after the agent has ended, so read it from here when needed and keep no copy.
   */
  private bridge: ChannelBridge;

  static async start(options: ChannelHostOptions): Promise<ChannelHost> {
    const host = new ChannelHost(options, await options.startBridge());
    const end = () => host.life.abort();
    // An abort during the start reaches connections that are still being made through `life`. A
    // signal that was aborted earlier fires no event, which is why it is also asked directly.
    options.signal?.addEventListener('abort', end, { once: true });
    try {
      options.signal?.throwIfAborted();
      await host.open();
      options.signal?.throwIfAborted();
      // From here on the caller's signal has no effect on the host.
      options.signal?.removeEventListener('abort', end);
      return host;
    } catch (error) {
      await host.stop();
      throw error;
    }
  }

  private constructor(options: ChannelHostOptions, bridge: ChannelBridge) {
    this.options = options;
    this.bridge = bridge;
    this.status = options.status ?? new ChannelStatusFile();
    const configs = new Map(options.channels.map(({ name, config }) => [name, config]));
    const getConfig = (channelName: string) => {
      const config = configs.get(channelName);
      if (!config) throw new Error(`Channel "${channelName}" is not running.`);
      return config;
    };
    const folder = getWorkspaceChannelsFolder(options.workspaceCwd);
    this.router = new SessionRouter({
      bridge,
      file: new RoutesFile(join(folder, 'sessions.json')),
      getConfig,
      // The channels are created after the router, so these callbacks look them up at the time of
      // the call. A name not in the map counts as false.
      isLasting: name => this.channels.get(name)?.keepsConversations === true,
      isIsolated: target =>
        this.channels.get(target.channelName)?.tasks?.isIsolated(target) === true,
      async copySession(sessionId, cwd, channelName) {
        const { copySession } = await import('./copySession.ts');
        return copySession(sessionId, cwd, channelName);
      },
    });
    const store = new ChannelLoopStore(join(folder, 'loops.json'));
    this.loops = new LoopController(store, channelName => getConfig(channelName).cwd);
    // Goes from the session to its route, from there to the channel, and lets the channel name the
    // target. It throws when that channel was created without loops.
    const findLoopTarget = (sessionId: string) => {
      const channel = this.channels.get(this.router.getTarget(sessionId)?.channelName ?? '');
      if (!channel?.loops) throw new Error('Channel loops are not configured.');
      return channel.findLoopTarget(sessionId);
    };
    const tools = new LoopTools({ controller: this.loops, findLoopTarget });
    this.loopServer = new ChannelLoopMcpServer(tools);
    this.scheduler = new ChannelLoopScheduler({ store, runners: this.channels });
    // Looks once a minute, so a session may outlast its quiet time by up to a minute.
    // Unreferenced, the timer doesn't keep the process alive.
    this.tidying = setInterval(() => {
      this.router
        .closeQuietSessions(options.isWorker ? QUIET_WORKER_SESSION_MS : QUIET_SESSION_MS)
        .catch(error => log(`quiet sessions stay open: ${getErrorMessage(error)}`));
    }, TIDY_INTERVAL_MS).unref();
  }

  /** Tells the chats whose work is cut off, and leaves nothing running. */
  async stop(): Promise<void> {
    // Has to come first: it ends retries and pending connections, and keeps the disconnect of the
    // bridge below from starting a new agent.
    this.life.abort();
    clearInterval(this.tidying);
    this.scheduler.stop();
    const channels = [...this.channels.values()];
    // The chats are told before any channel disconnects, since the message needs the connection.
    // Settling lets the others go on when one fails.
    const end = async () => {
      await Promise.allSettled(channels.map(channel => channel.tellEnd()));
      await Promise.allSettled(channels.map(channel => channel.disconnect()));
    };
    // Both rounds together get 5 seconds. What is unfinished then isn't cancelled, only no longer
    // waited for.
    const isDrained = await Promise.race([
      end().then(() => true),
      delay(DRAIN_MS).promise.then(() => false),
    ]);
    if (!isDrained) log(`disconnect drain exceeded ${DRAIN_MS}ms; continuing shutdown.`);
    this.router.dispose({ keepsRoutes: this.options.isWorker === true });
    await this.bridge.stop();
  }

  /** A channel that is connected. */
  getRunning(name: string): ChannelBase {
    const channel = this.channels.get(name);
    // Being in the map isn't enough: a worker also keeps channels there that it is still trying to
    // connect.
    if (channel && this.status.get(name).bot !== undefined) return channel;
    throw new Error(`Channel "${name}" is not running.`);
  }

  /** The tools by which the agent makes loops, for a message of the agent. */
  answerLoopTools(sessionId: string, payload: object): Promise<object | undefined> {
    return this.loopServer.handleMessage(payload, sessionId);
  }

  /**
   * The bridge is followed before any channel exists, channels are created one after another and
   * connected all at once, and the loops start last, when each channel has had its first attempt.
   */
  private async open(): Promise<void> {
    this.follow(this.bridge);
    const { channels, workspaceCwd } = this.options;
    for (const { name, config } of channels) {
      const plugin = await getPlugin(config.type);
      if (!plugin) throw new Error(`Channel "${name}" has an unknown type.`);
      // `gate.current` is an arrow function held in a field, so it can be passed on without its
      // object.
      const options = {
        router: this.router,
        waitForAgent: this.gate.current,
        stateFolder: getWorkspaceChannelsFolder(workspaceCwd),
        reportProblem: (problem?: string) => this.report(name, problem),
        ...(config.loops && { loops: this.loops }),
      };
      try {
        this.channels.set(name, await plugin.createChannel(name, config, this.bridge, options));
      } catch (error) {
        // A worker notes the problem and goes on with the others. The channel is then missing from
        // the map, so it is not retried either.
        if (!this.options.isWorker) throw error;
        this.status.set(name, { problem: getErrorMessage(error) });
      }
    }
    const connected = await Promise.all(
      [...this.channels.values()].map(async channel => {
        const isConnected = await this.connect(channel);
        if (!isConnected && this.options.isWorker) void this.keepTrying(channel);
        return isConnected;
      }),
    );
    // With three channels, one connection is enough to go on. A worker goes on even with none, as
    // its retries are running.
    if (!connected.includes(true) && !this.options.isWorker) {
      throw new Error('No channel could be connected.');
    }
    // After a crash they go on with what they had to do. Messages don't wait for that.
    void this.router.restoreSessions();
    await this.scheduler.start();
  }

  private async connect(channel: ChannelBase): Promise<boolean> {
    const { name } = channel;
    // Read before the attempt, because `set` replaces the whole status and the old problem is
    // needed for the comparison below.
    const { problem } = this.status.get(name);
    // An attempt ends after 20 seconds or when the host stops, whichever is first.
    const signal = AbortSignal.any([this.life.signal, AbortSignal.timeout(CONNECT_MS)]);
    try {
      this.status.set(name, { bot: await channel.connect(signal) });
      channel.tellInterrupted().catch(error => log(getErrorMessage(error)));
    } catch (error) {
      this.status.set(name, { problem: getErrorMessage(error) || 'Channel connection failed.' });
    }
    const status = this.status.get(name);
    // A retry that fails with the same words as before prints nothing; a changed problem or a
    // success does.
    const isNews = status.bot !== undefined || status.problem !== problem;
    if (isNews) this.options.print(describeChannelStatus(name, status));
    return status.bot !== undefined;
  }

  /** A daemon may have started before the network was there. */
  private async keepTrying(channel: ChannelBase): Promise<void> {
    const { signal } = this.life;
    // The waits are 5, 10, 20, 40, 80 and 160 seconds, then 300 each time, as 320 is over the
    // limit.
    let waitMs = FIRST_RETRY_MS;
    while (!signal.aborted) {
      // An abort rejects the wait. That is swallowed here, and the next line ends the loop.
      await delay(waitMs, signal).promise.catch(() => {});
      if (signal.aborted || (await this.connect(channel))) return;
      waitMs = Math.min(waitMs * 2, MAX_RETRY_MS);
    }
  }

  private report(name: string, problem: string | undefined): void {
    const { bot, problem: earlier } = this.status.get(name);
    if (problem === earlier) return;
    // The bot stays in the status, so `getRunning` still finds a channel that reports a problem.
    // Without a problem the key is dropped, which clears the earlier one.
    this.status.set(name, { ...(bot && { bot }), ...(problem && { problem }) });
    log(`${name}: ${problem ?? 'connected again'}`);
  }

  /**
   * Listeners hang on one bridge, so this is needed again for each new one.
   */
  private follow(bridge: ChannelBridge): void {
    registerRelays(bridge, this.router, this.channels);
    bridge.registerLoopServer?.(this.loopServer);
    bridge.once('disconnected', () => {
      if (!this.life.signal.aborted) void this.replaceBridge();
    });
  }

  /** The chats wait, and go on where they were. */
  private async replaceBridge(): Promise<void> {
    const { signal } = this.life;
    log('the agent has ended; a new one is started.');
    // Closed before the first wait, so that messages arriving meanwhile are held back until the
    // release.
    this.gate.block();
    try {
      // The waits never run out: the loop is left by `break` with a new bridge, or by the rejected
      // wait when the host stops. A failed start only leads to the next wait.
      for (const waitMs of restartWaits()) {
        await delay(waitMs, signal).promise;
        try {
          this.bridge = await this.options.startBridge();
          break;
        } catch (error) {
          log(`the agent could not be started: ${getErrorMessage(error)}`);
        }
      }
      this.router.setBridge(this.bridge);
      for (const channel of this.channels.values()) channel.setBridge(this.bridge);
      this.follow(this.bridge);
    } catch (error) {
      if (!signal.aborted) log(getErrorMessage(error));
    } finally {
      // Closed for ever it would silence every chat.
      this.gate.release();
    }
    // It may have been started while the service was told to end.
    if (signal.aborted) return void (await this.bridge.stop());
    // Reached after the gate is open, so restoring sessions holds no message back.
    await this.router.restoreSessions();
  }
}

/**
 * Each try comes after its wait: the first after 1 second, the sixth after 78 seconds of waiting
 * in all, later ones a minute apart. It has no end, so the caller must break off.
 */
function* restartWaits(): Generator<number> {
  yield* [1_000, 2_000, 5_000, 10_000, 20_000, 40_000];
  while (true) yield 60_000;
}

function log(text: string): void {
  writeStderrLineSafe(`[Channel] ${text}`);
}

const CONNECT_MS = 20_000;
const FIRST_RETRY_MS = 5_000;
const MAX_RETRY_MS = 5 * 60_000;
const DRAIN_MS = 5_000;
const QUIET_SESSION_MS = 30 * 60_000;
/** The owner of the daemon needs room for sessions of his own. */
const QUIET_WORKER_SESSION_MS = 5 * 60_000;
const TIDY_INTERVAL_MS = 60_000;
