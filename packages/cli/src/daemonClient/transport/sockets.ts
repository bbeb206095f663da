import { DaemonUnreachableError } from '../daemonClientErrors.ts';

/** That of browsers and of Node.js 22. Other programs bring one along, such as that of `ws`. */
export type SocketConstructor = new (url: string, protocols: string[]) => WebSocket;

export interface SocketRequest {
  /** Of the daemon, as for HTTP. */
  baseUrl: string;
  path: string;
  token: string | undefined;
  WebSocket: SocketConstructor | undefined;
  /** Called before the socket opens: the daemon may speak first, and at once. */
  prepare?: ((socket: WebSocket) => void) | undefined;
}

/** Completes when the socket is open. A page never learns why one is refused, so the caller asks before. */
export function openSocket(request: SocketRequest): Promise<WebSocket> {
  const { baseUrl, path, token, WebSocket, prepare } = request;
  const Socket = WebSocket ?? globalThis.WebSocket;
  if (!Socket) {
    throw new DaemonUnreachableError(
      'This version of Node.js has no WebSocket. Give the client one as `WebSocket`.',
      undefined,
    );
  }
  const socket = new Socket(baseUrl.replace(/^http/, 'ws') + path, listProtocols(token));
  socket.binaryType = 'arraybuffer';
  prepare?.(socket);
  return new Promise((resolve, reject) => {
    socket.addEventListener('open', () => resolve(socket), { once: true });
    socket.addEventListener('error', () => {}, { once: true });
    socket.addEventListener(
      'close',
      () => reject(new DaemonUnreachableError(`The daemon has refused ${path}.`, undefined)),
      { once: true },
    );
  });
}

/** Pages can set no header here. The daemon picks the first name, since a browser wants one to be picked. */
function listProtocols(token: string | undefined): string[] {
  if (!token) return [PROTOCOL];
  const bytes = String.fromCharCode(...new TextEncoder().encode(token));
  const encoded = btoa(bytes)
    .replace(/\+/g, '-')
    .replace(/\//g, '_')
    .replace(/={1,2}$/, '');
  return [PROTOCOL, `tarn-bearer.${encoded}`];
}

const PROTOCOL = 'tarn';
