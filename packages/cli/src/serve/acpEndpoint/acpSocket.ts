/*
 * Serves one WebSocket client and sorts its messages by family: browser tunnel frames, frames of
 * tool servers that the client hosts, and JSON-RPC. The first valid `initialize` creates the
 * connection, and later JSON-RPC messages go to the dispatcher. The helpers for the two other
 * families are created on their first frame and kept until the socket closes, which ends all
 * three.
 */
import { randomUUID } from 'node:crypto';
import { isRequest } from '@tarn-code/acp-bridge/transport/jsonRpcShape';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { describeAgent } from '../../config/agentDescription.ts';
import { CDP_FRAME_TYPES } from '../browser/tunnel/cdpTunnelRegistry.ts';
import { ExtensionSocket } from '../browser/tunnel/extensionSocket.ts';
import type { SocketCall } from '../routes/onSocket.ts';
import type { AcpConnection } from './acpConnection.ts';
import { ClientMcpSocket } from './clientMcpSocket.ts';
import { createSocketSink } from './frameSinks.ts';
import { errorFrame, parseInbound, RPC_CODES, resultFrame } from './jsonRpcFrames.ts';
import type { AcpMount } from './mountAcpHttp.ts';

/** One client, from its `initialize` to the end of its socket. */
export function serveAcpSocket(mount: AcpMount, { socket, request, runtime }: SocketCall): void {
  let connection: AcpConnection | undefined;
  let clientMcp: ClientMcpSocket | undefined;
  let extension: ExtensionSocket | undefined;
  // A client that stays silent is cut off after ten seconds. Because of `unref`, the timer does
  // not keep the process alive.
  const initTimer = setTimeout(
    () => socket.close(POLICY_VIOLATION, 'Expected `initialize`.'),
    INITIALIZE_MS,
  ).unref();
  const sendDirectly = (frame: object) => {
    // Work that ends late may still want to answer after the socket has begun to close; such
    // frames are dropped.
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(frame));
  };

  socket.on('message', data => {
    const raw = parseJson(String(data));
    if (isFrameOf(raw, 'cdp_')) {
      // An extension has nothing else to say, and needs no `initialize`.
      if (raw['type'] === CDP_FRAME_TYPES.register) clearTimeout(initTimer);
      // The id is used when the ExtensionSocket is created. Later frames reuse that object, even
      // if a connection has come about since.
      const id = connection?.connectionId ?? `cdp-bridge-${randomUUID()}`;
      extension ??= new ExtensionSocket(mount.daemon, runtime, id, sendDirectly);
      if (extension.take(raw)) return;
    }
    // Before `initialize` there is no client id to host servers under, so such a frame falls
    // through to the JSON-RPC parser.
    if (connection && isFrameOf(raw, 'client_mcp/')) {
      clientMcp ??= new ClientMcpSocket(runtime, connection.clientId, sendDirectly);
      void clientMcp.take(raw);
      return;
    }
    const inbound = parseInbound(raw);
    if (!inbound.ok) {
      sendDirectly(inbound.error);
      return;
    }
    const { message } = inbound;
    if (connection) {
      void mount.dispatcher.dispatch(connection, message);
      return;
    }
    // Notifications are refused here as well; having no id, they are answered with id null.
    if (!isRequest(message) || message.method !== 'initialize') {
      const error = { code: RPC_CODES.invalidRequest, message: 'Send `initialize` first' };
      sendDirectly(errorFrame(message.id ?? null, error));
      return;
    }
    clearTimeout(initTimer);
    // Set without any await in between, so the next message already finds the connection and is
    // dispatched.
    connection = mount.connect(request, true);
    connection.attach(createSocketSink(socket));
    void connection.lane.send(resultFrame(message.id, describeAgent()));
  });
  // It may close before there is a connection.
  socket.on('close', () => {
    clearTimeout(initTimer);
    connection?.destroy();
    void clientMcp?.dispose('WS closed');
    extension?.dispose();
  });
}

function isFrameOf(raw: unknown, family: string): raw is Record<string, unknown> {
  return isRecord(raw) && readText(raw, 'type')?.startsWith(family) === true;
}

const INITIALIZE_MS = 10_000;
const POLICY_VIOLATION = 1008;
