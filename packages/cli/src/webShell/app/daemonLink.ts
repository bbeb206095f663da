import { DaemonClient } from '../../daemonClient/daemonClient.ts';
import { DaemonHttpError } from '../../daemonClient/daemonClientErrors.ts';
import type { DaemonCapabilities } from '../../daemonClient/transport/requests.ts';
import { Changes } from '../parts/changes.ts';
import { askOtherTabs, readToken, rememberToken } from './token.ts';

/** "locked" says that the daemon wants a token that this page doesn't have. */
export type LinkState = 'connecting' | 'locked' | 'open' | 'lost';

/** The daemon behind the page: whether it answers, and what it can do. */
export class DaemonLink extends Changes {
  state: LinkState = 'connecting';
  client: DaemonClient = createClient();
  capabilities: DaemonCapabilities = { features: [] };
  /** The daemon was updated while the page was open, and the page wasn't. */
  isOutdated = false;
  private connecting: Promise<void> | undefined;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;

  has(feature: string): boolean {
    return this.capabilities.features.includes(feature);
  }

  get workspaceCwd(): string {
    return this.capabilities.workspaceCwd ?? '';
  }

  /** Never fails: what went wrong stands in `state`, and is tried again. */
  connect(token = readToken()): Promise<void> {
    this.connecting ??= this.ask(token).finally(() => {
      this.connecting = undefined;
    });
    return this.connecting;
  }

  private async ask(token: string | undefined): Promise<void> {
    clearTimeout(this.retryTimer);
    const client = createClient(token);
    try {
      const capabilities = await client.capabilities();
      if (token) rememberToken(token);
      const version = this.capabilities['tarnCodeVersion'];
      this.isOutdated ||= version !== undefined && version !== capabilities['tarnCodeVersion'];
      this.client = this.state === 'open' || this.state === 'lost' ? this.client : client;
      this.capabilities = capabilities;
      this.change('open');
    } catch (error) {
      if (error instanceof DaemonHttpError && error.status === 401) {
        const known = token === undefined ? await askOtherTabs() : undefined;
        return known ? this.ask(known) : this.change('locked');
      }
      this.change(this.capabilities.features.length > 0 ? 'lost' : 'connecting');
      this.retryTimer = setTimeout(() => void this.connect(token), RETRY_MS);
    }
  }

  private change(state: LinkState): void {
    this.state = state;
    this.announce();
  }
}

/** The daemon opens windows only for those who sit in front of it. */
export function isAtThisMachine(): boolean {
  return ['localhost', '127.0.0.1', '[::1]'].includes(location.hostname);
}

function createClient(token?: string): DaemonClient {
  return new DaemonClient({ baseUrl: location.origin, token, fetch: fetchToTheEnd });
}

/** What is sent while the page is left arrives all the same. */
function fetchToTheEnd(url: string, request: RequestInit): Promise<Response> {
  return fetch(url, isLeaving ? { ...request, keepalive: true } : request);
}

let isLeaving = false;
addEventListener('pagehide', () => {
  isLeaving = true;
});
addEventListener('pageshow', () => {
  isLeaving = false;
});

const RETRY_MS = 2_000;
