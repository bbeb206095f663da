/*
 * Connects the chats of a service to one agent process and keeps a record for each session opened
 * through it. Calls go out through `request`, which turns a closed channel into the end of the
 * bridge. Notifications come back through `receive`, which hands them to the answers of their
 * session, while questions of the agent go to the permission requests and their events are passed
 * on. The map of sessions is the shared state: what belongs to a session that isn't in it is
 * dropped or refused. After its end a bridge takes no new agent, so a restart needs a new one from
 * `start`.
 */
import { EventEmitter } from 'node:events';
import { AgentRequestError } from '@tarn-code/acp-bridge/errors/agentRequestError';
import { BridgeChannelClosedError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { AgentChild, AgentChildOptions } from '@tarn-code/acp-bridge/process/agentChild';
import { sessionSourceRequestMeta } from '@tarn-code/acp-bridge/protocol/acpMeta';
import { EVENT_LOOP_STALL_PATTERN } from '@tarn-code/acp-bridge/protocol/eventLoopStall';
import {
  NOTIFY_METHODS,
  PROMPT_CANCEL_METHOD,
  SERVE_CONTROL_EXT_METHODS,
  TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { CLIENT_MCP_CONFIG_FLAG, DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { SESSION_BTW_TIMEOUT_MS } from '@tarn-code/acp-bridge/timeouts/agentTimeouts';
import { CHAT_SOURCE_TYPE } from '@tarn-code/core/sessions/worksForChat';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import {
  CHANNEL_LOOP_MCP_SERVER_NAME,
  type ChannelLoopMcpServer,
} from '../../loops/loopMcpServer.ts';
import {
  type AgentCommand,
  type BtwAnswer,
  type ChannelBridge,
  type ChannelBridgeEvents,
  isHeldSessionCode,
  isLostSessionCode,
  type PermissionResponse,
  type PromptAnswer,
  type PromptOptions,
  SessionGoneError,
  SessionHeldError,
  SessionLostError,
  type SessionOptions,
} from '../channelBridge.ts';
import { normalizePromptImages } from '../promptImages.ts';
import { SessionAnswers } from '../sessionAnswers.ts';
import { PermissionRequests } from './permissionRequests.ts';

/** What the bridge wants to hear of its agent. */
export type AcpBridgeClient = Required<
  Pick<AgentChildOptions, 'handlers' | 'onNotification' | 'onDiagnosticLine'>
>;

/** One agent process for all chats of a service. */
export class AcpBridge extends EventEmitter<ChannelBridgeEvents> implements ChannelBridge {
  /**
   * Unset until `start` has its agent, and again after `end`. `request` treats both as a closed
   * channel.
   */
  private agent: AgentChild | undefined;
  private loopServer: ChannelLoopMcpServer | undefined;
  /**
   * One registration that all sessions wait for. It is cleared when it fails, so that the next
   * session tries again.
   */
  private loopOffer: Promise<void> | undefined;
  private isStopping = false;
  private readonly earlierAgentEndsAt = Date.now() + EARLIER_AGENT_MS;
  /**
   * An entry is replaced, not reused, when its session is opened again. Code that waits in between
   * must therefore compare the entry itself and not just the id.
   */
  private readonly sessions = new Map<string, BridgeSession>();
  private readonly permissions = new PermissionRequests({
    onRequest: event => {
      // What was said so far stands before the question.
      this.sessions.get(event.sessionId)?.answers.take();
      this.emit('responseBoundary', event.sessionId);
      this.emit('permissionRequest', event);
    },
    onResolved: event => this.emit('permissionResolved', event),
  });

  /**
   * The bridge has to exist before its agent, because the handlers refer to it and may be called
   * while the agent still starts.
   */
  static async start(
    startAgent: (client: AcpBridgeClient) => Promise<AgentChild>,
  ): Promise<AcpBridge> {
    const bridge = new AcpBridge();
    const agent = await startAgent({
      handlers: {
        'session/request_permission': (params, signal) => bridge.permissions.ask(params, signal),
        // Work with open items goes on. Whoever writes meanwhile has his turn afterwards.
        [TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD]: params => ({
          claimed: bridge.sessions.has(readText(params, 'sessionId') ?? ''),
          hasQueuedPrompt: false,
        }),
        [SERVE_CONTROL_EXT_METHODS.clientMcpMessage]: params => bridge.passToLoopServer(params),
      },
      onNotification: (method, params) => bridge.receive(method, params),
      onDiagnosticLine: line => bridge.killWhenStalled(line),
    });
    bridge.agent = agent;
    // A failed request may have ended the bridge already. `end` then does nothing, so chats hear
    // of it once.
    void agent.exited.then(() => bridge.end());
    return bridge;
  }

  async newSession(cwd: string, options: SessionOptions, bindingToken?: object): Promise<string> {
    // The member has been told that his task leaves the files of the project alone.
    if (options.worktree) throw new Error('Only `tarn serve` can give this task a worktree.');
    // A failed offer is logged and doesn't reject, so it can delay a session but not prevent it.
    await this.offerLoops();
    const answer = await this.request('session/new', {
      cwd,
      mcpServers: [],
      _meta: sessionSourceRequestMeta(CHAT_SOURCE_TYPE, options.sourceId),
    });
    const sessionId = readText(answer, 'sessionId') ?? '';
    await this.open(sessionId, options, bindingToken);
    return sessionId;
  }

  /**
   * Sorts the refusals of the agent for the caller. A code for a held session counts first,
   * whatever the RPC code is: -32603 with `session_writer_conflict` becomes a `SessionHeldError`.
   * Of the rest, -32002 becomes a `SessionGoneError`, and other errors pass unchanged, among them
   * the one for a stopped agent.
   */
  async loadSession(
    sessionId: string,
    cwd: string,
    options: SessionOptions,
    bindingToken?: object,
  ): Promise<string> {
    await this.offerLoops();
    const _meta = sessionSourceRequestMeta(CHAT_SOURCE_TYPE, options.sourceId);
    try {
      await this.resume({ sessionId, cwd, mcpServers: [], _meta });
    } catch (error) {
      if (!(error instanceof AgentRequestError)) throw error;
      const { message, errorKind, rpcCode } = error;
      if (isHeldSessionCode(errorKind)) throw new SessionHeldError(message, { cause: error });
      if (rpcCode !== RESOURCE_NOT_FOUND) throw error;
      throw new SessionGoneError(message, { cause: error });
    }
    // Comes after the resume, so that a refused load leaves an entry that is already there, with
    // its token, as it was.
    await this.open(sessionId, options, bindingToken);
    return sessionId;
  }

  /**
   * The text of the answer doesn't come with the response. It gathers in `answers` from the
   * updates that arrive while the request is pending, and is taken at the end. A permission
   * request takes it as well, so after a question only the words since then are returned.
   */
  async prompt(
    sessionId: string,
    text: string,
    { displayText, images = [], promptId }: PromptOptions = {},
  ): Promise<PromptAnswer> {
    const session = this.getSession(sessionId);
    // Drops what is left from before, or it would open this answer.
    session.answers.take();
    // Has to be set before the request goes out: `receive` passes it on with each update, and
    // `closeIfIdle` leaves the session alone because of it.
    session.isPrompted = true;
    try {
      const answer = await this.request('session/prompt', {
        sessionId,
        prompt: [
          { type: 'text', text },
          ...normalizePromptImages(images).map(image => ({ type: 'image', ...image })),
        ],
        _meta: {
          ...(displayText !== undefined && { [DAEMON_META_KEYS.promptDisplayText]: displayText }),
          ...(promptId !== undefined && { [DAEMON_META_KEYS.promptId]: promptId }),
        },
      });
      return { text: session.answers.take(), stopReason: readText(answer, 'stopReason') ?? '' };
    } catch (error) {
      // Only a session that was lost to another writer is given up here. After other errors it
      // stays open for the next prompt.
      if (!(error instanceof AgentRequestError) || !isLostSessionCode(error.errorKind)) throw error;
      // Closing may fail as well. That must not keep the chats from hearing `sessionDied`.
      await this.discardSession(sessionId).catch(() => {});
      this.emit('sessionDied', { sessionId, reason: error.message });
      throw new SessionLostError();
    } finally {
      session.isPrompted = false;
    }
  }

  async cancelSession(sessionId: string): Promise<boolean> {
    const answer = await this.request(PROMPT_CANCEL_METHOD, { sessionId });
    // Anything but a plain `true`, a missing member included, means that nothing was cancelled.
    return readMember(answer, 'cancelled') === true;
  }

  async btw(sessionId: string, question: string, signal?: AbortSignal): Promise<BtwAnswer> {
    if (!this.sessions.has(sessionId)) throw new Error(`Unknown ACP session ${sessionId}`);
    const found = await this.request(
      SERVE_CONTROL_EXT_METHODS.sessionBtw,
      { sessionId, question },
      { timeoutMs: SESSION_BTW_TIMEOUT_MS, ...(signal && { signal }) },
    );
    const answer = readMember(found, 'answer');
    const isValid = answer === null || typeof answer === 'string';
    // Null is a valid reply without an answer and becomes undefined below. A missing answer, or
    // one for another session, is an error.
    if (readText(found, 'sessionId') !== sessionId || !isValid) {
      throw new Error('Invalid BTW response from ACP agent');
    }
    return { sessionId, answer: answer ?? undefined };
  }

  async respondToPermission(requestId: string, response: PermissionResponse): Promise<boolean> {
    return this.permissions.respond(requestId, response);
  }

  /**
   * Without a token it discards whoever's entry there is. With one, only the entry that was opened
   * with the same object, compared by identity. An unknown session is no error, so a second call
   * does nothing.
   */
  async discardSession(sessionId: string, expectedBindingToken?: object): Promise<void> {
    const session = this.sessions.get(sessionId);
    // A newer attempt may have taken the session over.
    if (!session || (expectedBindingToken && session.bindingToken !== expectedBindingToken)) return;
    // Removed before the agent is asked, so that updates that still arrive find no session, and a
    // failed close leaves no entry behind.
    this.sessions.delete(sessionId);
    // Open questions end as cancelled, or the agent would wait for an answer about a session that
    // is being closed.
    this.permissions.cancel(sessionId);
    await this.request(SERVE_CONTROL_EXT_METHODS.sessionClose, { sessionId });
  }

  /**
   * Asks twice whether the session is idle. The flags here spare a request when work is known, and
   * `ifIdle` leaves the last word to the agent, which may have begun something that the bridge
   * hasn't heard of yet. Unlike in `discardSession`, the entry stays until the agent has answered,
   * since it may refuse.
   */
  async closeIfIdle(sessionId: string): Promise<boolean> {
    const session = this.sessions.get(sessionId);
    if (!session || session.isPrompted || session.isAtWork) return false;
    const answer = await this.request(SERVE_CONTROL_EXT_METHODS.sessionClose, {
      sessionId,
      ifIdle: true,
    });
    // Only an explicit `false` is a refusal. An answer without the member counts as closed.
    if (readMember(answer, 'closed') === false) return false;
    // The session may have been loaded again during the request. The newer entry then has to stay.
    if (this.sessions.get(sessionId) === session) this.sessions.delete(sessionId);
    return true;
  }

  registerLoopServer(server: ChannelLoopMcpServer): void {
    this.loopServer = server;
    // Nobody waits here. Sessions that are opened meanwhile wait for the same offer.
    void this.offerLoops();
  }

  getCommands(sessionId: string): readonly AgentCommand[] {
    return this.sessions.get(sessionId)?.answers.commands ?? [];
  }

  async waitForCommands(sessionId: string): Promise<void> {
    await this.sessions.get(sessionId)?.answers.waitForCommands();
  }

  async stop(): Promise<void> {
    // Set before the kill, because an offer that fails through it would otherwise be logged as a
    // fault.
    this.isStopping = true;
    await this.agent?.kill();
  }

  /** A session has only the tool servers that the agent knew before it. Without them the chat goes on. */
  private offerLoops(): Promise<void> {
    // Resolves at once when there is nothing to offer or nobody to offer it to. A later session
    // asks again, as nothing is remembered.
    if (!this.loopServer || !this.agent) return Promise.resolve();
    const request = {
      name: CHANNEL_LOOP_MCP_SERVER_NAME,
      originatorClientId: 'channel',
      config: { type: 'sdk', [CLIENT_MCP_CONFIG_FLAG]: true },
    };
    // Clears the offer for the next attempt. Both ways to fail, a skipped registration and a
    // rejected request, come through here.
    const giveUp = (text: string) => {
      this.loopOffer = undefined;
      if (!this.isStopping) writeStderrLineSafe(`[AcpBridge] ${sanitizeLogText(text, 512)}`);
    };
    // Concurrent callers share one request. A finished offer stays stored too, so further sessions
    // don't register the server again.
    this.loopOffer ??= this.agent
      .request(SERVE_CONTROL_EXT_METHODS.workspaceMcpRuntimeAdd, request, {
        timeoutMs: LOOP_SERVER_TIMEOUT_MS,
      })
      .then(
        answer => {
          if (readMember(answer, 'skipped') !== true) return;
          const reason = readText(answer, 'reason') ?? '';
          giveUp(`Channel loop MCP server registration skipped ${reason}`);
        },
        error => giveUp(`Failed to register channel loop MCP server: ${getErrorMessage(error)}`),
      );
    return this.loopOffer;
  }

  private async passToLoopServer(params: unknown): Promise<object> {
    if (!this.loopServer) throw new Error('Channel loop MCP server is not registered.');
    const server = readText(params, 'server') ?? '';
    // Messages for tool servers of other names are refused, since there is just this one on this
    // side.
    if (server !== CHANNEL_LOOP_MCP_SERVER_NAME) {
      throw new Error(`Unknown client MCP server: ${server}`);
    }
    const sessionId = readText(params, 'sessionId') ?? '';
    const answer = await this.loopServer.handleMessage(readMember(params, 'payload'), sessionId);
    // The agent refuses an answer without a payload.
    return { payload: answer ?? { jsonrpc: '2.0', id: 0, result: {} } };
  }

  /**
   * Makes the entry for a session that the agent has already opened. It is stored before the mode
   * is set, so that updates during that request are received and `discardSession` finds something
   * to close when it fails. The new token takes the session over: a discard with the token of an
   * earlier entry no longer has an effect.
   */
  private async open(
    sessionId: string,
    { approvalMode }: SessionOptions,
    bindingToken: object | undefined,
  ): Promise<void> {
    const answers = new SessionAnswers(sessionId, this);
    // Commands known from an earlier entry are carried over, so that a chat has them without a new
    // offer of the agent.
    const known = this.sessions.get(sessionId)?.answers.commands;
    if (known?.length) answers.offer(known);
    this.sessions.set(sessionId, {
      answers,
      bindingToken,
      isPrompted: false,
      isAtWork: false,
    });
    if (!approvalMode) return;
    try {
      await this.request('session/set_mode', { sessionId, modeId: approvalMode });
    } catch (error) {
      // In another mode than the one that was set for the chat it must not work.
      await this.discardSession(sessionId).catch(closeError =>
        writeStderrLineSafe(
          `[AcpBridge] Failed to close session ${sanitizeLogText(sessionId, 128)} after approval mode error: ${sanitizeLogText(getErrorMessage(closeError), 512)}`,
        ),
      );
      // The caller gets the error of the mode, not that of the close, which is only logged.
      throw error;
    }
  }

  private receive(method: string, params: unknown): void {
    // Comes before the lookup, as this message lists several sessions and needn't name one itself.
    if (method === SERVE_CONTROL_EXT_METHODS.activeWork) this.noteWork(params);
    const sessionId = readText(params, 'sessionId') ?? '';
    const session = this.sessions.get(sessionId);
    if (!session) return;
    if (method === 'session/update') {
      session.answers.follow(readMember(params, 'update'), session.isPrompted);
    } else if (method === NOTIFY_METHODS.endTurn) session.answers.endUnasked();
  }

  /**
   * Changes only the sessions in the list. With `holds: []` for one and no entry for another, the
   * first becomes idle and the second keeps its flag.
   */
  private noteWork(params: unknown): void {
    const sessions = readMember(params, 'sessions');
    for (const each of Array.isArray(sessions) ? sessions : []) {
      const holds = readMember(each, 'holds');
      const session = this.sessions.get(readText(each, 'sessionId') ?? '');
      if (session) session.isAtWork = Array.isArray(holds) && holds.length > 0;
    }
  }

  private getSession(sessionId: string): BridgeSession {
    const session = this.sessions.get(sessionId);
    if (!session) throw new Error(`Unknown ACP session ${sessionId}`);
    return session;
  }

  /**
   * The agent of a service that was killed has its sessions until it has ended, too. Later on, it is another
   * program that has the session, and waiting for that would keep the chat from its answer.
   */
  private async resume(params: object): Promise<void> {
    // Each attempt costs the agent the start of a session.
    for (let pauseMs = FIRST_RETRY_MS; ; pauseMs *= 2) {
      try {
        await this.request('session/resume', params);
        return;
      } catch (error) {
        const isOpenElsewhere =
          error instanceof AgentRequestError && error.errorKind === 'session_writer_conflict';
        // Other errors aren't repeated. The time is checked after the attempt, so even a load long
        // after the start gets one.
        if (!isOpenElsewhere || Date.now() >= this.earlierAgentEndsAt) throw error;
      }
      // The last pause is cut to end with the window. If the attempts themselves take no time and
      // the first comes right at the start, they fall at 0, 0.5, 1.5, 3.5 and 7.5 seconds, and
      // instead of waiting 8 more the last one comes at 15.
      await delay(Math.min(pauseMs, this.earlierAgentEndsAt - Date.now())).promise;
    }
  }

  /**
   * All calls for sessions go through here, so each of them notices a closed channel. Errors that
   * the agent itself answers with pass unchanged, because callers read their codes.
   */
  private async request(
    method: string,
    params: object,
    options?: Parameters<AgentChild['request']>[2],
  ): Promise<unknown> {
    try {
      if (!this.agent) throw new BridgeChannelClosedError(method);
      return await this.agent.request(method, params, options);
    } catch (error) {
      if (!(error instanceof BridgeChannelClosedError)) throw error;
      // The news of its end comes later, and a chat that writes meanwhile would reach nobody.
      this.end();
      // Chats read this. The log has the reason.
      throw new Error('The agent has stopped.');
    }
  }

  /**
   * Can be reached by a failed request and by the exit of the process. The first call unsets the
   * agent, and the guard stops the second.
   */
  private end(): void {
    if (!this.agent) return;
    this.agent = undefined;
    // Open questions are resolved before `disconnected` goes out, so listeners hear of their
    // cancellation first.
    this.permissions.cancel();
    this.sessions.clear();
    this.emit('disconnected');
  }

  /** It answers nobody. Its end brings a new one. */
  private killWhenStalled(line: string): void {
    // A line that doesn't match gives 0 and is ignored. 59,999 ms is still tolerated, 60,000 is
    // not.
    const stalledMs = Number(EVENT_LOOP_STALL_PATTERN.exec(line)?.[1] ?? 0);
    if (stalledMs < ACP_EVENT_LOOP_STALL_RESTART_MS || !this.agent) return;
    writeStderrLineSafe(
      `[AcpBridge] ACP agent event loop stalled for ${stalledMs}ms; killing child process to trigger restart`,
    );
    // The sessions aren't cleared here. That follows when `exited` resolves or a request finds the
    // channel closed.
    this.agent.killSync();
  }
}

/**
 * What the bridge knows of an open session. `isPrompted` covers the prompts sent from here,
 * `isAtWork` what the agent reports, and `closeIfIdle` needs both to be false.
 */
interface BridgeSession {
  answers: SessionAnswers;
  bindingToken: object | undefined;
  isPrompted: boolean;
  /** Something goes on in it, perhaps in the background. */
  isAtWork: boolean;
}

const RESOURCE_NOT_FOUND = -32002;
const ACP_EVENT_LOOP_STALL_RESTART_MS = 60_000;
const LOOP_SERVER_TIMEOUT_MS = 5_000;
/** So long an agent takes at most to leave, with its hooks and sessions. */
const EARLIER_AGENT_MS = 15_000;
/**
 * The first pause of `resume`, doubled after each refusal.
 */
const FIRST_RETRY_MS = 500;
