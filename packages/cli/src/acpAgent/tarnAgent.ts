/*
 * Answers the requests of one ACP client and keeps the sessions it has opened. The connection's
 * handlers fetch the agent and hand over to its methods or to functions that receive the agent.
 * The client's first request settles whether a trusted parent stands behind it, and later steps
 * read that answer. New and stored sessions both start through startSession, which reserves the
 * id, creates the session and only then enters it into the shared map; turns and choices look it
 * up there. Shutdown first stops admission, then ends what is running and waits for starts still
 * under way.
 */
import { randomUUID } from 'node:crypto';
import type {
  AgentApp,
  InitializeRequest,
  InitializeResponse,
  NewSessionRequest,
  NewSessionResponse,
  PromptRequest,
  PromptResponse,
  SetSessionConfigOptionRequest,
  SetSessionConfigOptionResponse,
  SetSessionModeRequest,
} from '@agentclientprotocol/sdk';
import { ACTIVE_WORK_HOLD_CATEGORIES } from '@tarn-code/acp-bridge/protocol/activeWork';
import { DAEMON_META_KEYS, SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import type { Config } from '@tarn-code/core/config/config';
import { getActiveWorktree } from '@tarn-code/core/git/worktrees/activeWorktree';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { SessionWriterUnavailableError } from '@tarn-code/core/sessions/lock/writerErrors';
import { normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import { runInDaemonSpan } from '@tarn-code/core/telemetry/tracing/tracing';
import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { describeAgent } from '../config/agentDescription.ts';
import type { CliArgs } from '../config/options/parseArguments.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import type { AcpClient } from './acpClient.ts';
import { authenticate } from './authentication.ts';
import { changeConfigOption, changeSessionMode } from './configOptions.ts';
import { callExtMethod } from './extMethods/dispatcher.ts';
import { HistoryMutations } from './extMethods/historyMutations.ts';
import { PermissionQueue } from './permissions/permissionRequests.ts';
import { PrivateParent } from './privateParent.ts';
import { invalidParams, sessionNotFound, toRequestError } from './requestErrors.ts';
import { loadSession, resumeSession } from './restore/restoreSession.ts';
import type { Session } from './session/acpSession.ts';
import { followServerPrompts } from './session/availableCommands.ts';
import { readManagedConversation } from './session/daemon/managedConversation.ts';
import { followTitle } from './session/sessionTitle.ts';
import {
  createSession,
  readWantedSessionId,
  readWantedWorktree,
  type SessionRequest,
} from './sessionCreation.ts';
import { listStoredSessions } from './sessionList.ts';
import { buildAvailableModels, buildModesData } from './sessionPayloads.ts';
import { closeSession, endSession } from './sessionRemoval.ts';
import { getSessionSource } from './sessionSource.ts';
import { readTraceContext } from './traceContext.ts';
import { ActiveWorkReporter } from './upkeep/activeWorkReporter.ts';
import { McpPools } from './upkeep/mcpPools.ts';
import { finishShutdowns } from './upkeep/sessionShutdown.ts';
import { WorkspaceMcp } from './upkeep/workspaceMcp.ts';

/** Serves one client. Its sessions share nothing but the process. */
export class TarnAgent {
  readonly client: AcpClient;
  readonly config: Config;
  readonly settings: LoadedSettings;
  readonly args: CliArgs;
  /**
   * Its isTrusted decides in several places whether the client is treated as a daemon: for
   * permission queues, managed conversations, reports of active work and the greeting.
   */
  readonly parent = new PrivateParent();
  /**
   * Only sessions whose creation has succeeded are in here. One that is still starting is known by
   * startingSessions alone, so requests for it fail as if it did not exist.
   */
  readonly sessions = new Map<string, Session>();
  readonly historyMutations = new HistoryMutations();
  /**
   * Shared by the sessions of a client that is not a trusted parent.
   */
  private readonly permissions: PermissionQueue;
  readonly mcpPools: McpPools;
  readonly workspaceMcp: WorkspaceMcp;
  /**
   * Field initializers run before the body of the constructor, so client, config, settings and
   * args are still unset while the reporter is being constructed.
   */
  readonly activeWork = new ActiveWorkReporter(this);
  /** Sessions that are on their way, by their ids. Each completes when it is there or given up. */
  private readonly startingSessions = new Map<string, Deferred<void>>();
  /**
   * Goes from false to true once and is never reset. A start has to look at it again after
   * waiting, because shutdown can begin in between.
   */
  isShuttingDown = false;
  /** Ends what belongs to no session. */
  private readonly life = new AbortController();

  constructor(
    client: AcpClient,
    { config, settings, args }: { config: Config; settings: LoadedSettings; args: CliArgs },
  ) {
    // These four are set before the pools and the workspace servers are made, since both of those
    // receive the agent itself.
    this.client = client;
    this.config = config;
    this.settings = settings;
    this.args = args;
    this.permissions = new PermissionQueue(client);
    this.mcpPools = new McpPools(this);
    this.workspaceMcp = new WorkspaceMcp(this);
  }

  /** The agent itself comes to be with the connection, which is made of these handlers. */
  static register(app: AgentApp, getAgent: () => Promise<TarnAgent>): void {
    // The agent is awaited in each handler that needs it, so handlers can be registered before it
    // exists. Listing stored sessions does without it. Requests under names not listed here end up
    // at callExtMethod.
    app
      .onRequest('initialize', async ({ params }) => (await getAgent()).initialize(params))
      .onRequest('authenticate', async ({ params, signal }) =>
        (await getAgent()).authenticate(params.methodId, signal),
      )
      .onRequest('session/new', async ({ params }) => (await getAgent()).newSession(params))
      .onRequest('session/load', async ({ params }) => loadSession(await getAgent(), params))
      .onRequest('session/resume', async ({ params }) => resumeSession(await getAgent(), params))
      .onRequest('session/close', async ({ params }) => closeSession(await getAgent(), params))
      .onRequest('session/list', ({ params }) => listStoredSessions(params))
      .onRequest('session/prompt', async ({ params, signal }) =>
        (await getAgent()).prompt(params, signal),
      )
      .onRequest('session/set_mode', async ({ params }) =>
        (await getAgent()).setSessionMode(params),
      )
      .onRequest('session/set_model', readModelRequest, async ({ params }) =>
        (await getAgent()).setSessionModel(params),
      )
      .onRequest('session/set_config_option', async ({ params }) =>
        (await getAgent()).setSessionConfigOption(params),
      )
      .onNotification('session/cancel', async ({ params }) =>
        (await getAgent()).cancel(params.sessionId),
      )
      .onRequest('*', async ({ method, params, signal }) =>
        callExtMethod(await getAgent(), method, params, signal),
      );
  }

  // The client

  initialize({ clientCapabilities = {}, _meta }: InitializeRequest): InitializeResponse {
    // The proof has to come first: reading the offers, starting the reports and the content of the
    // answer all depend on isTrusted.
    this.parent.prove(_meta);
    this.client.capabilities = clientCapabilities;
    this.client.readOffers(_meta, this.parent.isTrusted);
    if (this.parent.isTrusted) this.activeWork.start(_meta);
    return {
      ...describeAgent(),
      ...(this.parent.isTrusted && {
        _meta: { [DAEMON_META_KEYS.activeWorkCategories]: ACTIVE_WORK_HOLD_CATEGORIES },
      }),
    };
  }

  /**
   * Aborted by beginShutdown. Session creation listens to it, so a start does not outlast the
   * agent.
   */
  get signal(): AbortSignal {
    return this.life.signal;
  }

  async authenticate(methodId: string, signal: AbortSignal): Promise<void> {
    await authenticate(methodId, this, this.client, signal);
  }

  // Sessions

  async newSession(request: NewSessionRequest): Promise<NewSessionResponse> {
    // An id that the client asks for is marked as chosen; without one a random id is made and
    // marked as new.
    const wanted = readWantedSessionId(request);
    const session = await this.startSession(request, {
      sessionId: wanted ?? randomUUID(),
      origin: wanted ? 'chosen' : 'new',
    });
    return this.describeSession(session);
  }

  /**
   * An editor shows its user one question at a time. Below a daemon each session has its own clients,
   * and one that is left unanswered must not keep the others from asking.
   */
  createPermissionQueue(): PermissionQueue {
    // Below a daemon each call makes a separate queue. Otherwise all callers get the same one,
    // which is what keeps the questions one at a time.
    return this.parent.isTrusted
      ? new PermissionQueue(this.client, { withdraws: true })
      : this.permissions;
  }

  /** For new sessions and for stored ones: only one of an id at a time, and all of it or nothing. */
  async startSession(
    { cwd, mcpServers, _meta }: Pick<NewSessionRequest, 'cwd' | 'mcpServers' | '_meta'>,
    {
      sessionId,
      origin,
      show,
      source,
    }: Pick<SessionRequest, 'sessionId' | 'origin' | 'show' | 'source'>,
  ): Promise<Session> {
    this.assertAdmission();
    // Reserved before the first await, so two requests for the same id cannot both get through. It
    // stands outside the try block: if it fails, the reservation belongs to another start and must
    // not be released here.
    const release = this.reserveStartingSessionId(sessionId);
    const key = SESSION_META_KEYS.initializationDeadline;
    let deadline: ReturnType<PrivateParent['createDeadline']>;
    try {
      // Made inside the try block, so that an error here is turned into a request error and the
      // reservation is still released. There may be no deadline, and then only the agent's end
      // cuts the start off.
      deadline = this.parent.createDeadline(key, readMember(_meta, key));
      // Read only below a trusted parent. Its canonical path then takes the place of the directory
      // in the request.
      const conversation = this.parent.isTrusted ? readManagedConversation(_meta) : undefined;
      // A resumed session is given no wish for a worktree, even if the request contains one. A
      // source passed by the caller goes before the one in the metadata.
      const { session, warnings } = await createSession(
        {
          sessionId,
          cwd: conversation?.child.canonicalPath ?? cwd,
          mcpServers,
          origin,
          show,
          signal: AbortSignal.any([this.signal, ...(deadline ? [deadline.signal] : [])]),
          source: source ?? getSessionSource({ _meta }),
          worktree: origin === 'resumed' ? undefined : readWantedWorktree({ _meta }),
          conversation,
        },
        this.args,
        this,
      );
      // Shutdown may have begun during creation. disposeSessions cannot find this session, as it
      // is not in the map yet, so it is ended here. No await lies between this check and the entry
      // into the map, so shutdown cannot slip in between.
      if (this.isShuttingDown) {
        await endSession(session);
        throw new SessionWriterUnavailableError();
      }
      this.sessions.set(sessionId, session);
      this.activeWork.note();
      // The client learns of the session by the answer, and of all else afterwards.
      setImmediate(() => this.greet(session, warnings));
      return session;
    } catch (error) {
      // A start that the end of the agent has cut off says so, and not where it was cut.
      if (this.isShuttingDown) this.assertAdmission();
      // Reached only if admission still holds; during shutdown the line before has already thrown.
      throw toRequestError(error);
    } finally {
      // Runs on success and on failure. The reservation goes last, so whoever waits for this start
      // goes on only after the session is in the map or the attempt is over.
      deadline?.dispose();
      release();
    }
  }

  /** The list of models is an addition of ours. */
  describeSession(
    session: Session,
  ): NewSessionResponse & { models: ReturnType<typeof buildAvailableModels> } {
    // The values are read from the session's own configuration, which may differ from the agent's.
    // Metadata is added only if a worktree is active.
    const { config, choices } = session;
    return {
      sessionId: session.id,
      modes: buildModesData(config),
      configOptions: choices.giveOptions(),
      models: buildAvailableModels(config),
      ...describeWorktree(config),
    };
  }

  /** Fails when there is no such session. */
  getSession(sessionId: string): Session {
    // Clients may write an id in another form than the one it is stored under, so it is normalized
    // before the lookup. The error names the normalized id.
    const id = normalizeSessionIdForLookup(sessionId);
    const session = this.sessions.get(id);
    if (!session) throw sessionNotFound(id);
    return session;
  }

  /** Ends every session, whatever becomes of the others. */
  async disposeSessions(): Promise<void> {
    // Admission closes first, so that no start can join after the sessions have been copied. The
    // map is emptied before anything is awaited; requests that arrive meanwhile find no session.
    // Sessions that are starting are not in the copy and are waited for separately.
    this.beginShutdown();
    const sessions = [...this.sessions.values()];
    this.sessions.clear();
    await Promise.all([...sessions.map(endSession), this.waitForStarts()]);
    await finishShutdowns();
    // A failure to end the workspace's servers is swallowed, as nothing is left to be done after
    // it.
    await this.workspaceMcp.dispose().catch(() => {});
  }

  /** After the shutdown has begun, they clean up behind themselves. */
  async waitForStarts(): Promise<void> {
    // These promises are only ever resolved, even when a start fails, so waiting cannot throw.
    // Only starts known at this moment are covered, which is why admission has to be closed
    // beforehand.
    await Promise.all(Array.from(this.startingSessions.values(), ({ promise }) => promise));
  }

  /** From now on nothing new begins. */
  beginShutdown(): void {
    // The flag is set before the abort, because abort listeners run at once. A start that is cut
    // off by it then finds the flag and reports the shutdown instead of the abort.
    this.activeWork.dispose();
    this.isShuttingDown = true;
    this.life.abort(new Error('The agent is shutting down'));
  }

  /**
   * Used at the entrance of startSession and again in its error handling, where throwing from here
   * replaces the original error.
   */
  private assertAdmission(): void {
    this.parent.assertReady();
    if (this.isShuttingDown) throw toRequestError(new SessionWriterUnavailableError());
  }

  /**
   * Refuses an id that is active or starting: while a first load of session a is under way, a
   * second one gets session_id_conflict. The function returned must be called exactly when the
   * start is over, or the id stays blocked and shutdown waits for it.
   */
  private reserveStartingSessionId(sessionId: string): () => void {
    if (this.sessions.has(sessionId) || this.startingSessions.has(sessionId)) {
      throw invalidParams(`Session ${sessionId} is already active or starting.`, {
        errorKind: 'session_id_conflict',
        sessionId,
      });
    }
    const start = createDeferred<void>();
    this.startingSessions.set(sessionId, start);
    return () => {
      // Removed before the promise is resolved, so those who were waiting find the id no longer
      // reserved.
      this.startingSessions.delete(sessionId);
      start.resolve();
    };
  }

  /**
   * The steps are awaited one after another, so warnings arrive before the commands. Asking again
   * is not awaited; an unanswered question would otherwise hold back the news about failed tool
   * servers. Errors are only logged, since the request for the session has already succeeded.
   */
  private greet(session: Session, warnings: readonly string[]): void {
    const tell = async () => {
      followTitle(session);
      followServerPrompts(session);
      for (const warning of warnings) await session.messages.emitNotice(warning, 'warning');
      await session.sendAvailableCommandsUpdate();
      await session.goalCards.tellRecovered();
      // A daemon asks for it when somebody is there to answer.
      if (!this.parent.isTrusted) session.askAgain().catch(logFailure);
      await session.tellFailedToolServers();
    };
    // Used inside tell, which stands above it, but tell does not run before the next statement.
    const logFailure = (error: unknown) => logger.debug('The greeting has failed:', error);
    session.run(tell).catch(logFailure);
  }

  // Turns and choices

  prompt(request: PromptRequest, signal: AbortSignal): Promise<PromptResponse> {
    const session = this.getSession(request.sessionId);
    // The session receives a controller and not just the request's signal, so it can abort the
    // turn itself as well.
    const controller = new AbortController();
    const cancel = () => controller.abort();
    // A signal that is already aborted fires no further event, so a listener alone would miss it.
    if (signal.aborted) cancel();
    else signal.addEventListener('abort', cancel, { once: true });
    const run = () => session.prompt(request, controller, this.parent.readInvocation(request));
    const parent = readTraceContext(request);
    const operation = { name: 'tarn-code.daemon.prompt', sessionId: session.id, parent };
    // The span is opened only if the request carries a trace context. Whatever the outcome, the
    // listener is taken off the request's signal afterwards, so that a late abort no longer
    // touches this turn.
    return session
      .run(async () => (parent ? runInDaemonSpan(operation, run) : run()))
      .catch(error => {
        throw toRequestError(error);
      })
      .finally(() => signal.removeEventListener('abort', cancel));
  }

  /**
   * Throws a plain error and not a request error, because a notification gets no answer. The
   * message shows the id as the client wrote it.
   */
  cancel(sessionId: string): void {
    const session = this.sessions.get(normalizeSessionIdForLookup(sessionId));
    if (!session) throw new Error(`Session not found: ${sessionId}`);
    session.run(() => session.cancel());
  }

  setSessionMode({ sessionId, modeId, _meta }: SetSessionModeRequest): void {
    const session = this.getSession(sessionId);
    session.run(() => changeSessionMode(session, modeId, _meta));
  }

  async setSessionModel({ sessionId, modelId }: { sessionId: string; modelId: string }) {
    const session = this.getSession(sessionId);
    // The answer names the model that setModel returns, which need not be spelled like the one
    // requested.
    const chosen = await session.run(() => session.choices.setModel(modelId));
    return { _meta: { tarnModelSwitch: { modelId: chosen } } };
  }

  async setSessionConfigOption(
    request: SetSessionConfigOptionRequest,
  ): Promise<SetSessionConfigOptionResponse> {
    const session = this.getSession(request.sessionId);
    const answer = await session.run(() => changeConfigOption(session, request));
    // The options are read after the change, so they show its effects. Fields of the answer with
    // the same name take precedence.
    return { configOptions: session.choices.giveOptions(), ...answer };
  }
}

/**
 * Returns an empty object without a worktree, so that spreading it adds no metadata at all.
 */
function describeWorktree(config: Config): Pick<NewSessionResponse, '_meta'> {
  const worktree = getActiveWorktree(config);
  if (!worktree) return {};
  const { slug, worktreePath: path, worktreeBranch: branch } = worktree;
  return { _meta: { [SESSION_META_KEYS.worktree]: { slug, path, branch } } };
}

/** The library has no type for it. */
function readModelRequest(params: unknown): { sessionId: string; modelId: string } {
  // Missing text becomes an empty string here instead of an error; the lookup of the session and
  // the choice of the model then deal with it.
  return {
    sessionId: readText(params, 'sessionId') ?? '',
    modelId: readText(params, 'modelId') ?? '',
  };
}

const logger = createDebugLogger('ACP');
