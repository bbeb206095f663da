import type { ServeDaemon } from '../../app/serveDaemon.ts';
import { hostedService } from '../../services/hostedService.ts';

/** From the extension to the daemon. The daemon asks by `cdp_attach` and `cdp_command`. */
export const CDP_FRAME_TYPES = {
  register: 'cdp_register',
  attached: 'cdp_attached',
  result: 'cdp_result',
  event: 'cdp_event',
  detach: 'cdp_detach',
} as const;

export type CdpFrame = Readonly<Record<string, unknown>>;

/** An extension of the user's browser that has offered a tab. */
export interface ExtensionEndpoint {
  connectionId: string;
  send: (frame: object) => void;
  /** Whether the frame was meant for the tunnel. */
  routeInbound: (frame: CdpFrame) => boolean;
  /** May be called twice. */
  onExtensionGone?: () => void;
}

/** Keeps the one extension whose tab the agent may use: that which has offered one last. */
export class CdpTunnelRegistry {
  private active: ExtensionEndpoint | undefined;
  private readonly log: (line: string) => void;

  constructor(log: (line: string) => void) {
    this.log = log;
  }

  /** Gives what takes the offer back. */
  register(endpoint: ExtensionEndpoint): () => void {
    const { active } = this;
    if (active && active !== endpoint) {
      const [own, stale] = [endpoint, active].map(({ connectionId }) => `'${connectionId}'`);
      this.log(`/cdp tunnel — extension bridge ${own} superseded the stale ${stale}`);
      active.onExtensionGone?.();
    }
    this.active = endpoint;
    let isOver = false;
    return () => {
      if (isOver) return;
      isOver = true;
      if (this.active === endpoint) this.active = undefined;
      endpoint.onExtensionGone?.();
    };
  }

  getActive(): ExtensionEndpoint | undefined {
    return this.active;
  }

  hasActive(): boolean {
    return this.active !== undefined;
  }

  /** Frames of other clients are no answers of the tab. */
  routeInbound(frame: CdpFrame, connectionId: string): boolean {
    return this.active?.connectionId === connectionId && this.active.routeInbound(frame);
  }
}

/** There is one tab for all workspaces. */
export const cdpTunnel = hostedService(
  'browser tunnel',
  ({ log }: ServeDaemon) => new CdpTunnelRegistry(line => log.info(line)),
);
