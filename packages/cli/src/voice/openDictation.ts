/**
 * One way from speech to text for every kind of model: some listen while the user speaks, others get the
 * whole recording at the end.
 */
import { assertVoiceBaseUrlNetworkAllowed } from './endpointGuard.ts';
import { VoiceError } from './errorRedaction.ts';
import { isKeytermEcho } from './keyterms/keytermEcho.ts';
import { openVoiceStreamWithRetry } from './streams/openWithRetry.ts';
import type { VoiceStreamCallbacks, VoiceStreamSession } from './streams/voiceStream.ts';
import { transcribeVoiceAudio } from './transcribeClip.ts';
import { resolveVoiceStreamConfig, type VoiceResolverArguments } from './transcriptionConfig.ts';
import { isStreamingVoiceModel } from './voiceModels.ts';
import { encodeWav } from './wavClip.ts';

export async function openDictation(
  context: VoiceResolverArguments,
  callbacks: VoiceStreamCallbacks,
  signal: AbortSignal,
): Promise<VoiceStreamSession> {
  // Both branches give the same kind of session, so callers need not know which sort of model is
  // listening.
  return isStreamingVoiceModel(context.voiceModel, context.config)
    ? await openStream(context, callbacks, signal)
    : collectClip(context, signal);
}

async function openStream(
  context: VoiceResolverArguments,
  callbacks: VoiceStreamCallbacks,
  abortSignal: AbortSignal,
): Promise<VoiceStreamSession> {
  const config = resolveVoiceStreamConfig(context);
  // The address check comes before any connection, and every attempt below gets the addresses
  // judged here, so a retry goes nowhere else.
  const addresses = await assertVoiceBaseUrlNetworkAllowed(config, { signal: abortSignal });
  const open =
    config.transport === 'tarn-asr-realtime'
      ? (await import('./streams/realtimeStream.ts')).openTarnAsrRealtimeStream
      : (await import('./streams/taskStream.ts')).openVoiceStream;
  const stream = await openVoiceStreamWithRetry(
    () => open(config, callbacks, { abortSignal, addresses }),
    { abortSignal },
  );
  // Spreading copies own properties only, so the stream has to be a plain object; methods on a
  // prototype would be lost.
  return {
    ...stream,
    finish: async () => {
      const text = await stream.finish();
      // An echo ends as an empty text, just as a clip without audio does.
      return isKeytermEcho(text, config.keytermsContext) ? '' : text;
    },
  };
}

function collectClip(context: VoiceResolverArguments, signal: AbortSignal): VoiceStreamSession {
  let chunks: Uint8Array[] = [];
  let size = 0;
  return {
    pushAudio(audio) {
      size += audio.length;
      // The limit is 32,000 bytes a second for 300 seconds. The size is not set back, so each
      // later chunk that arrives fails as well.
      if (size > MAX_BATCH_AUDIO_BYTES) {
        chunks = [];
        throw new RecordingTooLongError();
      }
      // The array is kept, not copied: the caller must not write into it afterwards.
      chunks.push(audio);
    },
    async finish() {
      if (size === 0) return '';
      const clip = { data: encodeWav(Buffer.concat(chunks)), mimeType: 'audio/wav' };
      chunks = [];
      return await transcribeVoiceAudio(clip, { ...context, abortSignal: signal });
    },
    abort() {
      chunks = [];
    },
  };
}

/**
 * Being a VoiceError, it reaches clients with its own text instead of the general message.
 */
class RecordingTooLongError extends VoiceError {
  override name = 'RecordingTooLongError';
  constructor() {
    super('Recording is too long for transcription (max ~5 minutes).');
  }
}

/** Five minutes. */
export const MAX_BATCH_AUDIO_BYTES = 9_600_000;
