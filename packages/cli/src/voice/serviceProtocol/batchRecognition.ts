/** Speech in a chat request: any service that takes audio there can write it down. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch, expectResponse } from '@tarn-code/core/utils/network/boundedFetch';
import type { ResolvedAddress } from '@tarn-code/core/utils/network/networkTarget';
import { sanitizeVoiceErrorMessage } from '../errorRedaction.ts';
import type { VoiceTranscriptionConfig } from '../transcriptionConfig.ts';

export interface VoiceClip {
  data: Uint8Array;
  mimeType: string;
}

export interface BatchRecognitionOptions {
  config: VoiceTranscriptionConfig;
  language?: string | undefined;
  keytermsContext?: string | undefined;
  /** The judged ones. */
  addresses: readonly ResolvedAddress[];
  abortSignal?: AbortSignal | undefined;
  /** Told when audio begins to leave this machine. */
  onEgress?: (() => void) | undefined;
}

/**
 * Builds one chat request, sends it to the judged addresses and reads the transcript from the JSON
 * answer. Failures are thrown as plain errors, so describeForClient shows clients the general
 * message instead of their text.
 */
export async function transcribeViaTarnAsr(
  clip: VoiceClip,
  options: BatchRecognitionOptions,
): Promise<string> {
  const { config, addresses, abortSignal, onEgress } = options;
  // Told before the request is made, so it has been called even when the connection then fails.
  onEgress?.();
  // Without a key there is no authorization header, and an empty list of addresses is left out
  // altogether.
  const { ok, status, body } = expectResponse(
    await boundedFetch(`${config.baseUrl}/chat/completions`, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        ...(config.apiKey && { authorization: `Bearer ${config.apiKey}` }),
      },
      body: JSON.stringify(buildRequest(clip, options)),
      timeoutMs: TIMEOUT_MS,
      maxBytes: MAX_ANSWER_BYTES,
      ...(addresses.length > 0 && { addresses }),
      signal: abortSignal,
    }),
  );
  // Parsed before the status is looked at, because a failure carries its reason in the body as
  // well.
  const answer = parseJson(body.toString('utf8'));
  if (!ok) {
    const reason = sanitizeVoiceErrorMessage(readFailure(answer), config.apiKey);
    // Without a reason the trim takes off the space that would trail behind the status.
    throw new Error(`The speech service answered ${status}. ${reason}`.trim());
  }
  const text = readTranscript(answer);
  // An empty string is a valid transcript, as for silence; only missing content is a failure.
  if (text === undefined) throw new Error('The speech service gave no transcript.');
  // Sizes alone are logged, not what was said.
  debugLogger.debug(`[voice] ${clip.data.length} bytes became ${text.length} characters`);
  return text.trim();
}

function buildRequest(
  { data, mimeType }: VoiceClip,
  { config, language, keytermsContext }: BatchRecognitionOptions,
) {
  // The clip may be a window into a larger buffer. Offset and length keep the rest out: 10 bytes
  // at offset 4 of 100 give those 10, not 100.
  const audio = Buffer.from(data.buffer, data.byteOffset, data.length).toString('base64');
  // Hints that are undefined or empty are filtered out below, so they leave no blank lines.
  const hints = [
    'Transcribe the recording. Answer with its words alone.',
    language && `Language: ${language}.`,
    keytermsContext && `Terms that may occur: ${keytermsContext}`,
  ];
  // A media type that AUDIO_TYPES lacks gives an undefined format, which JSON.stringify leaves
  // out. Streaming is off because the answer is parsed as one JSON document.
  return {
    model: config.model,
    stream: false,
    messages: [
      {
        role: 'user',
        content: [
          { type: 'input_audio', input_audio: { data: audio, format: AUDIO_TYPES.get(mimeType) } },
          { type: 'text', text: hints.filter(Boolean).join('\n') },
        ],
      },
    ],
  };
}

/** The media types of recordings, and what services call them. */
export const AUDIO_TYPES: ReadonlyMap<string, string> = new Map([
  ['audio/wav', 'wav'],
  ['audio/x-wav', 'wav'],
  ['audio/webm', 'webm'],
  ['audio/ogg', 'ogg'],
  ['audio/mpeg', 'mp3'],
  ['audio/mp4', 'mp4'],
  ['audio/flac', 'flac'],
]);

/** The text of an answer is one string, or comes in parts. */
function readTranscript(answer: unknown): string | undefined {
  // Every level is checked, since the answer comes from outside: a wrong shape or an empty list of
  // choices gives undefined instead of throwing.
  const choices = isRecord(answer) ? answer['choices'] : undefined;
  const [choice] = Array.isArray(choices) ? choices : [];
  const message = isRecord(choice) ? choice['message'] : undefined;
  const content = isRecord(message) ? message['content'] : undefined;
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return undefined;
  // Parts are joined without a separator: "Hello " and "world" become "Hello world". Those without
  // a text add nothing.
  return content.map(part => (isRecord(part) ? String(part['text'] ?? '') : '')).join('');
}

function readFailure(answer: unknown): string {
  const error = isRecord(answer) ? answer['error'] : undefined;
  return isRecord(error) ? String(error['message'] ?? '') : '';
}

const TIMEOUT_MS = 60_000;
const MAX_ANSWER_BYTES = 1024 * 1024;
const debugLogger = createDebugLogger('VOICE');
