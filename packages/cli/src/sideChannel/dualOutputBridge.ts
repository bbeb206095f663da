/*
 * Mirrors selected events of a session as stream JSON into a writable that another program reads.
 * The emit methods all go through one guarded method, which drops an event once the bridge is
 * inactive and turns a throw into the end of the mirroring. A stream error, a closed stream and
 * too much unsent data clear the same flag, and nothing sets it again. Shutdown writes a last
 * `session_end` message, then ends the stream and waits a limited time for it to close.
 */
import type { Writable } from 'node:stream';
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { reportChatRecordingFailureToAdapter } from '../programOutput/createOutputAdapter.ts';
import { StreamJsonOutputAdapter } from '../programOutput/streamJsonOutputAdapter.ts';

type Adapter = StreamJsonOutputAdapter;
type Mirrored = Pick<
  Adapter,
  | 'emitToolResult'
  | 'emitPermissionRequest'
  | 'emitControlResponse'
  | 'emitControlError'
  | 'emitSystemMessage'
>;

/**
 * Lets a program watch an interactive session. Whatever goes wrong on its side only ends the
 * watching.
 */
export class DualOutputBridge implements Mirrored {
  private readonly adapter: Adapter;
  private readonly stream: Writable;
  private readonly sessionId: string;
  private readonly unsubscribeRecordingFailure: () => void;
  private active = true;
  /**
   * Shortens the wait in `close`: after an overflow the stream is destroyed by a timer of 0 ms
   * instead of 2,000, because its reader has already fallen behind.
   */
  private hasOverflowed = false;
  private shutdownPromise: Promise<void> | undefined;

  constructor(
    config: Pick<Config, 'getSessionId' | 'getModel' | 'onChatRecordingFailure'>,
    stream: Writable,
  ) {
    this.adapter = new StreamJsonOutputAdapter(config, { outputStream: stream });
    this.stream = stream;
    this.sessionId = config.getSessionId();
    this.unsubscribeRecordingFailure = config.onChatRecordingFailure(failure =>
      this.emitRecordingFailure(failure),
    );
    // Node throws an 'error' event that has no listener, which would take the session down with
    // the reader.
    stream.on('error', error => {
      log.debug('DualOutput: stream error:', error);
      this.active = false;
    });
    stream.once('close', () => {
      this.active = false;
    });
  }

  get isConnected(): boolean {
    // `destroyed` is true as soon as the stream is destroyed, while the 'close' event that clears
    // the flag follows later.
    return this.active && !this.stream.destroyed;
  }

  emitToolResult(...given: Parameters<Adapter['emitToolResult']>): void {
    this.mirror('emitToolResult', () => this.adapter.emitToolResult(...given));
  }

  emitPermissionRequest(...given: Parameters<Adapter['emitPermissionRequest']>): void {
    this.mirror('emitPermissionRequest', () => this.adapter.emitPermissionRequest(...given));
  }

  emitControlResponse(requestId: string, allowed: boolean): void {
    this.mirror('emitControlResponse', () => this.adapter.emitControlResponse(requestId, allowed));
  }

  emitControlError(requestId: string, message: string): void {
    this.mirror('emitControlError', () => this.adapter.emitControlError(requestId, message));
  }

  emitSystemMessage(subtype: string, data?: object): void {
    this.mirror('emitSystemMessage', () => this.adapter.emitSystemMessage(subtype, data));
  }

  emitRecordingFailure(failure: { sessionId: string; error: unknown }): void {
    this.mirror('recording failure output', () =>
      reportChatRecordingFailureToAdapter(this.adapter, failure),
    );
  }

  /** Done when the reader has everything, or is not worth waiting for. */
  shutdown(): Promise<void> {
    // Later calls get the first promise, so they wait for the same closing and `session_end` is
    // not written twice.
    this.shutdownPromise ??= this.close();
    return this.shutdownPromise;
  }

  private mirror(name: string, write: () => void): void {
    if (!this.active) return;
    // Checked before the write, so the backlog may pass the limit by one event.
    if (this.stream.writableLength > MAX_UNSENT_BYTES) {
      log.warn('DualOutput: the reader does not keep up, so nothing more is sent.');
      this.hasOverflowed = true;
      this.active = false;
      return;
    }
    try {
      write();
    } catch (error) {
      log.error(`DualOutput ${name} error:`, error);
      this.active = false;
    }
  }

  private async close(): Promise<void> {
    this.unsubscribeRecordingFailure();
    // Has to come before the flag is cleared, since `mirror` drops everything afterwards.
    this.emitSystemMessage('session_end', { session_id: this.sessionId });
    this.active = false;
    const { stream } = this;
    // The 'close' event may be over already, and waiting for it would then never end.
    if (stream.destroyed || stream.closed) return;
    // A reader that has stopped never lets the stream close by itself.
    const timer = setTimeout(() => stream.destroy(), this.hasOverflowed ? 0 : CLOSE_LIMIT_MS);
    await new Promise<void>(resolve => {
      stream.once('close', resolve);
      try {
        // Lets buffered data go out first. The 'close' event then follows from this or from the
        // timer's `destroy`.
        stream.end();
      } catch (error) {
        log.debug('DualOutput: stream end error during shutdown:', error);
        resolve();
      }
    });
    clearTimeout(timer);
  }
}

const MAX_UNSENT_BYTES = 8 * 1_048_576;
const CLOSE_LIMIT_MS = 2_000;
const log = createDebugLogger('DUAL_OUTPUT');
