/** One connection to a service that listens while the user speaks. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { answerWith } from '@tarn-code/core/utils/network/boundedFetch';
import { openWebSocket } from '@tarn-code/core/utils/network/openWebSocket';
import type { WebSocket } from 'ws';
import { sanitizeVoiceErrorMessage } from '../errorRedaction.ts';
import type { RecognitionProtocol } from '../serviceProtocol/recognitionProtocol.ts';
import type { VoiceStreamConfig } from '../transcriptionConfig.ts';
import type {
  VoiceStreamCallbacks,
  VoiceStreamOptions,
  VoiceStreamSession,
} from './voiceStream.ts';

/** What the user reads when the line breaks. */
export interface StreamTexts {
  closedBeforeStart: string;
  closedUnexpectedly: string;
}

/** Gives the session as soon as the service listens. */
export async function openRecognition(
  protocol: RecognitionProtocol,
  { apiKey }: VoiceStreamConfig,
  callbacks: VoiceStreamCallbacks,
  { abortSignal, addresses = [] }: VoiceStreamOptions,
  texts: StreamTexts,
): Promise<VoiceStreamSession> {
  const socket = await openWebSocket(protocol.url, {
    ...(apiKey && { headers: { authorization: `Bearer ${apiKey}` } }),
    ...(addresses.length > 0 && { lookup: answerWith(addresses) }),
    timeoutMs: CONNECT_TIMEOUT_MS,
    maxMessageBytes: MAX_MESSAGE_BYTES,
    signal: abortSignal,
  });
  return await new Promise<VoiceStreamSession>((resolve, reject) => {
    const stream = new RecognitionStream(socket, protocol, apiKey, {
      ready: () => resolve(stream),
      failed: error => (stream.hasStarted ? callbacks.onError?.(error) : reject(error)),
      interim: text => callbacks.onInterim?.(text),
    });
    socket.on('close', () =>
      stream.fail(
        new Error(stream.hasStarted ? texts.closedUnexpectedly : texts.closedBeforeStart),
      ),
    );
  });
}

interface StreamListener {
  ready: () => void;
  interim: (text: string) => void;
  /** Not told to this listener while `finish` waits: its caller gets it. */
  failed: (error: Error) => void;
}

/** It ends once, by its text, a failure or `abort`. What comes later is ignored. */
class RecognitionStream implements VoiceStreamSession {
  hasStarted = false;
  private end: { text: string } | { error: Error } | undefined;
  private finishing:
    | { resolve: (text: string) => void; reject: (error: Error) => void }
    | undefined;
  private timer: NodeJS.Timeout | undefined;
  private readonly socket: WebSocket;
  private readonly protocol: RecognitionProtocol;
  private readonly apiKey: string | undefined;
  private readonly listener: StreamListener;

  constructor(
    socket: WebSocket,
    protocol: RecognitionProtocol,
    apiKey: string | undefined,
    listener: StreamListener,
  ) {
    this.socket = socket;
    this.protocol = protocol;
    this.apiKey = apiKey;
    this.listener = listener;
    this.limit(CONNECT_TIMEOUT_MS, 'The speech service did not begin to listen.');
    socket.on('message', (data, isBinary) => {
      if (!isBinary) this.take(parseJson(String(data)));
    });
    socket.send(protocol.greeting);
  }

  readonly pushAudio = (audio: Uint8Array): void => {
    if (this.end || this.finishing) return;
    this.socket.send(this.protocol.frameAudio(audio));
    if (this.socket.bufferedAmount <= MAX_WAITING_BYTES) return;
    this.fail(new Error('The connection to the speech service is too slow.'));
  };

  readonly finish = async (): Promise<string> => {
    if (this.end) return this.getResult(this.end);
    this.limit(FINISH_TIMEOUT_MS, 'The speech service gave no final text.');
    return await new Promise<string>((resolve, reject) => {
      this.finishing = { resolve, reject };
      this.socket.send(this.protocol.farewell());
    });
  };

  readonly abort = (): void => {
    this.settle({ error: new Error('The dictation was cancelled.') });
    this.socket.terminate();
  };

  fail(error: Error): void {
    if (this.end) return;
    const { finishing } = this;
    this.settle({ error });
    if (!finishing) this.listener.failed(error);
  }

  private take(message: unknown): void {
    if (this.end) return;
    const event = this.protocol.read(message);
    if (!event) debugLogger.debug('[voice] a message that means nothing here');
    else if (event.type === 'interim') this.listener.interim(event.text);
    else if (event.type === 'finished') this.settle({ text: event.text });
    else if (event.type === 'failed') {
      this.fail(new Error(sanitizeVoiceErrorMessage(event.message, this.apiKey)));
    } else if (!this.hasStarted) {
      clearTimeout(this.timer);
      this.hasStarted = true;
      this.listener.ready();
    }
  }

  private settle(end: { text: string } | { error: Error }): void {
    if (this.end) return;
    this.end = end;
    clearTimeout(this.timer);
    if ('text' in end) this.finishing?.resolve(end.text);
    else this.finishing?.reject(end.error);
    this.socket.close();
  }

  private getResult(end: { text: string } | { error: Error }): string {
    if ('error' in end) throw end.error;
    return end.text;
  }

  private limit(milliseconds: number, message: string): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.fail(new Error(message)), milliseconds);
  }
}

const CONNECT_TIMEOUT_MS = 10_000;
const FINISH_TIMEOUT_MS = 15_000;
/** Audio that the line has not taken yet: a minute of it. */
const MAX_WAITING_BYTES = 2 * 1024 * 1024;
const MAX_MESSAGE_BYTES = 1024 * 1024;

const debugLogger = createDebugLogger('VOICE');
