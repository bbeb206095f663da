import { logEvent } from './bridgeLog.ts';
import type { BridgeConfig } from './config.ts';
import { decodeFrame, encodeFrame, type RelayFrame } from './relayFrames.ts';

const BASE_BACKOFF_MS = 1000;
const MAX_BACKOFF_MS = 60_000;
const HANDSHAKE_TIMEOUT_MS = 15_000;
const CHECK_EVERY_MS = 30_000;

/** Keeps the phone reachable for the relay, as long as the process lives. */
export class RelayConnection {
  private readonly config: BridgeConfig;
  private readonly answer: (payload: unknown) => Promise<object>;
  private backoffMs = BASE_BACKOFF_MS;
  relayConnected = false;

  constructor(config: BridgeConfig, answer: (payload: unknown) => Promise<object>) {
    this.config = config;
    this.answer = answer;
  }

  async connect(): Promise<void> {
    const { relayWs, deviceId, deviceToken } = this.config;
    const { WebSocket } = await import('ws');
    logEvent('connecting', { relay: relayWs });
    const socket = new WebSocket(relayWs, { handshakeTimeout: HANDSHAKE_TIMEOUT_MS });
    const send = (frame: RelayFrame) => {
      // An answer may be ready only after its connection has closed.
      if (socket.readyState === WebSocket.OPEN) socket.send(encodeFrame(frame));
    };

    // A phone that changes its network is never told that the old connection is dead.
    let isAlive = true;
    const checks = setInterval(() => {
      if (!isAlive) return socket.terminate();
      isAlive = false;
      if (socket.readyState === WebSocket.OPEN) socket.ping();
    }, CHECK_EVERY_MS);
    const noteLife = () => {
      isAlive = true;
    };
    socket.on('pong', noteLife);
    socket.on('message', noteLife);

    socket.on('open', () => {
      send({ t: 'auth', role: 'device', device_id: deviceId, token: deviceToken });
      this.relayConnected = true;
      this.backoffMs = BASE_BACKOFF_MS;
      logEvent('connected');
    });
    socket.on('message', data => {
      const frame = decodeFrame(String(data));
      if (frame?.t === 'ping') send({ t: 'pong' });
      if (frame?.t !== 'msg' || !frame.payload) return;
      this.answer(frame.payload).then(payload => send({ t: 'msg', payload }));
    });
    socket.on('error', error => logEvent('ws_error', { error: error.message }));
    socket.on('close', () => {
      clearInterval(checks);
      this.relayConnected = false;
      logEvent('closed_reconnecting', { backoff_ms: this.backoffMs });
      setTimeout(() => this.connect(), this.backoffMs);
      this.backoffMs = Math.min(this.backoffMs * 2, MAX_BACKOFF_MS);
    });
  }
}
