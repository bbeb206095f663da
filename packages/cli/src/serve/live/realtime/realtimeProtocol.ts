/** The messages of the voice model: the one place that knows how they are written. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';

/** Samples in a second, in both directions. */
export const REALTIME_SAMPLE_RATE = 24_000;
export const DELEGATE_FUNCTION = 'delegate';

export const toModel = {
  configure: (voice: string, instructions: string) => ({
    type: 'session.update',
    session: {
      modalities: ['text', 'audio'],
      voice,
      instructions,
      input_audio_format: 'pcm16',
      output_audio_format: 'pcm16',
      sample_rate: REALTIME_SAMPLE_RATE,
      input_audio_transcription: {},
      // The model notices by itself when the user begins and ends, and then answers.
      turn_detection: { type: 'server_vad' },
      tools: [DELEGATE_TOOL],
    },
  }),
  audio: (pcm16: Uint8Array) => ({
    type: 'input_audio_buffer.append',
    audio: Buffer.from(pcm16.buffer, pcm16.byteOffset, pcm16.length).toString('base64'),
  }),
  /** Something that the user has not said, and that the next answer takes into account. */
  note: (text: string) => ({
    type: 'conversation.item.create',
    item: { type: 'message', role: 'system', content: [{ type: 'input_text', text }] },
  }),
  functionResult: (callId: string, output: string) => ({
    type: 'conversation.item.create',
    item: { type: 'function_call_output', call_id: callId, output },
  }),
  answer: () => ({ type: 'response.create' }),
  interrupt: () => ({ type: 'response.cancel' }),
};

const DELEGATE_TOOL = {
  type: 'function',
  name: DELEGATE_FUNCTION,
  description:
    "Hands work to the agent on the user's machine, which knows their projects, files, screen and running tasks. Use it for all that needs more than talking.",
  parameters: {
    type: 'object',
    properties: {
      request: { type: 'string', description: 'What the user wants, complete and in their words.' },
    },
    required: ['request'],
  },
};

export type ModelMessage =
  | { type: 'ready' | 'speech_started' | 'speech_stopped' | 'unknown' }
  | { type: 'committed'; itemId: string }
  | { type: 'response_created'; responseId: string }
  | { type: 'audio'; responseId: string; delta: unknown }
  | { type: 'caption'; responseId: string; source: CaptionSource; text: string; isFinal: boolean }
  | { type: 'response_done'; responseId: string; status: string; problem: string | undefined }
  | { type: 'heard'; itemId: string; transcript: string }
  | { type: 'function_call'; responseId: string; callId: string; name: string; request: string }
  | { type: 'error'; code: string; message: string };

/** What the model says as text, or the text of what it speaks. */
export type CaptionSource = 'text' | 'audio_transcript';

/** Nothing for what is no message at all. */
export function readModelMessage(text: string): ModelMessage | undefined {
  const message = parseJson(text);
  const type = readText(message, 'type');
  if (!isRecord(message) || type === undefined) return undefined;
  const itemId = readText(message, 'item_id') ?? '';
  const response = message['response'];
  const responseId = readText(message, 'response_id') ?? readText(response, 'id') ?? '';
  const caption = (source: CaptionSource, name: string) => ({
    type: 'caption' as const,
    responseId,
    source,
    text: readText(message, name) ?? '',
    isFinal: name !== 'delta',
  });
  switch (type) {
    case 'session.updated':
      return { type: 'ready' };
    case 'input_audio_buffer.speech_started':
      return { type: 'speech_started' };
    case 'input_audio_buffer.speech_stopped':
      return { type: 'speech_stopped' };
    case 'input_audio_buffer.committed':
      return { type: 'committed', itemId };
    case 'response.created':
      return { type: 'response_created', responseId };
    case 'response.audio.delta':
      return { type: 'audio', responseId, delta: message['delta'] };
    case 'response.audio_transcript.delta':
      return caption('audio_transcript', 'delta');
    case 'response.audio_transcript.done':
      return caption('audio_transcript', 'transcript');
    case 'response.text.delta':
      return caption('text', 'delta');
    case 'response.text.done':
      return caption('text', 'text');
    case 'response.done': {
      const status = readText(response, 'status') ?? 'completed';
      const error = readMember(readMember(response, 'status_details'), 'error');
      return { type: 'response_done', responseId, status, problem: readText(error, 'message') };
    }
    case 'conversation.item.input_audio_transcription.completed':
      return { type: 'heard', itemId, transcript: readText(message, 'transcript') ?? '' };
    case 'conversation.item.input_audio_transcription.failed':
      return { type: 'heard', itemId, transcript: '' };
    case 'response.function_call_arguments.done': {
      const request = readText(parseJson(readText(message, 'arguments') ?? ''), 'request') ?? '';
      const callId = readText(message, 'call_id') ?? '';
      const name = readText(message, 'name') ?? '';
      return { type: 'function_call', responseId, callId, name, request };
    }
    case 'error': {
      const code = readText(message['error'], 'code') ?? '';
      return { type: 'error', code, message: readText(message['error'], 'message') ?? '' };
    }
    default:
      return { type: 'unknown' };
  }
}
