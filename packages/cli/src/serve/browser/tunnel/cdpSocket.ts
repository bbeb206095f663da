import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { WebSocket } from 'ws';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import type { Gate } from '../../gates/gate.ts';
import { isTrustedLoopbackCaller } from '../../gates/mutationGate.ts';
import { onSocket } from '../../routes/onSocket.ts';
import { CdpBrowserEmulator } from './cdpBrowserEmulator.ts';
import { CdpReverseLink } from './cdpReverseLink.ts';
import { type CdpFrame, cdpTunnel, type ExtensionEndpoint } from './cdpTunnelRegistry.ts';

/**
 * Where the program that drives the browser connects. It can show no token, so it has to come from this machine,
 * from no page, alone, and while the user shares a tab.
 */
export function registerCdpSocket(routes: ServeRoutes): void {
  const { daemon } = routes;
  const tunnel = cdpTunnel(daemon);
  let isTaken = false;
  const gate: Gate = request => {
    const isFromHere = isTrustedLoopbackCaller(request) && request.headers.origin === undefined;
    if (isFromHere && !isTaken && tunnel.hasActive()) return undefined;
    return { status: 403, body: { error: 'No tab is shared with this caller.', code: 'no_tab' } };
  };
  onSocket(routes, '/cdp', { primaryPath: '/cdp', form: 'daemon', gate }, ({ socket }) => {
    const endpoint = tunnel.getActive();
    if (!endpoint) {
      socket.close();
      return;
    }
    isTaken = true;
    socket.once('close', () => {
      isTaken = false;
    });
    serveCdpClient(socket, endpoint, line => daemon.log.info(line));
  });
}

function serveCdpClient(
  socket: WebSocket,
  endpoint: ExtensionEndpoint,
  log: (line: string) => void,
): void {
  const link = new CdpReverseLink({
    send: endpoint.send,
    onEvent: (method, params) => emulator.handleTabEvent(method, params),
    onDetach: () => emulator.detach(),
    log,
  });
  const emulator = new CdpBrowserEmulator({
    send: message => {
      if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(message));
    },
    attach: () => link.attach(),
    command: (id, method, params) => link.sendCommand(id, method, params),
  });
  endpoint.routeInbound = (frame: CdpFrame) => link.handleInbound(frame);
  endpoint.onExtensionGone = () => {
    link.dispose('The user shares no tab any more.');
    socket.close();
  };
  socket.on('message', data => void emulator.handleMessage(parseJson(String(data))));
  socket.once('close', () => {
    link.dispose();
    endpoint.routeInbound = () => false;
    // The tab is the user's own again: its browser shows that somebody is looking.
    endpoint.send({ type: 'cdp_detach' });
  });
}
