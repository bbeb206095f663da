/*
 * Keeps a list of listeners on the config and passes each chat recording failure to them, so that
 * a listener which throws or rejects is logged and the others are still called.
 */
import type { RecordingFailure } from '../../sessions/recording/chatRecordingService.ts';
import type { Config } from '../config.ts';
import { debugLogger } from './computedValues.ts';

export function onChatRecordingFailure(
  config: Config,
  listener: (failure: RecordingFailure) => unknown,
): () => void {
  config.chatRecordingFailureListeners.push(listener);
  return () => {
    const index = config.chatRecordingFailureListeners.indexOf(listener);
    // A second call finds -1, and `splice(-1, 1)` would remove somebody else's listener.
    if (index >= 0) config.chatRecordingFailureListeners.splice(index, 1);
  };
}

export function notifyChatRecordingFailure(config: Config, failure: RecordingFailure): void {
  // Walks a copy, because a listener that unsubscribes during the loop would make it skip the next
  // one.
  for (const listener of [...config.chatRecordingFailureListeners]) {
    try {
      Promise.resolve(listener(failure)).catch(error =>
        debugLogger.debug('Chat recording failure listener rejected:', error),
      );
    } catch (error) {
      debugLogger.debug('Chat recording failure listener threw:', error);
    }
  }
}
