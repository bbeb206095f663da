/** Stands in for the companion program with its microphone and speaker. It misbehaves on request. */
import { once } from 'node:events';
import { WebSocket } from 'ws';
import { Changes } from '../conditions/changes.ts';

// biome-ignore lint/suspicious/noExplicitAny: tests look into frames of many shapes.
type Frame = any;

export interface HostManners {
  /** Of the hello. */
  hello?: object;
  /** Says no hello. */
  isSilent?: boolean;
  /** Leaves pings unanswered. */
  isDeaf?: boolean;
}

/**
 * Keeps what the socket delivers in its fields and wakes waiting tests after each message and at
 * the close. `send` throws while the socket is still connecting, so wait for a first frame or for
 * the opening before using it.
 */
export class LiveHost {
  readonly socket: WebSocket;
  /** All frames of the daemon, in order. */
  readonly frames: Frame[] = [];
  /** What the speaker has got. */
  audio = Buffer.alloc(0);
  /**
   * Undefined as long as the socket has not closed.
   */
  end: { code: number; reason: string } | undefined;
  private readonly changes = new Changes();

  private constructor(socket: WebSocket, { hello, isSilent, isDeaf }: HostManners) {
    this.socket = socket;
    socket.on('open', () => {
      // Fields in `hello` win over the usual ones: `{ protocolVersion: 2 }` changes the version
      // and leaves the rest.
      if (!isSilent) this.send({ ...HELLO, ...hello });
    });
    socket.on('message', (data: Buffer, isBinary) => {
      if (isBinary) this.audio = Buffer.concat([this.audio, data]);
      else {
        const frame: Frame = JSON.parse(String(data));
        this.frames.push(frame);
        if (frame.type === 'host.ping' && !isDeaf) {
          this.send({ type: 'host.pong', pingId: frame.pingId });
        }
      }
      this.changes.changed();
    });
    // An error event without a listener would be thrown. The close that follows it is what sets
    // `end`.
    socket.on('error', () => {});
    socket.on('close', (code, reason) => {
      this.end = { code, reason: String(reason) };
      this.changes.changed();
    });
  }

  /** `url`: of the daemon, or of any server of sockets. */
  static connect(
    url: string,
    headers: Record<string, string>,
    manners: HostManners = {},
  ): LiveHost {
    // Only the first four letters are replaced, so `https` becomes `wss`.
    return new LiveHost(new WebSocket(url.replace(/^http/, 'ws'), { headers }), manners);
  }

  get status(): Frame {
    // Frames without a status may come later and don't hide the last one that had it.
    return this.frames.findLast(({ status }) => status !== undefined)?.status;
  }

  get epoch(): number {
    return this.frames.findLast(({ status }) => status !== undefined)?.epoch ?? 0;
  }

  send(frame: object): void {
    this.socket.send(JSON.stringify(frame));
  }

  act(action: string, fields: object = {}): void {
    this.send({ type: 'host.action', action, ...fields });
  }

  /** So many seconds of microphone. */
  speak(seconds = 0.1, epoch = this.epoch): void {
    // Eight bytes for the epoch, then two for each sample at 24,000 samples a second: 0.1 seconds
    // make 8 + 2 * 2,400 = 4,808 bytes. The fill of 1 keeps the samples from being zero.
    const frame = Buffer.alloc(8 + 2 * Math.round(24_000 * seconds), 1);
    frame.writeBigUInt64BE(BigInt(epoch));
    this.socket.send(frame);
  }

  until(isThere: (host: LiveHost) => unknown): Promise<unknown> {
    return this.changes.until(() => Boolean(isThere(this)), {
      describe: () =>
        `The host got: ${JSON.stringify(this.frames.slice(-4))} ${JSON.stringify(this.end)}`,
    });
  }

  untilState(state: string): Promise<unknown> {
    // Goes by the newest status, so a state that has already been replaced by another is not
    // found.
    return this.until(({ status }) => status?.state === state);
  }

  async close(): Promise<void> {
    // The close event comes only once; waiting for it after the end would hang.
    if (this.end) return;
    this.socket.terminate();
    await once(this.socket, 'close');
  }
}

export const HELLO = {
  type: 'host.hello',
  protocolVersion: 1,
  hostVersion: '1.0.0',
  bundleId: 'code.tarn.live-host',
  instanceNonce: 'host-1',
  permissions: { microphone: 'granted', accessibility: 'granted', screenRecording: 'granted' },
  selfChecks: { audioInput: true, audioOutput: true, globalShortcut: true, vuzovud: true },
};
