import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Gate, Refusal } from '../gates/gate.ts';
import { pickSocketProtocol, type UpgradeGates } from '../gates/upgradeAdmission.ts';
import { hostedService } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { describeFailure } from './bridgeErrorReply.ts';

export interface SocketRoute {
  /** What stands in the path for its parameters; nothing when it is another path. */
  match: (rawPath: string) => Record<string, string> | undefined;
  /** In place of origin and token, for programs that have none to show. */
  gate?: Gate | undefined;
  /** Throws what a route would answer. */
  admit: (request: IncomingMessage, params: Readonly<Record<string, string>>) => WorkspaceRuntime;
  open: (
    socket: WebSocket,
    request: IncomingMessage,
    runtime: WorkspaceRuntime,
    params: Readonly<Record<string, string>>,
  ) => void;
}

interface Admission {
  route: SocketRoute;
  runtime: WorkspaceRuntime;
  params: Readonly<Record<string, string>>;
}

/** All WebSockets of the daemon. They are mounted by `routes/onSocket`. */
export class SocketRoutes {
  private readonly gates: UpgradeGates;
  private readonly routes: SocketRoute[] = [];
  private readonly server = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_MESSAGE_BYTES,
    perMessageDeflate: false,
    handleProtocols: pickSocketProtocol,
  });
  /** With the listener through which each has come. */
  private readonly open = new Map<WebSocket, unknown>();
  private pulse: NodeJS.Timeout | undefined;

  constructor(gates: UpgradeGates) {
    this.gates = gates;
  }

  mount(route: SocketRoute): void {
    this.routes.push(route);
  }

  /** Answers with a socket, or as a route answers a request that it refuses. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const verdict = this.judge(request);
    if ('status' in verdict) {
      refuseUpgrade(socket, verdict);
      return;
    }
    const { route, runtime, params } = verdict;
    this.server.handleUpgrade(request, socket, head, accepted => {
      this.follow(accepted, Reflect.get(request.socket, 'server'), runtime);
      route.open(accepted, request, runtime, params);
    });
  }

  /** Tells all clients to go. */
  end(): void {
    for (const socket of this.open.keys()) endSocket(socket, 'The daemon is ending.');
  }

  /** At once, without a word: those that have come by this listener. */
  cut(listener: Server): void {
    for (const [socket, owner] of this.open) if (owner === listener) socket.terminate();
  }

  private judge(request: IncomingMessage): Refusal | Admission {
    const refusal = this.gates.host(request);
    if (refusal) return refusal;
    const [path = ''] = (request.url ?? '').split('?');
    for (const route of this.routes) {
      const params = route.match(path);
      if (!params) continue;
      const refused = route.gate
        ? route.gate(request)
        : (this.gates.origin(request) ?? this.gates.token(request));
      if (refused) return refused;
      try {
        return { route, params, runtime: route.admit(request, params) };
      } catch (error) {
        return describeFailure(error);
      }
    }
    const error = `There is no socket at ${path}`;
    return { status: 404, body: { error, code: 'route_not_found' } };
  }

  private follow(socket: WebSocket, listener: unknown, runtime: WorkspaceRuntime): void {
    const ofRuntime = runtimeSockets(runtime);
    this.open.set(socket, listener);
    ofRuntime.add(socket);
    unanswered.set(socket, 0);
    this.pulse ??= setInterval(() => this.ping(), PING_MS).unref();
    // A broken line is also closed, and that is what all listen to.
    socket.on('error', () => {});
    socket.on('pong', () => unanswered.set(socket, 0));
    socket.on('close', () => {
      ofRuntime.delete(socket);
      this.open.delete(socket);
      if (this.open.size > 0) return;
      clearInterval(this.pulse);
      this.pulse = undefined;
    });
  }

  private ping(): void {
    for (const socket of this.open.keys()) {
      const count = unanswered.get(socket) ?? 0;
      if (count >= MAX_UNANSWERED_PINGS) socket.terminate();
      else if (socket.readyState === socket.OPEN) {
        unanswered.set(socket, count + 1);
        socket.ping();
      }
    }
  }
}

/** A workspace that is restarted or removed takes its sockets along. */
const runtimeSockets = hostedService(
  'sockets',
  (_runtime: WorkspaceRuntime) => new Set<WebSocket>(),
  sockets => {
    for (const socket of sockets) endSocket(socket, 'The workspace was closed.');
  },
);

/**
 * The server has let go of the socket: nothing else hears its errors or closes a half that the caller
 * leaves open.
 */
export function refuseUpgrade(socket: Duplex, { status, body }: Refusal): void {
  const text = JSON.stringify(body);
  const head = [
    `HTTP/1.1 ${status} Refused`,
    'Connection: close',
    'Content-Type: application/json',
    `Content-Length: ${Buffer.byteLength(text)}`,
  ];
  socket.on('error', () => {});
  socket.end(`${head.join('\r\n')}\r\n\r\n${text}`, () => socket.destroy());
}

/** Whoever doesn't answer the farewell is cut off. */
function endSocket(socket: WebSocket, reason: string): void {
  socket.close(GOING_AWAY, reason);
  setTimeout(() => socket.terminate(), FAREWELL_MS).unref();
}

const unanswered = new WeakMap<WebSocket, number>();
const MAX_MESSAGE_BYTES = 32 * 1024 * 1024;
const PING_MS = 30_000;
const MAX_UNANSWERED_PINGS = 2;
const GOING_AWAY = 1001;
const FAREWELL_MS = 1_000;
