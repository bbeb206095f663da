/** One connection to the gateway, and what the next one needs to go on where it ended. */
import type { CursorStore } from '@tarn-code/channel-base/state/cursorStore';
import { normalizeError } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { openWebSocket } from '@tarn-code/core/utils/network/openWebSocket';
import type { WebSocket } from 'ws';
import { OpCode } from './platform.ts';

/** Up to where the bot has heard the platform. */
export interface GatewayCursor {
  sessionId: string;
  seq: number;
}

export interface GatewayOptions {
  intents: number;
  /** On the disk, so that a new start hears what was said meanwhile. */
  cursor: CursorStore<GatewayCursor>;
  getToken: () => Promise<string>;
  onReady: () => void;
  onEvent: (type: string, data: Readonly<Record<string, unknown>>, eventId: string) => void;
  log: (text: string) => void;
}

export class GatewaySession {
  private readonly options: GatewayOptions;
  private position: GatewayCursor;

  constructor(options: GatewayOptions) {
    this.options = options;
    this.position = options.cursor.read() ?? NO_SESSION;
  }

  /** Ends when the connection does; fails when it never stood. */
  async run(url: string, signal: AbortSignal): Promise<void> {
    const socket = await openWebSocket(url, { signal, timeoutMs: HANDSHAKE_MS });
    let heartbeat: Heartbeat | undefined;
    let isReady = false;
    await new Promise<void>((resolve, reject) => {
      // On a dead line the end would be reported half a minute later.
      const leave = (reason: string) => {
        clearTimeout(greeting);
        heartbeat?.stop();
        socket.terminate();
        if (isReady) resolve();
        else reject(new Error(`The QQ gateway ${reason}.`));
      };
      const greeting = setTimeout(leave, HANDSHAKE_MS, 'does not answer').unref();
      socket.on('close', code => {
        // It did not want to go on with the earlier session.
        if (!isReady && code >= 4000) this.forget();
        leave(`has closed the connection (${code})`);
      });
      const take = (frame: unknown) => {
        const content = readMember(frame, 'd');
        switch (readMember(frame, 'op')) {
          case OpCode.HELLO: {
            const interval = Number(readMember(content, 'heartbeat_interval')) || 40_000;
            heartbeat?.stop();
            heartbeat = this.startHeartbeat(socket, interval, leave);
            this.sendIdentify(socket).catch(error => leave(normalizeError(error).message));
            return;
          }
          case OpCode.HEARTBEAT_ACK:
            return heartbeat?.acknowledge();
          case OpCode.RECONNECT:
            return leave('wants a new connection');
          case OpCode.INVALID_SESSION:
            this.forget();
            return leave('has forgotten the session');
          case OpCode.DISPATCH: {
            const type = readText(frame, 't') ?? '';
            this.dispatch(type, frame, content);
            if (type !== 'READY' && type !== 'RESUMED') return;
            isReady = true;
            clearTimeout(greeting);
            this.options.onReady();
          }
        }
      };
      socket.on('message', data => {
        try {
          take(parseJson(String(data)));
        } catch (error) {
          // Where the event can't be written down, it has to come again.
          this.options.log(`an event could not be taken: ${normalizeError(error).message}`);
          leave('is left');
        }
      });
    });
  }

  private dispatch(type: string, frame: unknown, content: unknown): void {
    const data = isRecord(content) ? content : {};
    if (type !== 'READY') this.options.onEvent(type, data, readText(frame, 'id') ?? '');
    const sessionId =
      type === 'READY' ? (readText(data, 'session_id') ?? '') : this.position.sessionId;
    this.moveTo({ sessionId, seq: Number(readMember(frame, 's')) || this.position.seq });
  }

  private moveTo(position: GatewayCursor): void {
    this.options.cursor.write(position);
    this.position = position;
  }

  private forget(): void {
    this.position = NO_SESSION;
    try {
      this.options.cursor.write(NO_SESSION);
    } catch {
      // Then the next start is told once more that there is no such session.
    }
  }

  private async sendIdentify(socket: WebSocket): Promise<void> {
    const { getToken, intents, log } = this.options;
    const token = `QQBot ${await getToken()}`;
    const { sessionId, seq } = this.position;
    if (sessionId) {
      log(`Sending RESUME (session: ${sessionId})`);
      send(socket, OpCode.RESUME, { token, session_id: sessionId, seq });
    } else {
      send(socket, OpCode.IDENTIFY, { token, intents, shard: [0, 1], properties: {} });
    }
  }

  private startHeartbeat(
    socket: WebSocket,
    interval: number,
    leave: (reason: string) => void,
  ): Heartbeat {
    let lastHeartbeatAck = Date.now();
    const timer = setInterval(() => {
      if (socket.readyState !== socket.OPEN) return;
      const elapsed = Date.now() - lastHeartbeatAck;
      if (elapsed <= interval * 2) {
        send(socket, OpCode.HEARTBEAT, this.position.seq);
        return;
      }
      this.options.log(`Heartbeat ACK timeout (${elapsed}ms), forcing reconnect`);
      socket.close(4001);
      leave('does not answer any more');
    }, interval).unref();
    return {
      stop: () => clearInterval(timer),
      acknowledge() {
        lastHeartbeatAck = Date.now();
      },
    };
  }
}

interface Heartbeat {
  stop: () => void;
  acknowledge: () => void;
}

function send(socket: WebSocket, op: number, d: unknown): void {
  socket.send(JSON.stringify({ op, d }));
}

/** Of what was stored. */
export function readGatewayCursor(stored: unknown): GatewayCursor | undefined {
  const sessionId = readText(stored, 'sessionId');
  const seq = readMember(stored, 'seq');
  return sessionId !== undefined && typeof seq === 'number' ? { sessionId, seq } : undefined;
}

const NO_SESSION: GatewayCursor = { sessionId: '', seq: 0 };
const HANDSHAKE_MS = 15_000;
