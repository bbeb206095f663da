import type { IncomingMessage } from 'node:http';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { isRequest, type JsonRpcMessage } from '@tarn-code/acp-bridge/transport/jsonRpcShape';
import { readText } from '@tarn-code/core/utils/json/members';
import type { Request, Response } from 'express';
import { describeAgent } from '../../config/agentDescription.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import type { ServeRoutes } from '../app/serveRoutes.ts';
import { isTrustedLoopbackCaller, requestHasOperatorAuthority } from '../gates/mutationGate.ts';
import { RequestError } from '../http/requestParsing.ts';
import { onSocket } from '../routes/onSocket.ts';
import { onWorkspace, type WorkspaceCall } from '../routes/onWorkspace.ts';
import { hostedService } from '../services/hostedService.ts';
import { UntrustedWorkspaceError } from '../workspaces/untrustedWorkspace.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { AcpConnection } from './acpConnection.ts';
import { AcpDispatcher } from './acpDispatcher.ts';
import { serveAcpSocket } from './acpSocket.ts';
import { createStreamSink } from './frameSinks.ts';
import { parseInbound, resultFrame } from './jsonRpcFrames.ts';
import { DAEMON_BUDGET, FrameBudget } from './preAttachBudget.ts';

/** The clients of one workspace that speak ACP. */
export interface AcpMount {
  daemon: ServeDaemon;
  dispatcher: AcpDispatcher;
  connections: Map<string, AcpConnection>;
  connect: (request: IncomingMessage, isSocket: boolean) => AcpConnection;
}

/**
 * Editors on any machine work in the sessions of the daemon: over a WebSocket, or over HTTP, where messages
 * come as POST and leave on streams.
 */
export function mountAcpHttp(routes: ServeRoutes): void {
  const { daemon, operators } = routes;
  const budget = new FrameBudget(DAEMON_BUDGET);
  const mountOf = hostedService(
    'clients that speak ACP',
    (runtime: WorkspaceRuntime): AcpMount => {
      const dispatcher = new AcpDispatcher(daemon, runtime);
      const connections = new Map<string, AcpConnection>();
      const connect = (request: IncomingMessage, isSocket: boolean) => {
        const connection = new AcpConnection({
          isSocket,
          budget,
          fromLoopback: isTrustedLoopbackCaller(request),
          isOperator: requestHasOperatorAuthority(request, operators),
          log: line => daemon.log.warn(line),
          onLeave: (left, binding) => dispatcher.leave(left, binding),
          onEnd: ended => void connections.delete(ended.connectionId),
        });
        connections.set(connection.connectionId, connection);
        return connection;
      };
      return { daemon, dispatcher, connections, connect };
    },
    ({ connections }) => {
      for (const connection of [...connections.values()]) {
        connection.destroy('The workspace was closed.');
      }
    },
  );

  const place = { primaryPath: '/acp', servesDraining: true };
  onSocket(routes, '/acp', { primaryPath: '/acp', needsTrust: 'others' }, call =>
    serveAcpSocket(mountOf(call.runtime), call),
  );
  onWorkspace(routes, 'post', '/acp', place, call => takeMessage(mountOf(call.runtime), call));
  onWorkspace(routes, 'get', '/acp', place, ({ request, response, runtime }) =>
    openStream(mountOf(runtime), request, response),
  );
  onWorkspace(routes, 'delete', '/acp', place, ({ request, response, runtime }) => {
    requireConnection(mountOf(runtime), request).destroy('The client has ended the connection.');
    response.status(202).end();
  });
}

function takeMessage(
  mount: AcpMount,
  { request, response, runtime }: WorkspaceCall,
): object | undefined {
  const inbound = parseInbound(request.body);
  if (!inbound.ok) {
    response.status(400);
    return inbound.error;
  }
  const { message } = inbound;
  if (isRequest(message) && message.method === 'initialize') {
    const { primary, trusted, workspaceCwd } = runtime;
    if (!primary && !trusted) throw new UntrustedWorkspaceError(workspaceCwd);
    const { connectionId } = mount.connect(request, false);
    response.set('Acp-Connection-Id', connectionId);
    return resultFrame(message.id, describeAgent());
  }
  const connection = requireConnection(mount, request);
  assertSessionFits(connection, request, message);
  response.status(202).end();
  void mount.dispatcher.dispatch(connection, message);
  return undefined;
}

/** It may come before its session is the client's own, and stays empty until then. */
function openStream(mount: AcpMount, request: Request, response: Response): Promise<void> {
  if (!request.get('Accept')?.includes('text/event-stream')) {
    throw new ServeError('Streams are sent as text/event-stream. Ask for it with `Accept`.', {
      status: 406,
      code: 'not_acceptable',
    });
  }
  const connection = requireConnection(mount, request);
  const sessionId = request.get('Acp-Session-Id');
  const sink = createStreamSink(response);
  connection.attach(sink, sessionId);
  return new Promise(resolve => {
    response.once('close', () => {
      connection.detach(sink, sessionId);
      resolve();
    });
  });
}

/** Clients take 404 as the end of the connection, and begin anew. */
function requireConnection({ connections }: AcpMount, request: Request): AcpConnection {
  const id = request.get('Acp-Connection-Id');
  if (id === undefined) {
    throw new RequestError(
      '`Acp-Connection-Id` is required: it comes with the answer to `initialize`',
    );
  }
  const connection = connections.get(id);
  if (connection) return connection;
  throw new ServeError('This connection has ended. Send `initialize` again.', {
    status: 404,
    code: 'acp_connection_not_found',
  });
}

/** Clients take 409 as the end of one session, and load it again. */
function assertSessionFits(
  connection: AcpConnection,
  request: Request,
  { method, params }: JsonRpcMessage,
): void {
  const named = readText(params, 'sessionId');
  const sessionId = request.get('Acp-Session-Id');
  if (sessionId !== undefined && named !== undefined && sessionId !== named) {
    throw new RequestError('`Acp-Session-Id` names another session than the message');
  }
  const isOpening = method === 'session/load' || method === 'session/resume';
  if (named === undefined || isOpening || !connection.hasLost(named)) return;
  throw new ServeError('Events of this session were missed. Load it again.', {
    status: 409,
    code: 'session_reload_required',
    fields: { sessionId: named },
  });
}
