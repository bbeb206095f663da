import type { ServeDaemon } from '../../app/serveDaemon.ts';
import { onSessionAdded } from '../../workspaces/sessionWatchers.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { browserAutomationServer } from './browserAutomationServer.ts';
import { CDP_FRAME_TYPES, type CdpFrame, cdpTunnel } from './cdpTunnelRegistry.ts';

/** The side of the browser's extension, which speaks on a socket of `/acp`. */
export class ExtensionSocket {
  private readonly daemon: ServeDaemon;
  private readonly runtime: WorkspaceRuntime;
  private readonly connectionId: string;
  private readonly send: (frame: object) => void;
  private unregister: (() => void) | undefined;

  constructor(
    daemon: ServeDaemon,
    runtime: WorkspaceRuntime,
    connectionId: string,
    send: (frame: object) => void,
  ) {
    this.daemon = daemon;
    this.runtime = runtime;
    this.connectionId = connectionId;
    this.send = send;
  }

  /** Whether the frame was meant for the tunnel. */
  take(frame: CdpFrame): boolean {
    const tunnel = cdpTunnel(this.daemon);
    if (frame['type'] !== CDP_FRAME_TYPES.register) {
      return tunnel.routeInbound(frame, this.connectionId);
    }
    if (!this.unregister) this.register();
    return true;
  }

  dispose(): void {
    this.unregister?.();
  }

  private register(): void {
    const { daemon, runtime, connectionId, send } = this;
    const server = browserAutomationServer(runtime);
    const offer = () => server.ensure(daemon, connectionId);
    const leave = cdpTunnel(daemon).register({ connectionId, send, routeInbound: () => false });
    const unwatch = onSessionAdded(runtime.bridge, offer);
    offer();
    this.unregister = () => {
      unwatch();
      leave();
      server.removeIfUnused(daemon, connectionId);
    };
  }
}
