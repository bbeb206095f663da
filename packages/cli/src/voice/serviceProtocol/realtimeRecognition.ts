/** The messages of the realtime recogniser: it turns each stretch of speech into an item of text. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { deriveWebSocketBase } from '../streams/webSocketBase.ts';
import type { CreateRecognition, RecognitionEvent } from './recognitionProtocol.ts';

export const createRealtimeRecognition: CreateRecognition = config => {
  const { baseUrl, model, language, keytermsContext } = config;
  const items = new Map<string, string>();
  /** Stretches whose text is still to come. */
  const open = new Set<string>();
  const getText = () => [...items.values()].filter(Boolean).join(' ').trim();
  let isCommitted = false;
  /** Some services announce each stretch. Then the last one is known only after the end. */
  let announces = false;
  let isLastKnown = false;
  const tell = (): RecognitionEvent => {
    const isWhole = isCommitted && open.size === 0 && (isLastKnown || !announces);
    return { type: isWhole ? 'finished' : 'interim', text: getText() };
  };
  return {
    url: `${deriveWebSocketBase(baseUrl)}/api-ws/v1/realtime?model=${encodeURIComponent(model)}`,
    greeting: JSON.stringify({
      type: 'session.update',
      session: {
        input_audio_format: 'pcm16',
        sample_rate: 16_000,
        input_audio_transcription: {
          model,
          ...(language && { language }),
          ...(keytermsContext && { prompt: keytermsContext }),
        },
      },
    }),
    frameAudio: audio =>
      JSON.stringify({
        type: 'input_audio_buffer.append',
        audio: Buffer.from(audio.buffer, audio.byteOffset, audio.length).toString('base64'),
      }),
    farewell() {
      isCommitted = true;
      return JSON.stringify({ type: 'input_audio_buffer.commit' });
    },
    read(message): RecognitionEvent | undefined {
      if (!isRecord(message)) return undefined;
      const id = String(message['item_id'] ?? '');
      switch (message['type']) {
        case 'session.updated':
          return { type: 'started' };
        case 'input_audio_buffer.committed':
          open.add(id);
          items.set(id, items.get(id) ?? '');
          announces = true;
          isLastKnown = isCommitted;
          return undefined;
        case 'conversation.item.input_audio_transcription.delta':
          open.add(id);
          items.set(id, `${items.get(id) ?? ''}${String(message['delta'] ?? '')}`);
          return { type: 'interim', text: getText() };
        case 'conversation.item.input_audio_transcription.completed':
          items.set(id, String(message['transcript'] ?? '').trim());
          open.delete(id);
          return tell();
        case 'conversation.item.input_audio_transcription.failed':
          open.delete(id);
          return tell();
        case 'error': {
          const error = isRecord(message['error']) ? message['error'] : {};
          // The service had taken all of it before the end.
          if (isCommitted && error['code'] === 'input_audio_buffer_commit_empty') {
            isLastKnown = true;
            return tell();
          }
          return { type: 'failed', message: String(error['message'] ?? 'The service failed.') };
        }
        default:
          return undefined;
      }
    },
  };
};
