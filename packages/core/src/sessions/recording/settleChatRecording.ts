import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ChatRecordingService } from './chatRecordingService.ts';

export interface RecordedSession {
  getChatRecordingService(): Pick<ChatRecordingService, 'finalize' | 'flush'> | undefined;
  closeSessionWriter(): Promise<void>;
}

/**
 * Waits until everything said so far is on the disk; with `finalize` also gives the session free.
 * Never fails: the recorder has told its listeners of the failure.
 */
export async function settleChatRecording(
  config: RecordedSession,
  { finalize = false }: { finalize?: boolean } = {},
): Promise<void> {
  const recorder = config.getChatRecordingService();
  try {
    if (finalize) recorder?.finalize();
    await recorder?.flush();
  } catch (error) {
    logger.debug('The recording is not complete:', error);
  }
  if (!finalize) return;
  try {
    await config.closeSessionWriter();
  } catch (error) {
    logger.warn('The session could not be closed:', error);
  }
}

const logger = createDebugLogger('CHAT_RECORDING');
