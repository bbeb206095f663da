/** The messages of the realtime recogniser: it turns each stretch of speech into an item of text. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { deriveWebSocketBase } from '../streams/webSocketBase.ts';
import type { CreateRecognition, RecognitionEvent } from './recognitionProtocol.ts';

export const createRealtimeRecognition: CreateRecognition = config => {
  const { baseUrl, model, language, keytermsContext } = config;
  const items = new Map<string, string>();
  const getText = () => [...items.values()].filter(Boolean).join(' ').trim();
  let isCommitted = false;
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
        case 'conversation.item.input_audio_transcription.delta':
          items.set(id, `${items.get(id) ?? ''}${String(message['delta'] ?? '')}`);
          return { type: 'interim', text: getText() };
        case 'conversation.item.input_audio_transcription.completed':
          items.set(id, String(message['transcript'] ?? '').trim());
          return { type: isCommitted ? 'finished' : 'interim', text: getText() };
        case 'error': {
          const error = isRecord(message['error']) ? message['error'] : {};
          // All that was said has become text before the end.
          if (isCommitted && error['code'] === 'input_audio_buffer_commit_empty') {
            return { type: 'finished', text: getText() };
          }
          return { type: 'failed', message: String(error['message'] ?? 'The service failed.') };
        }
        default:
          return undefined;
      }
    },
  };
};
