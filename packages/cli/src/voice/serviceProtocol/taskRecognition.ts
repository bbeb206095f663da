/** The messages of the service that runs each dictation as a task. */
import { randomUUID } from 'node:crypto';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { deriveWebSocketBase } from '../streams/webSocketBase.ts';
import type { CreateRecognition } from './recognitionProtocol.ts';

export const createTaskRecognition: CreateRecognition = ({ baseUrl, model, language }) => {
  const taskId = randomUUID();
  /** The sentences that no longer change, and the one that is being spoken. */
  const sentences: string[] = [];
  let current = '';
  const getText = () => [...sentences, current].filter(Boolean).join(' ').trim();
  return {
    url: `${deriveWebSocketBase(baseUrl)}/api-ws/v1/inference`,
    greeting: JSON.stringify({
      header: { action: 'run-task', task_id: taskId, streaming: 'duplex' },
      payload: {
        task_group: 'audio',
        task: 'asr',
        function: 'recognition',
        model,
        parameters: {
          format: 'pcm',
          sample_rate: 16_000,
          ...(language && { language_hints: [language] }),
        },
        input: {},
      },
    }),
    frameAudio: audio => audio,
    farewell: () =>
      JSON.stringify({
        header: { action: 'finish-task', task_id: taskId, streaming: 'duplex' },
        payload: { input: {} },
      }),
    read(message) {
      const { header, payload } = readMembers(message, ['header', 'payload']);
      switch (header['event']) {
        case 'task-started':
          return { type: 'started' };
        case 'result-generated': {
          const { sentence } = readMembers(payload['output'], ['sentence']);
          current = String(sentence['text'] ?? '');
          if (sentence['sentence_end'] === true) {
            sentences.push(current);
            current = '';
          }
          return { type: 'interim', text: getText() };
        }
        case 'task-finished':
          return { type: 'finished', text: getText() };
        case 'task-failed':
          return { type: 'failed', message: String(header['error_message'] ?? 'The task failed.') };
        default:
          return undefined;
      }
    },
  };
};

function readMembers<Key extends string>(value: unknown, keys: readonly Key[]) {
  const record = isRecord(value) ? value : {};
  return Object.fromEntries(
    keys.map(key => [key, isRecord(record[key]) ? record[key] : {}]),
  ) as Record<Key, Record<string, unknown>>;
}
