/*
 * Sorts the JSON-RPC messages of a client into answers to an agent's questions, cancellations,
 * requests and notifications, and carries them out on the bridge of one workspace. Requests and
 * notifications go by their row in the method table through `createCall`, `requireOwned` and
 * `run`, and a session that has stopped following its events is reopened on the way. Replies
 * travel back on the lane of the session or of the connection, and events come by `follow`. What
 * has to outlive a message is kept on the connection: `requests` for cancelling, `pending` for
 * open questions, `sessions` for what the client may use.
 */
import { ServeError, SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import {
  isRequest,
  isResponse,
  type JsonRpcId,
  type JsonRpcMessage,
} from '@tarn-code/acp-bridge/transport/jsonRpcShape';
import { normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { RequestError } from '../http/requestParsing.ts';
import { archiveCoordinator } from '../sessions/archiveCoordinator.ts';
import { requireRuntime } from '../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { type AcpCall, type AcpMethod, OpenedSession, type SessionCall } from './acpCall.ts';
import type { AcpConnection, PendingClientRequest } from './acpConnection.ts';
import { findAcpMethod } from './acpMethods.ts';
import { parsePermissionResponse, requireSessionId } from './acpParams.ts';
import { EventTranslator } from './eventFrames.ts';
import { errorFrame, RPC_CODES, resultFrame } from './jsonRpcFrames.ts';
import { toRpcError } from './rpcErrors.ts';
import type { SessionBinding } from './sessionBinding.ts';
import { beginSession } from './sessionMethods.ts';

/** Answers the clients of one workspace that speak ACP, by its bridge. */
export class AcpDispatcher {
  private readonly daemon: ServeDaemon;
  private readonly runtime: WorkspaceRuntime;

  constructor(daemon: ServeDaemon, runtime: WorkspaceRuntime) {
    this.daemon = daemon;
    this.runtime = runtime;
  }

  /** Never fails: whatever goes wrong is told to the client, or stands in the log. */
  async dispatch(connection: AcpConnection, message: JsonRpcMessage): Promise<void> {
    // Cancellations are picked out before `isRequest`, so one that carries an id of its own gets
    // no reply.
    if (isResponse(message)) this.takeAnswer(connection, message);
    else if (message.method === '$/cancel_request') {
      const requestId = readMember(message.params, 'requestId');
      // The map compares ids without converting them: a cancel for "7" does not reach request 7.
      // For an id that is unknown or already answered nothing happens.
      connection.requests.get(requestId as JsonRpcId)?.abort();
    } else if (isRequest(message)) await this.answer(connection, message);
    else await this.takeNotification(connection, message);
  }

  private async answer(
    connection: AcpConnection,
    { id, method, params }: JsonRpcMessage & { id: JsonRpcId; method: string },
  ): Promise<void> {
    const request = new AbortController();
    // Registered before anything is awaited, so that a cancel arriving while the handler works
    // finds the controller.
    connection.requests.set(id, request);
    let binding: SessionBinding | undefined;
    try {
      const row = findAcpMethod(method);
      if (!row) {
        const error = { code: RPC_CODES.methodNotFound, message: `Method not found: ${method}` };
        void connection.lane.send(errorFrame(id, { ...error, data: { method } }));
        return;
      }
      // Inside the `try`, so that a refusal becomes an error frame for this id. Notifications skip
      // this check.
      this.assertServing();
      const call = this.createCall(connection, params, request.signal);
      // Set before the handler runs, so its failure is answered through the session, too. When
      // `requireOwned` itself throws, `binding` is still undefined and the error goes out on the
      // connection's lane.
      if (row.kind === 'session') binding = this.requireOwned(call);
      const result = await this.run(row, call, binding);
      if (result instanceof OpenedSession) {
        // The handler has chosen the lane here. It also gets the outcome of the sending, as events
        // may follow only behind this answer.
        result.onSent(result.lane.send(resultFrame(id, result.result)));
      } else this.reply(connection, binding, resultFrame(id, result));
    } catch (error) {
      // An abort without a reason of its own throws a DOMException, so a request that was taken
      // back counts as ordinary and is logged without the error object.
      const isExpected = error instanceof ServeError || error instanceof DOMException;
      const level = isExpected ? 'info' : 'error';
      const text = `/acp dispatch error (${method}): ${getErrorMessage(error)}`;
      this.daemon.log[level](text, level === 'error' ? { error } : {});
      this.reply(connection, binding, errorFrame(id, toRpcError(error)));
    } finally {
      connection.requests.delete(id);
    }
  }

  private async takeNotification(
    connection: AcpConnection,
    { method = '', params }: JsonRpcMessage,
  ): Promise<void> {
    const row = findAcpMethod(method);
    // Without an id there is nothing to reply to, so unknown methods and those that have to be
    // requests are dropped silently.
    if (!row?.isNotification) return;
    try {
      // Nobody holds this controller, so a notification can't be cancelled.
      const call = this.createCall(connection, params, new AbortController().signal);
      await this.run(row, call, row.kind === 'session' ? this.requireOwned(call) : undefined);
    } catch (error) {
      this.daemon.log.info(`/acp notification ${method} (dropped): ${getErrorMessage(error)}`);
    }
  }

  /**
   * When the session is being followed, no `await` lies between `dispatch` and the handler, so
   * handlers start in the order in which messages are dispatched. An `await` added on this path
   * would break that.
   */
  private run(row: AcpMethod, call: AcpCall, binding: SessionBinding | undefined): unknown {
    // The cast only satisfies the union of handlers. Both callers pass a binding for rows of kind
    // 'session', so only connection handlers get a call without one.
    if (row.kind === 'connection' || !binding) return row.handle(call as SessionCall);
    const { sessionId } = binding;
    const run = () => row.handle({ ...call, binding, sessionId });
    // Nothing may wait here for a session that is there: a "cancel" could overtake its prompt.
    return binding.isFollowing ? run() : this.reopen(call, binding).then(run);
  }

  /** A workspace that is being removed takes answers and cancels, and begins nothing. */
  private assertServing(): void {
    const { registry } = this.daemon;
    const entry = registry.getManagedEntryByWorkspaceId(this.runtime.workspaceId);
    // Without a managed entry the generation guard alone decides.
    if (entry) requireRuntime(entry);
    this.runtime.generationGuard.assertOpen();
  }

  private createCall(connection: AcpConnection, params: unknown, signal: AbortSignal): AcpCall {
    const { clientId, options } = connection;
    return {
      daemon: this.daemon,
      runtime: this.runtime,
      connection,
      params: isRecord(params) ? params : {},
      context: { clientId, fromLoopback: options.fromLoopback },
      signal,
      follow: (binding, lastEventId) => this.follow(connection, binding, lastEventId),
    };
  }

  private requireOwned({ connection, params }: AcpCall): SessionBinding {
    const sessionId = requireSessionId(params);
    // Looked up in normalized form, so the keys of `sessions` have to be normalized as well. The
    // error repeats the id as the client wrote it.
    const binding = connection.sessions.get(normalizeSessionIdForLookup(sessionId));
    if (binding) return binding;
    throw new RequestError(
      `Session ${sessionId} is not owned by this connection`,
      'session_not_owned',
      { sessionId },
    );
  }

  private reply(
    connection: AcpConnection,
    binding: SessionBinding | undefined,
    frame: object,
  ): void {
    // While the handler ran, the client may have left the session, or left and bound it anew. The
    // old binding may then have a closed lane, so identity is compared, not just the id, and the
    // connection's lane takes the frame.
    const isThere = binding && connection.sessions.get(binding.sessionId) === binding;
    if (!isThere) {
      void connection.lane.send(frame);
      return;
    }
    const { bridge } = this.runtime;
    const { sessionId } = binding;
    binding.reply(
      frame,
      bridge.hasSession(sessionId) ? bridge.getSessionLastEventId(sessionId) : 0,
    );
  }

  // Sessions

  private follow(connection: AcpConnection, binding: SessionBinding, lastEventId: number): void {
    const { bridge, trusted } = this.runtime;
    const { sessionId, signal } = binding;
    // The binding may have ended before its opening answer was sent.
    if (signal.aborted) return;
    const translator = new EventTranslator(connection, sessionId, trusted);
    let events: AsyncIterable<DaemonEventEnvelope>;
    try {
      const epoch = bridge.getSessionEventEpoch(sessionId);
      events = bridge.subscribeEvents(sessionId, { signal, lastEventId, epoch });
    } catch (error) {
      // It has ended meanwhile. The next prompt opens it again.
      if (!(error instanceof SessionNotFoundError))
        connection.guard(getErrorMessage(error), sessionId);
      return;
    }
    // Not awaited, so the caller goes on while events flow. A failure makes `guard` end the whole
    // connection on a socket, but only this session over HTTP.
    binding
      .follow(events, lastEventId, event => translator.translate(event))
      .catch(error => connection.guard(getErrorMessage(error), sessionId));
  }

  /** Its client thinks that the session is open, whatever has closed it. */
  private async reopen(call: AcpCall, binding: SessionBinding): Promise<void> {
    const { sessionId } = binding;
    const { clientId } = call.context;
    const open = () => this.runtime.bridge.restoreSession('resume', { sessionId, clientId });
    // Calls that arrive during a reopening share its promise: two prompts for a closed session
    // restore it once and then run in order of arrival. It is cleared after a failure, too, so
    // that the next call tries again.
    binding.reopening ??= archiveCoordinator(this.daemon)
      .runSharedMany([sessionId], open)
      .then(session => beginSession(call, binding, session))
      .finally(() => {
        binding.reopening = undefined;
      });
    await binding.reopening;
  }

  // Questions of the agent

  /** An answer that comes too late is none. */
  private takeAnswer(connection: AcpConnection, message: JsonRpcMessage): void {
    const { id, error, result } = message;
    // Questions are filed under strings, so the ids 7 and "7" name the same one.
    const asked = connection.pending.get(String(id));
    if (!asked) return;
    const { log } = this.daemon;
    const { clientId, options } = connection;
    const { sessionId, bridgeRequestId } = asked;
    try {
      if (error) {
        connection.pending.delete(String(id));
        this.abandon(asked);
        return;
      }
      // Parsed before the entry is deleted: after a malformed answer the question is still
      // pending, and the client can answer again.
      const vote = parsePermissionResponse(result, line => log.warn(line));
      connection.pending.delete(String(id));
      const voter = { clientId, fromLoopback: options.fromLoopback };
      this.runtime.bridge.respondToSessionPermission(sessionId, bridgeRequestId, vote, voter);
    } catch (failure) {
      // The question stays open for the others.
      log.warn(`/acp vote on ${bridgeRequestId} was not taken: ${getErrorMessage(failure)}`);
      // A missing entry means that the bridge refused the vote after parsing. This client can't
      // answer any more then, so the question may have lost its last voter.
      if (!connection.pending.has(String(id))) this.abandon(asked);
    }
  }

  /** The client has left the session, whose turn goes on. */
  leave(connection: AcpConnection, { sessionId }: SessionBinding): void {
    const { bridge } = this.runtime;
    const questions = [...connection.pending].filter(([, asked]) => asked.sessionId === sessionId);
    for (const [id] of questions) connection.pending.delete(id);
    // Detached before `abandon` counts who is left, or the leaving client could itself keep the
    // question open. With two clients, the first to leave cancels nothing.
    bridge.detachClient(sessionId, connection.clientId);
    for (const [, asked] of questions) this.abandon(asked);
  }

  /** A question that nobody can answer any more would keep its agent waiting for ever. */
  private abandon({ sessionId, bridgeRequestId }: PendingClientRequest): void {
    const { bridge } = this.runtime;
    if (this.daemon.lifecycle.isSealed || !bridge.hasSession(sessionId)) return;
    const { clientCount } = bridge.getSessionSummary(sessionId);
    // Someone who is attached or subscribed may still answer.
    if (clientCount > 0 || bridge.countSubscribers(sessionId) > 0) return;
    const vote = { outcome: { outcome: 'cancelled' } };
    // Caught for each question, so that in `leave` one failure doesn't keep the remaining ones
    // from being cancelled.
    try {
      bridge.respondToSessionPermission(sessionId, bridgeRequestId, vote);
    } catch (error) {
      this.daemon.log.warn(
        `/acp question ${bridgeRequestId} stays open: ${getErrorMessage(error)}`,
      );
    }
  }
}
