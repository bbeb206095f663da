import { keepForWindow } from '../../config/sessionState.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { RecordingFailure } from './chatRecordingService.ts';

export function onChatRecordingFailure(
  config: object,
  listener: (failure: RecordingFailure) => unknown,
): () => void {
  const listeners = listenersOf(config);
  listeners.push(listener);
  return () => {
    const index = listeners.indexOf(listener);
    if (index >= 0) listeners.splice(index, 1);
  };
}

export function notifyChatRecordingFailure(config: object, failure: RecordingFailure): void {
  for (const listener of [...listenersOf(config)]) {
    try {
      Promise.resolve(listener(failure)).catch(error =>
        debugLogger.debug('Chat recording failure listener rejected:', error),
      );
    } catch (error) {
      debugLogger.debug('Chat recording failure listener threw:', error);
    }
  }
}

const listenersOf = keepForWindow<Array<(failure: RecordingFailure) => unknown>>(() => []);
const debugLogger = createDebugLogger('CONFIG');
