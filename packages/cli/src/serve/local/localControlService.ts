import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { ServeApplication } from '../app/createServeApp.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hashToken } from '../gates/bearerAuth.ts';
import { nameListener } from '../gates/listenerIdentity.ts';
import { createListener } from '../runner/serveListener.ts';
import { hostedService } from '../services/hostedService.ts';
import { type LanCandidate, listLanCandidates, selectLanAddress } from './lanAddress.ts';
import { buildPairedUrl } from './pairedUrl.ts';

export interface LocalControlRequest {
  /** Which of the machine's addresses, where there are several. */
  address?: string | undefined;
  /** The page that the other device shall open, within the web shell. */
  target?: string | undefined;
}

export type LocalControlStatus =
  | { enabled: false }
  | ({
      enabled: true;
      /** Opens the page on the other device, with all that it has to show. */
      url: string;
    } & LanCandidate);

interface OpenListener {
  server: Server;
  status: LocalControlStatus & { enabled: true };
  watch: NodeJS.Timeout;
}

/** Lets a device in the user's own network in, by a second listener with a secret of its own. */
export const localControlService = hostedService(
  'Local Control',
  (daemon: ServeDaemon) => new LocalControl(daemon),
  control => control.disable(),
);

export class LocalControl {
  private readonly daemon: ServeDaemon;
  private listener: OpenListener | undefined;
  private application: ServeApplication | undefined;
  /** One change at a time. */
  private lastChange: Promise<unknown> = Promise.resolve();

  constructor(daemon: ServeDaemon) {
    this.daemon = daemon;
  }

  get status(): LocalControlStatus {
    return this.listener?.status ?? { enabled: false };
  }

  /** Also when it is open already: whoever has the old code is out then. */
  enable(application: ServeApplication, request: LocalControlRequest): Promise<LocalControlStatus> {
    return this.inTurn(async () => {
      const candidate = selectLanAddress(request.address);
      this.close();
      this.application = application;
      this.listener = await this.open(application, candidate, request.target);
      return this.listener.status;
    });
  }

  disable(): Promise<void> {
    return this.inTurn(async () => this.close());
  }

  private async open(
    { app, sockets }: ServeApplication,
    candidate: LanCandidate,
    target: string | undefined,
  ): Promise<OpenListener> {
    const { options, log } = this.daemon;
    const server = await createListener(options);
    server.listen(0, candidate.address);
    await once(server, 'listening');
    const scheme = options.tlsCert === undefined ? 'http' : 'https';
    const authority = `${candidate.address}:${(server.address() as AddressInfo).port}`;
    // Only here, in the link and in the head of the other device.
    const secret = randomBytes(32).toString('base64url');
    try {
      const url = buildPairedUrl(scheme, authority, secret, target);
      const origin = `${scheme}://${authority}`;
      const secretDigest = hashToken(secret);
      // Before anything is answered: a listener without a name is taken for the daemon's own.
      nameListener(server, { kind: 'local-control', authority, origin, secretDigest });
      server.on('request', app);
      server.on('upgrade', (request, socket, head) => sockets.upgrade(request, socket, head));
      server.on('error', error => log.warn('Local Control listener failed', { error }));
      const watch = setInterval(() => this.leaveLostNetwork(), WATCH_MS).unref();
      return { server, watch, status: { enabled: true, url, ...candidate } };
    } catch (error) {
      server.close();
      throw error;
    }
  }

  /** The machine is in another network now, whose devices were never meant. */
  private leaveLostNetwork(): void {
    const { status } = this;
    if (!status.enabled) return;
    if (listLanCandidates().some(({ address }) => address === status.address)) return;
    this.daemon.log.warn(`Local Control was ended: ${status.address} has left this machine.`);
    this.close();
  }

  /** With all that the other device has open. */
  private close(): void {
    const { listener } = this;
    if (!listener) return;
    this.listener = undefined;
    clearInterval(listener.watch);
    const { server } = listener;
    server.close();
    this.application?.sockets.cut(server);
    server.closeAllConnections();
  }

  private inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const result = this.lastChange.then(change);
    this.lastChange = result.catch(() => {});
    return result;
  }
}

const WATCH_MS = 5_000;
