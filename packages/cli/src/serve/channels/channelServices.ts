/*
 * Connects the daemon with the workers that run its channels. Startup works out a selection,
 * checks it and hands it to the manager, whose callbacks read the trusted workspaces, hold the
 * reservation and create a supervisor for a target group. From a supervisor, printed lines go to
 * the log with known keys masked, snapshots go to the status file, and chat sessions get loop
 * tools through the bridge of their workspace. Two environments are kept apart: workers start from
 * the operator's, while the variables that channel entries refer to are deleted from the one for
 * agents.
 */
import { CLIENT_MCP_CONFIG_FLAG } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { listReferencedVariables } from '@tarn-code/channel-base/config/envReferences';
import { CHANNEL_LOOP_MCP_SERVER_NAME } from '@tarn-code/channel-base/loops/loopMcpServer';
import { readSecret } from '@tarn-code/core/secrets/brandSecret';
import { hideUsedKeys, rememberUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { readChannelEntries } from '../../channels/configuredChannels.ts';
import { ChannelStatusFile, getStatusKey } from '../../channels/host/channelStatus.ts';
import { readWorkspaceEnvironment } from '../../config/environment/environmentFiles.ts';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { clientMcpHosts } from '../acpEndpoint/clientMcpHosts.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { openWorkspaceSettings } from '../services/settings/persistSettings.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { ChannelReservation } from './channelReservation.ts';
import {
  normalizeServeChannelSelection,
  resolveGroups,
  type TargetGroup,
  type WorkspaceChannels,
} from './channelSelection.ts';
import { channelWorkers } from './channelWorkers.ts';
import { listSensitiveValues } from './hiddenValues.ts';
import { readServedChannels } from './servedChannels.ts';
import {
  assertChannelWorkerDaemonUrlIsLocal,
  formatChannelWorkerDaemonUrl,
} from './workers/workerDaemonUrl.ts';
import { ChannelWorkerManager } from './workers/workerManager.ts';
import { type WorkerSnapshot, WorkerSupervisor } from './workers/workerSupervisor.ts';
import { prepareWorkerTrust } from './workers/workerTrust.ts';

/** A service that runs already keeps the daemon from starting; a bot that can't be reached does not. */
export async function startChannels(daemon: ServeDaemon): Promise<void> {
  const { options, log } = daemon;
  // Without `--channel` there are no values to normalize, and the settings of each workspace
  // decide.
  const selection = normalizeServeChannelSelection(options.channel) ?? { mode: 'settings' };
  const manager = await channelWorkers(daemon).getManager();
  const fail = (error: unknown) => log.error(`channels: ${getErrorMessage(error)}`, { error });
  try {
    // This only looks. The record is taken later, when the manager calls `reserve`.
    if (options.channel.length > 0) ChannelReservation.assertFree();
    assertDaemonIsLocal(daemon);
  } catch (error) {
    // Channels asked for on the command line must be possible, so the error goes to the caller.
    // Those from settings are only logged as failed, and the daemon starts without them.
    if (options.channel.length > 0) throw error;
    return fail(error);
  }
  // The workers ask the daemon as soon as they run, and it answers when it is ready.
  manager.setSelection(selection).then(() => {
    // Finding nothing to run is worth a warning only when the settings were to decide.
    if (manager.state.enabled || options.channel.length === 0) return;
    log.warn('channels: the settings have none for a project that you trust.');
  }, fail);
}

export function createWorkerManager(daemon: ServeDaemon): ChannelWorkerManager {
  const { registry, agents, log } = daemon;
  const { operatorEnv: baseEnv } = channelWorkers(daemon);
  const reservation = new ChannelReservation();
  const status = new ChannelStatusFile();
  // Each call opens the settings anew, so changes made since the last one count. It also has a
  // side effect that `createSupervisor` relies on: the variables that channel entries refer to are
  // taken out of the agents' environment. Workspaces that aren't trusted are left out before their
  // settings are opened.
  const readWorkspaces = (): WorkspaceChannels[] =>
    registry
      .list()
      .filter(({ trusted }) => trusted)
      .map(runtime => {
        const settings = openWorkspaceSettings(runtime);
        hideBotTokens(daemon, settings);
        const channels = [...readServedChannels(registry, runtime, settings)];
        return {
          workspaceCwd: runtime.workspaceCwd,
          channels: channels.map(([name]) => name),
          startupNames: channels.flatMap(([name, { startsWithServe }]) =>
            startsWithServe ? [name] : [],
          ),
        };
      });
  // Shared by `prepare`, which sets it, and `createSupervisor`, which reads it, so with TLS a
  // supervisor must be created after `prepare` has finished. Without a certificate it stays
  // undefined.
  let caCertPath: string | undefined;
  return new ChannelWorkerManager({
    async prepare() {
      assertDaemonIsLocal(daemon);
      const { tlsCert } = daemon.options;
      // The trust file is made once for this manager; later calls end here and keep its path.
      if (tlsCert === undefined || caCertPath !== undefined) return;
      const operatorCaPath = baseEnv['NODE_EXTRA_CA_CERTS'];
      caCertPath = await prepareWorkerTrust(getWorkerUrl(daemon), tlsCert, operatorCaPath);
    },
    resolveGroups: async (selection, isReload) =>
      resolveGroups(selection, readWorkspaces(), { isReload }),
    reserve: groups => reservation.take(groups),
    release: () => reservation.release(),
    createSupervisor({ workspaceCwd, channels }: TargetGroup) {
      // A client may have set up the channel just now.
      readWorkspaces();
      const runtime = registry.getByWorkspaceCwd(workspaceCwd);
      // This has to come before the worker prints anything, as `onLine` can mask only the keys
      // that are remembered by then.
      if (runtime) rememberSecrets(runtime, baseEnv);
      const fields = { workspaceCwd };
      return new WorkerSupervisor({
        entryScript: agents.entryScript,
        baseEnv,
        daemonUrl: getWorkerUrl(daemon),
        daemonToken: daemon.token && readSecret(daemon.token),
        workspaceCwd,
        channels,
        caCertPath,
        onLine(line, stream) {
          // Keys are masked in the raw line first, since one that sanitizing had altered might no
          // longer be recognised.
          const text = `[channels] ${sanitizeLogText(hideUsedKeys(line), 2_000)}`;
          if (stream === 'stderr') log.warn(text, fields);
          else log.info(text, fields);
        },
        onChange: snapshot => tellStatus(status, workspaceCwd, snapshot),
        offerLoopTools: sessionId => offerLoopTools(daemon, workspaceCwd, sessionId),
      });
    },
  });
}

/** The owner's own sessions of the workspace don't get them. */
async function offerLoopTools(
  daemon: ServeDaemon,
  workspaceCwd: string,
  sessionId: string,
): Promise<void> {
  // The workspace may be gone, or have no bridge, by the time a session asks. The chat then goes
  // on without loop tools.
  const bridge = daemon.registry.getByWorkspaceCwd(workspaceCwd)?.bridge;
  if (!bridge) return;
  // False when an earlier session has claimed it: there is one such server for all chats.
  clientMcpHosts(bridge).claim(CHANNEL_LOOP_MCP_SERVER_NAME, undefined, async (payload, caller) => {
    // The manager is looked up for each message and not kept from the time of the claim. A payload
    // that is no object is passed on as an empty one, and a missing caller as an empty text.
    const manager = await channelWorkers(daemon).getManager();
    const message = isRecord(payload) ? payload : {};
    const answer = await manager.askLoopTools(workspaceCwd, caller ?? '', message);
    // The agent refuses an answer without a payload.
    return answer ?? { jsonrpc: '2.0', id: 0, result: {} };
  });
  // The claim above comes first, so that there is someone to answer when the agent contacts the
  // server it is given here.
  const server = { name: CHANNEL_LOOP_MCP_SERVER_NAME, config: { [CLIENT_MCP_CONFIG_FLAG]: true } };
  try {
    const answer = await bridge.addSessionMcpServer(sessionId, server);
    // A refusal can come as an answer with `skipped` or as an exception. Both end in a warning,
    // because a chat is still of use without loops.
    if (readMember(answer, 'skipped') !== true) return;
    daemon.log.warn(`no loops in a chat: ${readText(answer, 'reason')}`, { sessionId });
  } catch (error) {
    daemon.log.warn(`no loops in a chat: ${getErrorMessage(error)}`, { sessionId });
  }
}

/** Agents run commands for people who must not learn the tokens of their channels. */
export function hideBotTokens(daemon: ServeDaemon, settings: LoadedSettings): void {
  // It keeps them for the bots.
  channelWorkers(daemon);
  const entries = [...readChannelEntries(settings).values()];
  // This edits the shared environment in place, and nothing here puts a name back: a variable
  // stays hidden even after its channel has left the settings.
  for (const name of listReferencedVariables(entries)) delete daemon.agents.env[name];
}

/** What a worker prints and reports goes into logs and to clients. */
function rememberSecrets(runtime: WorkspaceRuntime, operatorEnv: NodeJS.ProcessEnv): void {
  const settings = openWorkspaceSettings(runtime);
  // The values are looked up from the operator's environment, because `hideBotTokens` has deleted
  // these names from the one for agents.
  const env = readWorkspaceEnvironment(operatorEnv, settings.merged, runtime.workspaceCwd);
  const entries = [...readChannelEntries(settings).values()];
  const referenced = listReferencedVariables(entries).map(name => env[name]);
  // Secrets reach a worker in two ways, through variables and written out in the entries, so both
  // kinds are remembered.
  rememberUsedKeys(...referenced, ...listSensitiveValues(entries));
}

/** For `tarn channel status`. */
function tellStatus(
  file: ChannelStatusFile,
  workspaceCwd: string,
  { adapters }: WorkerSnapshot,
): void {
  for (const { name, bot, error } of adapters) {
    const key = getStatusKey(name, workspaceCwd);
    const known = file.get(key);
    // A snapshot covers all adapters of the worker, though often few have changed; the file is
    // written only for those whose bot or error differs.
    if (known.bot === bot && known.problem === error) continue;
    // The entry is built anew from what is present. When an error has passed, `problem` is left
    // out and so doesn't linger.
    file.set(key, { ...(bot && { bot }), ...(error && { problem: error }) });
  }
}

function getWorkerUrl({ options, getPort }: ServeDaemon): string {
  return formatChannelWorkerDaemonUrl({
    hostname: options.hostname,
    port: getPort(),
    hasTls: options.tlsCert !== undefined,
  });
}

/**
 * Checks the very URL that the workers are given. It runs at startup and again in each `prepare`.
 */
function assertDaemonIsLocal(daemon: ServeDaemon): void {
  assertChannelWorkerDaemonUrlIsLocal(getWorkerUrl(daemon), daemon.options.hostname);
}
