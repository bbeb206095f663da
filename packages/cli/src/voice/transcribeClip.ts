import type { ResolveHost } from '@tarn-code/core/utils/network/networkTarget';
import { assertVoiceBaseUrlNetworkAllowed } from './endpointGuard.ts';
import { isKeytermEcho } from './keyterms/keytermEcho.ts';
import { transcribeViaTarnAsr, type VoiceClip } from './serviceProtocol/batchRecognition.ts';
import { askTwice } from './streams/openWithRetry.ts';
import {
  getVoiceModelEntry,
  readKeytermsContext,
  readVoiceLanguage,
  resolveVoiceTranscriptionConfig,
  VoiceConfigError,
  type VoiceResolverArguments,
} from './transcriptionConfig.ts';
import { isStreamingTransport, resolveVoiceTransport } from './voiceModels.ts';

export interface TranscribeOptions extends VoiceResolverArguments {
  abortSignal?: AbortSignal | undefined;
  lookupHost?: ResolveHost | undefined;
  onEgress?: (() => void) | undefined;
}

/** Turns a whole recording into text. */
export async function transcribeVoiceAudio(
  clip: VoiceClip,
  options: TranscribeOptions,
): Promise<string> {
  const { settings, abortSignal, lookupHost, onEgress } = options;
  const config = resolveVoiceTranscriptionConfig(options);
  const addresses = await assertVoiceBaseUrlNetworkAllowed(config, {
    signal: abortSignal,
    lookupHost,
  });
  const transport = resolveVoiceTransport(getVoiceModelEntry(options));
  if (isStreamingTransport(transport)) {
    throw new VoiceConfigError(`Voice model '${config.model}' requires streaming transcription.`);
  }
  if (transport === 'unsupported') {
    throw new VoiceConfigError(
      `Voice model '${config.model}' is not a supported transcription model.`,
    );
  }
  const keytermsContext = readKeytermsContext(settings);
  const request = {
    config,
    language: readVoiceLanguage(settings),
    keytermsContext,
    addresses,
    abortSignal,
    onEgress,
  };
  // The user would have to say all of it again.
  const text = await askTwice(() => transcribeViaTarnAsr(clip, request), abortSignal);
  return isKeytermEcho(text, keytermsContext) ? '' : text;
}
