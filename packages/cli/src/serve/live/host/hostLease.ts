/** The line to the companion program: one at a time, and only as long as it answers. */
import { randomUUID, timingSafeEqual } from 'node:crypto';
import type { WebSocket } from 'ws';
import type { HostFailure } from './blockers.ts';
import {
  type DaemonFrame,
  type HostAction,
  type HostHello,
  type HostResult,
  type InputAudio,
  isOutputAudio,
  LIVE_HOST_BUNDLE_ID,
  LIVE_HOST_PROTOCOL_VERSION,
  MAX_HOST_TEXT_BYTES,
  parseHostMessage,
  parseInputAudio,
} from './hostFrames.ts';

export interface HostLinkTimes {
  helloTimeoutMs: number;
  heartbeatIntervalMs: number;
  heartbeatTimeoutMs: number;
}

export const DEFAULT_HOST_TIMES: HostLinkTimes = {
  helloTimeoutMs: 5_000,
  heartbeatIntervalMs: 10_000,
  heartbeatTimeoutMs: 30_000,
};

export interface HostListener {
  /** The host has said who it is and what it may do: for the first time, or anew. */
  onHello: () => void;
  onFrame: (frame: HostAction | HostResult) => void;
  onAudio: (audio: InputAudio) => void;
  onGone: (failure: HostFailure) => void;
}

interface HostLease {
  socket: WebSocket;
  lastPongAt: number;
  helloTimer: NodeJS.Timeout;
  hello?: HostHello;
  /** Of the ping that waits for its answer. */
  pingId?: string | undefined;
  heartbeatTimer?: NodeJS.Timeout;
}

export class HostLink {
  private readonly daemonInstanceNonce: string;
  private readonly times: HostLinkTimes;
  private readonly listener: HostListener;
  private lease: HostLease | undefined;
  hadConnectedHost = false;
  lastHostFailure: HostFailure | undefined;

  constructor(daemonInstanceNonce: string, times: HostLinkTimes, listener: HostListener) {
    this.daemonInstanceNonce = daemonInstanceNonce;
    this.times = times;
    this.listener = listener;
  }

  get hello(): HostHello | undefined {
    return this.lease?.hello;
  }

  /** It has said hello, and answers. */
  get isReady(): boolean {
    return this.lease?.hello !== undefined && this.isLeaseHealthy(this.lease);
  }

  /** `daemonNonce`: what the caller has read in the record by which the daemon is found. */
  attach(socket: WebSocket, daemonNonce: string | undefined): void {
    if (!isSameText(daemonNonce ?? '', this.daemonInstanceNonce)) {
      socket.close(4003, 'Invalid daemon instance nonce.');
      return;
    }
    if (this.lease && this.isLeaseHealthy(this.lease)) {
      socket.close(4009, 'A Live Host is already connected.');
      return;
    }
    this.disconnect(4008, 'Host lease expired.');
    const lease: HostLease = {
      socket,
      lastPongAt: Date.now(),
      helloTimer: setTimeout(() => {
        if (this.lease === lease) this.disconnect(4000, 'Host hello timeout.');
      }, this.times.helloTimeoutMs).unref(),
    };
    this.lease = lease;
    const leave = () => {
      if (this.lease === lease) this.detach('host_disconnected');
    };
    socket.on('close', leave);
    socket.on('error', leave);
    socket.on('message', (data: Buffer | ArrayBuffer | Buffer[], isBinary: boolean) => {
      if (this.lease !== lease) return;
      const frame = Array.isArray(data) ? Buffer.concat(data) : Buffer.from(data as Buffer);
      if (isBinary) this.takeAudio(lease, frame);
      else this.takeText(lease, frame);
    });
  }

  /** False when there is no host, or when it has stopped reading. */
  send(frame: DaemonFrame): boolean {
    const { socket } = this.lease ?? {};
    if (!socket || socket.readyState !== socket.OPEN) return false;
    if (socket.bufferedAmount > MAX_SOCKET_BUFFERED_BYTES) {
      this.disconnect(4008, 'Live Host is not consuming messages.');
      return false;
    }
    socket.send(JSON.stringify(frame));
    return true;
  }

