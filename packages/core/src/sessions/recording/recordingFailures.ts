/*
 * Keeps lists of failure listeners, looked up by config object, and passes each recording failure
 * on to them. A listener that throws or rejects ends in the debug log and stops neither the
 * notifier nor the listeners after it.
 */
import { keepForWindow } from '../../config/sessionState.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';

export interface RecordingFailure {
  sessionId: string;
  error: unknown;
}

export type FailureListener = (failure: RecordingFailure) => unknown;

export function onChatRecordingFailure(config: object, listener: FailureListener): () => void {
  const listeners = listenersOf(config);
  listeners.push(listener);
  return () => {
    const index = listeners.indexOf(listener);
    // Once the listener is gone, indexOf gives -1, and splice(-1, 1) would remove the last
    // listener of somebody else.
    if (index >= 0) listeners.splice(index, 1);
  };
}

export function notifyChatRecordingFailure(config: object, failure: RecordingFailure): void {
  // Walks over a copy, because a listener that unsubscribes during its call would otherwise make
  // the loop skip its neighbour.
  for (const listener of [...listenersOf(config)]) tellOfFailure(listener, failure);
}

/** A listener that fails itself changes nothing. */
export function tellOfFailure(listener: FailureListener, failure: RecordingFailure): void {
  try {
    Promise.resolve(listener(failure)).catch(error =>
      debugLogger.debug('Chat recording failure listener rejected:', error),
    );
  } catch (error) {
    debugLogger.debug('Chat recording failure listener threw:', error);
  }
}

const listenersOf = keepForWindow<FailureListener[]>(() => []);
const debugLogger = createDebugLogger('CHAT_RECORDING');
