import type { VoiceStreamConfig } from '../transcriptionConfig.ts';

/** What a service tells while it listens, whatever its own messages look like. */
export type RecognitionEvent =
  | { type: 'started' }
  /** The whole text so far. */
  | { type: 'interim'; text: string }
  | { type: 'finished'; text: string }
  | { type: 'failed'; message: string };

/** One conversation with a service that listens while the user speaks. */
export interface RecognitionProtocol {
  url: string;
  /** Sent when the connection stands. */
  greeting: string;
  frameAudio(audio: Uint8Array): string | Uint8Array;
  farewell(): string;
  read(message: unknown): RecognitionEvent | undefined;
}

export type CreateRecognition = (config: VoiceStreamConfig) => RecognitionProtocol;
