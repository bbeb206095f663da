/**
 * A dictation over a WebSocket: the client sends sound, and gets the text while it speaks. What a speech
 * service says about a failure stays here, since the client may be somebody else's.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { WebSocket } from 'ws';
import { type DaemonVoiceContext, toResolverArguments } from '../../voice/daemonVoiceContext.ts';
import { describeForClient } from '../../voice/errorRedaction.ts';
import { openDictation } from '../../voice/openDictation.ts';
import type { VoiceStreamSession } from '../../voice/streams/voiceStream.ts';
import { readVoiceModel } from '../../voice/voiceModels.ts';
import { type VoiceLease, voiceLeaseCloseReason } from './voiceLeaseCoordinator.ts';

export interface VoiceConnectionOptions {
  socket: WebSocket;
  lease: VoiceLease;
  loadContext: () => DaemonVoiceContext;
  log: (line: string) => void;
}

export function serveDictation(options: VoiceConnectionOptions): void {
  new VoiceConnection(options).listen();
}

class VoiceConnection {
  private state: 'idle' | 'active' | 'finalizing' | 'closed' = 'idle';
  private readonly options: VoiceConnectionOptions;
  private readonly operations = new AbortController();
  private session: Promise<VoiceStreamSession> | undefined;
  /** One frame after the other: no sound overtakes the word to stop. */
  private chain: Promise<void> = Promise.resolve();
  private queuedBytes = 0;
  private limit: NodeJS.Timeout | undefined;

  constructor(options: VoiceConnectionOptions) {
    this.options = options;
  }

  listen(): void {
    const { socket, lease } = this.options;
    this.limit = setTimeout(
      () => this.close(1008, 'The dictation has lasted too long.'),
      LONGEST_CONNECTION_MS,
    );
    const revoke = () => this.close(1001, voiceLeaseCloseReason(lease.signal));
    lease.signal.addEventListener('abort', revoke, { once: true });
    socket.on('close', () => {
      lease.signal.removeEventListener('abort', revoke);
      this.cleanup();
    });
    socket.on('message', (data: Buffer, isBinary) => this.receive(data, isBinary));
  }

  private receive(data: Buffer, isBinary: boolean): void {
    const control = isBinary ? undefined : parseControl(data);
    if (control === 'abort') {
      this.options.log('voice websocket abort received');
      this.close(1000, 'aborted');
      return;
    }
    if (!isBinary && !control) return;
    const size = isBinary ? data.length : 0;
    this.queuedBytes += size;
    if (this.queuedBytes > MAX_QUEUED_AUDIO_BYTES) {
      this.fail('Queued voice audio exceeded the memory limit.');
      return;
    }
    this.chain = this.chain
      .then(() => (control ? this.obey(control) : this.hear(data)))
      .catch(error => this.report(error))
      .finally(() => {
        this.queuedBytes = Math.max(0, this.queuedBytes - size);
      });
  }

  private async obey(control: 'start' | 'stop'): Promise<void> {
    if (this.hasEnded) return;
    this.options.log(`voice websocket ${control} received`);
    if (control === 'start') await this.start();
    else await this.finalize();
  }

  private async hear(audio: Buffer): Promise<void> {
    if (this.hasEnded) return;
    const session = await this.start();
    if (this.state !== 'closed') session.pushAudio(audio);
  }

  /** The first frame of any kind begins the dictation. */
  private start(): Promise<VoiceStreamSession> {
    this.session ??= this.open();
    return this.session;
  }

  private async open(): Promise<VoiceStreamSession> {
    const context = this.options.loadContext();
    const { streaming, voiceModel, models } = context;
    const model = readVoiceModel(voiceModel, models)?.id ?? voiceModel;
    this.send({ type: 'ready', streaming, model });
    const session = await openDictation(
      toResolverArguments(context),
      {
        onInterim: text => this.send({ type: 'interim', text }),
        onError: error => this.report(error),
      },
      this.operations.signal,
    );
    if (this.state === 'closed') session.abort();
    else if (this.state === 'idle') this.state = 'active';
    return session;
  }

  private async finalize(): Promise<void> {
    this.state = 'finalizing';
    const session = await this.start();
    if (this.isClosed()) return;
    const text = await session.finish();
    if (this.isClosed()) return;
    this.send({ type: 'final', text });
    this.options.log('voice websocket finalized successfully');
    this.close(1000, 'done');
  }

  private get hasEnded(): boolean {
    return this.state === 'closed' || this.state === 'finalizing';
  }

  /** It may have happened during an `await`. */
  private isClosed(): boolean {
    return this.state === 'closed';
  }

  private report(error: unknown): void {
    if (this.isClosed()) return;
    debugLogger.debug(`[voice-ws] ${getErrorMessage(error)}`);
    this.fail(describeForClient(error));
  }

  private fail(message: string): void {
    this.send({ type: 'error', message });
    this.close(1011, 'failed');
  }

  private close(code: number, reason: string): void {
    this.cleanup();
    this.options.socket.close(code, reason);
  }

  private cleanup(): void {
    if (this.isClosed()) return;
    this.state = 'closed';
    clearTimeout(this.limit);
    this.operations.abort(new Error('Voice connection closed.'));
    this.session?.then(session => session.abort()).catch(() => {});
    this.queuedBytes = 0;
    this.options.lease.release();
  }

  private send(message: Readonly<Record<string, unknown>>): void {
    if (!this.isClosed()) this.options.socket.send(JSON.stringify(message));
  }
}

function parseControl(data: Buffer): 'start' | 'stop' | 'abort' | undefined {
  const message = parseJson(data.toString('utf8'));
  const type = isRecord(message) ? message['type'] : undefined;
  return type === 'start' || type === 'stop' || type === 'abort' ? type : undefined;
}

const MAX_QUEUED_AUDIO_BYTES = 2 * 1024 * 1024;
const LONGEST_CONNECTION_MS = 10 * 60_000;
const debugLogger = createDebugLogger('VOICE');
