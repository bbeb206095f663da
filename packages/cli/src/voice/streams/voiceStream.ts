import type { ResolvedAddress } from '@tarn-code/core/utils/network/networkTarget';
import type { VoiceStreamConfig } from '../transcriptionConfig.ts';

export interface VoiceStreamCallbacks {
  /** All that has been recognised so far. */
  onInterim?: (text: string) => void;
  /** Ends an open stream. */
  onError?: (error: Error) => void;
}

/** Takes audio while the user speaks: one channel, signed 16 bit, 16,000 samples a second. */
export interface VoiceStreamSession {
  pushAudio: (audio: Uint8Array) => void;
  /** Gives the whole text. */
  finish: () => Promise<string>;
  abort: () => void;
}

export interface VoiceStreamOptions {
  abortSignal: AbortSignal;
  /** The judged ones. Without any, a proxy on the way finds them. */
  addresses?: readonly ResolvedAddress[];
}

export type OpenVoiceStream = (
  config: VoiceStreamConfig,
  callbacks: VoiceStreamCallbacks,
  options: VoiceStreamOptions,
) => Promise<VoiceStreamSession>;