  /** Audio is refused rather than kept: late speech is of no use. */
  sendAudio(pcm16: Uint8Array): boolean {
    const { socket } = this.lease ?? {};
    if (!isOutputAudio(pcm16) || !socket || socket.readyState !== socket.OPEN) return false;
    if (socket.bufferedAmount > MAX_SOCKET_BUFFERED_BYTES) return false;
    socket.send(pcm16, { binary: true });
    return true;
  }

  disconnect(code: number, reason: string, failure: HostFailure = 'host_disconnected'): void {
    const { lease } = this;
    if (!lease) return;
    this.detach(failure);
    lease.socket.close(code, reason);
    // One that has stopped reading doesn't answer the farewell either.
    setTimeout(() => lease.socket.terminate(), FAREWELL_MS).unref();
  }

  private detach(failure: HostFailure): void {
    const { lease } = this;
    if (!lease) return;
    this.lease = undefined;
    clearTimeout(lease.helloTimer);
    clearInterval(lease.heartbeatTimer);
    this.lastHostFailure = failure;
    this.listener.onGone(failure);
  }

  private isLeaseHealthy({ socket, lastPongAt }: HostLease): boolean {
    const isHeard = Date.now() - lastPongAt <= this.times.heartbeatTimeoutMs;
    return socket.readyState === socket.OPEN && isHeard;
  }

  private takeAudio(lease: HostLease, frame: Buffer): void {
    if (!lease.hello) {
      this.disconnect(1002, 'host.hello must precede audio.');
      return;
    }
    const audio = parseInputAudio(frame);
    if (audio) this.listener.onAudio(audio);
    else this.disconnect(1009, 'Invalid Live audio frame.');
  }

  private takeText(lease: HostLease, data: Buffer): void {
    if (data.length > MAX_HOST_TEXT_BYTES) {
      this.disconnect(1009, 'Host message is too large.');
      return;
    }
    const frame = parseHostMessage(data.toString());
    if (!frame) {
      const message = 'Invalid Live Host message.';
      this.send({ type: 'host.error', code: 'invalid_message', message });
      this.disconnect(1002, message);
    } else if (frame.type === 'host.hello') this.takeHello(lease, frame);
    else if (!lease.hello) this.disconnect(1002, 'host.hello must be the first message.');
    else if (frame.type === 'host.pong') {
      if (frame.pingId !== lease.pingId) return;
      lease.lastPongAt = Date.now();
      lease.pingId = undefined;
    } else if ('action' in frame || 'requestId' in frame) this.listener.onFrame(frame);
  }

  private takeHello(lease: HostLease, hello: HostHello): void {
    const isKnown =
      hello.protocolVersion === LIVE_HOST_PROTOCOL_VERSION &&
      hello.bundleId === LIVE_HOST_BUNDLE_ID &&
      (!lease.hello || lease.hello.instanceNonce === hello.instanceNonce);
    if (!isKnown) {
      this.disconnect(4006, 'Incompatible Live Host.', 'host_version');
      return;
    }
    lease.hello = hello;
    lease.lastPongAt = Date.now();
    this.hadConnectedHost = true;
    this.lastHostFailure = undefined;
    clearTimeout(lease.helloTimer);
    lease.heartbeatTimer ??= setInterval(
      () => this.ping(lease),
      this.times.heartbeatIntervalMs,
    ).unref();
    this.listener.onHello();
  }

  private ping(lease: HostLease): void {
    if (Date.now() - lease.lastPongAt > this.times.heartbeatTimeoutMs) {
      this.disconnect(4008, 'Live Host heartbeat timed out.');
      return;
    }
    lease.pingId = randomUUID();
    this.send({ type: 'host.ping', pingId: lease.pingId });
  }
}

function isSameText(given: string, expected: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(expected)];
  return one.length === other.length && timingSafeEqual(one, other);
}

const MAX_SOCKET_BUFFERED_BYTES = 1024 * 1024;
const FAREWELL_MS = 1_000;
