import type { CommitAttributionService } from '../../attribution/commitAttribution.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ChatRecordingService } from './chatRecordingService.ts';

export interface RecordedSession {
  getChatRecordingService():
    | Pick<ChatRecordingService, 'finalize' | 'flush' | 'recordAttributionSnapshot'>
    | undefined;
  getCommitAttributionService(): Pick<CommitAttributionService, 'takeUnsaved'>;
  closeSessionWriter(): Promise<void>;
}

/** Adds what waits for the end of the session, and comes before the writer is closed. */
export function finalizeRecording(config: RecordedSession): void {
  const recorder = config.getChatRecordingService();
  const attribution = recorder && config.getCommitAttributionService().takeUnsaved();
  if (attribution) recorder.recordAttributionSnapshot(attribution);
  recorder?.finalize();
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
    if (finalize) finalizeRecording(config);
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
