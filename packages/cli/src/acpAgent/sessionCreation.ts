/*
 * Builds a session from a client's request. The folder is checked first, then settings are loaded,
 * a config is made from them, and the session around that config is signed in, started and
 * connected to its watchers, hooks and file system. Only after that may it act by itself: at once
 * for an ordinary session, or when its ManagedConversation says so. Warnings gathered on the way
 * are returned with the session instead of being sent. From the moment the session exists, a
 * failure disposes it and shuts its config down before the error goes on.
 */
import type { McpServer, NewSessionRequest } from '@agentclientprotocol/sdk';
import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { NOTIFICATION_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import type { Config } from '@tarn-code/core/config/config';
import type { ConfigParameters } from '@tarn-code/core/config/parameters';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { startSession } from '@tarn-code/core/engine/conversation/startSession';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { restoreChatRules } from '@tarn-code/core/permissions/chatRules';
import { sessionIdContext } from '@tarn-code/core/runtime/asyncContexts';
import {
  PRIVATE_CONVERSATIONS_RUNTIME_ENABLE,
  PRIVATE_CONVERSATIONS_RUNTIME_ENV,
  resolveAcpChannelFallback,
} from '@tarn-code/core/runtime/envKeys';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { parseCallerSuppliedSessionId } from '@tarn-code/core/sessions/sessionId';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import { loadCliConfig } from '../config/cliConfig.ts';
import { runInOwnEnvironment } from '../config/environment/ownEnvironment.ts';
import { describeWaitingServers } from '../config/mcpServers/waitingServers.ts';
import type { CliArgs } from '../config/options/parseArguments.ts';
import { runInRuntimeFolder } from '../config/runtimeFolder.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { loadSettings } from '../config/settings/settingsLoader.ts';
import { isWorkspaceTrusted } from '../config/trust/trustedFolders.ts';
import { followSchedules } from '../config/watchers/followSchedules.ts';
import { startWatchers } from '../config/watchers/startWatchers.ts';
import { tidyUpBesides } from '../housekeeping/tidyUpBesides.ts';
import { createSessionStartProfiler } from '../runtime/sessionStartProfiler.ts';
import { createExtensionRefreshQueue } from '../slashCommands/shared/extensionRefreshQueue.ts';
import { getCliVersion } from '../utils/version.ts';
import { ensureAuthenticated } from './authentication.ts';
import { assertFolder } from './extMethods/requestFields.ts';
import { AcpFileSystemService } from './files/acpFileSystemService.ts';
import { DaemonFileSystemService } from './files/daemonFileSystemService.ts';
import { buildAcpLocalReadRoots } from './files/localReadRoots.ts';
import { invalidParams } from './requestErrors.ts';
import type { ReplayedHistory } from './restore/replayHistory.ts';
import { Session, type SessionHost } from './session/acpSession.ts';
import {
  assertConversationFolder,
  ManagedConversation,
  type ManagedConversationExpectation,
} from './session/daemon/managedConversation.ts';
import { createParentServices } from './session/daemon/parentServices.ts';
import { followHooks } from './session/hookNotifications.ts';
import { returnToLastFolder } from './session/workingFolder.ts';
import type { SessionSource } from './sessionSource.ts';
import type { McpPools } from './upkeep/mcpPools.ts';
import { finishShutdowns, shutDownSession } from './upkeep/sessionShutdown.ts';
import type { WorkspaceMcp } from './upkeep/workspaceMcp.ts';

export interface SessionRequest {
  sessionId: string;
  cwd: string;
  mcpServers: readonly McpServer[];
  origin: 'new' | 'chosen' | 'resumed';
  signal?: AbortSignal | undefined;
  source?: SessionSource | undefined;
  /** The name of the worktree that it gets; an empty one has a name made up. */
  worktree?: string | undefined;
  /** The session belongs to this folder, and waits until the daemon lets it go. */
  conversation?: ManagedConversationExpectation | undefined;
  /** Shows the client what was said before, while nothing in the session acts by itself yet. */
  show?: ((session: Session, history: ReplayedHistory) => Promise<void>) | undefined;
}

export interface CreatedSession {
  session: Session;
  /** For the user, as soon as the client knows the session. */
  warnings: string[];
}

/** Reads the id that the client wants: it becomes the name of files. */
export function readWantedSessionId({
  _meta,
}: Pick<NewSessionRequest, '_meta'>): string | undefined {
  // An invalid id is refused, not replaced. Without an id the result is undefined, and the caller
  // has to find one.
  const given = parseCallerSuppliedSessionId(readMember(_meta, SESSION_META_KEYS.sessionId));
  if (given.kind === 'invalid') throw invalidParams('A session id has to be a UUID.');
  return given.kind === 'valid' ? given.sessionId : undefined;
}

export function readWantedWorktree({
  _meta,
}: Pick<NewSessionRequest, '_meta'>): string | undefined {
  const wanted = readMember(_meta, SESSION_META_KEYS.worktree);
  // A missing member means no worktree. { slug: 'docs' } gives 'docs', and a member without a
  // readable slug gives '', which still asks for a worktree. Callers must therefore compare with
  // undefined and not test for truth.
  return wanted === undefined ? undefined : (readText(wanted, 'slug') ?? '');
}

/** Makes a session ready for its first prompt. On a failure nothing of it is left. */
export function createSession(
  request: SessionRequest,
  args: CliArgs,
  host: SessionHost & ServerHost,
): Promise<CreatedSession> {
  return runInOwnEnvironment(() => createInEnvironment(request, args, host));
}

async function createInEnvironment(
  request: SessionRequest,
  args: CliArgs,
  host: SessionHost & ServerHost,
): Promise<CreatedSession> {
  const { sessionId, cwd, signal, show, conversation } = request;
  // Its daemon may make such a folder anew, and needs to know what is wrong with it.
  if (conversation) await assertConversationFolder(conversation, sessionId, cwd);
  else await assertFolder(cwd);
  // A session of origin 'chosen' is measured as a new one; only 'resumed' counts as a load.
  const profiler = createSessionStartProfiler(
    request.origin === 'resumed' ? 'acp-load' : 'acp-new',
    { sessionId },
  );
  // The daemon has made the folder, and nobody else can write there. Settings in it would be the agent's own.
  const isOwnFolder = conversation !== undefined && isConversationsRuntime();
  // Both conditions have to hold. A conversation in a process without the runtime's mark in its
  // environment loads settings as any other folder does.
  const settings = loadSettings(
    cwd,
    isOwnFolder ? { workspaceTrusted: true, skipWorkspaceSettings: true } : {},
  );
  profiler.mark('settings_loaded');
  return runInRuntimeFolder(settings.merged, cwd, () =>
    sessionIdContext.run(sessionId, async () => {
      // This stands before the try, because the cleanup below needs both a session and a config.
      const config = await makeConfig(request, args, settings, host);
      await finishShutdowns(config);
      profiler.mark('config_created');
      const session = new Session(sessionId, config, settings, host);
      const warnings: string[] = [];
      // Filled by showResumed during the start. For a session without stored records it stays
      // empty, and returnToLastFolder then does nothing.
      let resumed: readonly ChatRecord[] = [];
      try {
        // makeConfig doesn't get the signal, so an abort that came meanwhile is noticed here,
        // before anyone is asked to sign in.
        signal?.throwIfAborted();
        await ensureAuthenticated(session);
        profiler.mark('signed_in');
        await startSession(
          config,
          session.conversation,
          {
            showRecordingFailure: error => showRecordingFailure(session, error),
            showWarning: warning => warnings.push(warning),
            showResumed({ conversation: { messages: records }, historyGaps: gaps }) {
              // Mode and chat rules are put back before the history is shown, so the client sees a
              // session that already has them.
              session.choices.restoreMode(records);
              restoreChatRules(config, records);
              resumed = records;
              return show?.(session, { records, gaps });
            },
          },
          { ...(signal && { signal }), onStep: profiler.mark },
        );
        profiler.mark('session_started');
        const parentId = request.source?.parentSessionId;
        if (parentId) await config.getChatRecordingService()?.recordParentSession(parentId);
        // The last look at the signal on the way to success. The steps below don't take it, so a
        // later abort doesn't stop them by itself.
        signal?.throwIfAborted();
        setupFileSystem(session);
        session.installRewriter();
        await followFiles(session, args);
        followHooks(session);
        // Has to come before activation, or an automatic turn could begin in the folder that is
        // about to be left.
        await returnToLastFolder(session, resumed);
        tidyUpBesides(config, settings);
        // Automatic turns are switched on before schedules are followed, so that a schedule that
        // is due finds them running.
        const activate = async () => {
          session.startAutomaticTurns();
          await followSchedules(config);
        };
        // A managed conversation isn't activated here. It gets activate and goOn to call itself,
        // so until then neither automatic turns nor schedules run.
        if (conversation) {
          const goOn = () => {
            session.startNextAutomaticTurn();
            void session.sendAvailableCommandsUpdate().catch(() => {});
          };
          // Handed over as a function, so that each call gives the config's folder at that moment
          // and not the one from the creation.
          const getTargetDir = () => config.getTargetDir();
          session.managedConversation = new ManagedConversation(
            { id: sessionId, getTargetDir, activate, goOn },
            conversation,
          );
        } else await activate();
        profiler.finish('ready');
      } catch (error) {
        profiler.finish('failed');
        // The session is disposed first, while its config still works; then the config is shut
        // down, and the caller gets the error only after that.
        session.dispose();
        await shutDownSession(config);
        // After an abort the caller gets the signal's own reason, whichever error the interrupted
        // step has thrown.
        throw signal?.aborted ? signal.reason : explainStart(error);
      }
      const waiting = describeWaitingServers(config);
      if (waiting) warnings.push(waiting);
      return { session, warnings };
    }),
  );
}

/** Its sentence was written for the user, who has chosen the name of the worktree. */
function explainStart(error: unknown): unknown {
  // Recognized by its name, not its class. Only such an error becomes an invalid-params answer
  // with its message; others pass through unchanged.
  const isRefusal = error instanceof Error && error.name === 'WorktreeError';
  return isRefusal ? invalidParams(error.message, { errorKind: 'worktree_refused' }) : error;
}

function showRecordingFailure({ id, client, messages }: Session, error: unknown): void {
  const text = `The rest of this conversation is not saved: ${getErrorMessage(error)}`;
  void messages.emitNotice(text, 'recording_failure');
  // Clients that join later have missed the notice, so a daemon remembers it.
  if (client.isDaemon) {
    client.notify(NOTIFY_METHODS.recordingDegraded, { v: NOTIFICATION_VERSION, sessionId: id });
  }
}

/** What the user writes into his files reaches the session as it does in the terminal. */
function followFiles(session: Session, args: CliArgs): Promise<void> {
  const { config, settings, messages } = session;
  const notify = (kind: 'info' | 'warning', text: string) =>
    void messages.emitNotice(text, 'settings', { level: kind }).catch(() => {});
  // Used by the watchers directly and by the extension queue, so both renew the client's command
  // list in the same way.
  const reloadCommands = () => session.sendAvailableCommandsUpdate();
  return startWatchers(
    { config, settings, args },
    {
      notify,
      reloadCommands,
      showModels: () => session.choices.tellOwnChanges(),
      refreshExtensionContent: createExtensionRefreshQueue({
        config,
        reloadCommands,
        showError: text => notify('warning', text),
      }),
    },
  );
}

/** What the sessions of an agent have in common beside their client. */
interface ServerHost {
  mcpPools: McpPools;
  workspaceMcp: Pick<WorkspaceMcp, 'runtimeServers'>;
}

function makeConfig(
  { sessionId, cwd, mcpServers, origin, source, worktree, conversation }: SessionRequest,
  args: CliArgs,
  settings: LoadedSettings,
  { client, mcpPools, workspaceMcp }: Pick<SessionHost, 'client'> & ServerHost,
): Promise<Config> {
  // resume and worktree in args belong to the whole process. Left in, they would apply to each
  // session made from these args; the request's own worktree is put in below instead.
  const { resume: _resumed, worktree: _worktree, ...common } = args;
  // When two servers share a name, the later one wins.
  const ownServers = Object.fromEntries(
    mcpServers.map(server => [server.name, toServerConfig(server)]),
  );
  // The map of runtime servers is a copy, so servers added to the workspace later don't appear in
  // this config through it. For artifacts the setting decides whenever it is present: false there
  // wins over '1' in the environment, which counts only when the setting is missing.
  return loadCliConfig(
    settings,
    { ...common, acp: true, sessionId, ...(worktree !== undefined && { worktree }) },
    {
      parameters: {
        targetDir: cwd,
        sessionId,
        sessionOrigin: origin,
        interactive: false,
        cliVersion: getCliVersion(),
        channel: resolveAcpChannelFallback(),
        runtimeMcpServers: new Map(workspaceMcp.runtimeServers),
        factories: { mcpClientManager: mcpPools.createManagerFactory(sessionId, ownServers) },
        ...createParentServices(client, sessionId),
        recordArtifactEnabled:
          settings.merged.tools?.recordArtifact ??
          process.env['TARN_SERVE_RECORD_ARTIFACTS'] === '1',
        ...(conversation && describeConversation(conversation, settings)),
        ...(source && { sessionSourceType: source.sourceType, sessionSourceId: source.sourceId }),
      },
      mcpServers: ownServers,
      warningPlace: 'editor',
    },
  );
}

/** All conversations are stored together, but none looks into the folders of the others. */
function describeConversation(
  { root, child }: ManagedConversationExpectation,
  settings: LoadedSettings,
): Pick<ConfigParameters, 'storage' | 'readFolderTrust'> {
  // Folders below the conversation's own are trusted without a look at the settings; for others
  // the settings decide.
  const readFolderTrust = (folder: string) =>
    isSubpath(child.canonicalPath, folder) ||
    isWorkspaceTrusted(settings.merged, undefined, folder).isTrusted;
  // The storage lies at the root in either case, but the special trust rule is added only in the
  // conversations runtime. Elsewhere the config keeps its usual way of reading trust.
  return {
    storage: new Storage(root.canonicalPath),
    ...(isConversationsRuntime() && { readFolderTrust }),
  };
}

/** Only a parent that has started the agent itself can say so. */
function isConversationsRuntime(): boolean {
  return process.env[PRIVATE_CONVERSATIONS_RUNTIME_ENV] === PRIVATE_CONVERSATIONS_RUNTIME_ENABLE;
}

function toServerConfig(server: McpServer): MCPServerConfig {
  // [{ name: 'A', value: '1' }] becomes { A: '1' }. A missing list gives an empty object, and of
  // entries with the same name the last one stays.
  const toMap = (entries: ReadonlyArray<{ name: string; value: string }> = []) =>
    Object.fromEntries(entries.map(({ name, value }) => [name, value]));
  // A server started as a process is told by its command, since the protocol gives that kind no
  // type to compare.
  if ('command' in server) {
    return { command: server.command, args: [...server.args], env: toMap(server.env) };
  }
  const { type, url, headers } = server;
  // The type itself isn't copied: the key carries it. An address under httpUrl means streamable
  // HTTP, one under url means SSE.
  return type === 'http'
    ? { httpUrl: url, headers: toMap(headers) }
    : { url, headers: toMap(headers) };
}

function setupFileSystem({ id, config, client }: Session): void {
  const { fs } = client.capabilities;
  const local = config.getFileSystemService();
  // The client reads and writes outside of the sandbox.
  if (!fs || !local || process.env['SANDBOX']) return;
  // For a daemon only the ability to write counts. Without it the local service stays in place,
  // and the editor's service below is not used either.
  if (client.isDaemon) {
    if (fs.writeTextFile) {
      config.setFileSystemService(new DaemonFileSystemService(client, id, local));
    }
    return;
  }
  // An editor's service gets the local one too, with the roots that may be read locally, and the
  // client's capabilities, so that it can choose between them.
  const localReadRoots = buildAcpLocalReadRoots(config);
  config.setFileSystemService(new AcpFileSystemService(client, id, fs, local, { localReadRoots }));
}
