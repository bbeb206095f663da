/*
 * Builds the file history of a session and ties it to the chat recording. Each snapshot that the
 * service reports is recorded with paths counted from the project root, and an addition is also
 * noted on disk at once. Snapshots of a resumed session are loaded before the service is returned,
 * while their validation goes on in the background.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { noteAddedBackups } from './addedBackups.ts';
import { FileHistoryService } from './fileHistoryService.ts';
import { countPathsFrom, type FileHistorySnapshot } from './snapshots.ts';

/** What the file history asks of a session. */
export interface RewindableSession {
  fileHistoryService: FileHistoryService | undefined;
  /** Texts for the user. */
  warnings: string[];
  getSessionId(): string;
  getFileCheckpointingEnabled(): boolean;
  getTargetDir(): string;
  getStorage(): { getProjectRoot(): string };
  getChatRecordingService():
    | {
        recordFileHistorySnapshot(snapshot: FileHistorySnapshot): unknown;
        flush(): Promise<void>;
        timesRewound: number;
      }
    | undefined;
  getResumedSessionData(): { fileHistorySnapshots?: readonly FileHistorySnapshot[] } | undefined;
}

/**
 * For the session that the config stands for, with what an earlier process recorded of it. Recorded paths
 * count from the project that the session belongs to: the worktree in which it worked may be gone.
 */
export function createFileHistoryService(config: RewindableSession): FileHistoryService {
  let hasWarned = false;
  const service = new FileHistoryService(
    config.getSessionId(),
    config.getFileCheckpointingEnabled(),
    config.getTargetDir(),
    async snapshot => {
      // The caller has to store the returned service in the config, or nothing gets recorded. A
      // service that was replaced there falls silent.
      if (config.fileHistoryService !== service) return;
      const project = config.getStorage().getProjectRoot();
      const recorder = config.getChatRecordingService();
      if (!recorder) return;
      const recorded = countPathsFrom(project, snapshot, service.workingDirectory);
      recorder.recordFileHistorySnapshot(recorded);
      if (!snapshot.isAddition) return;
      try {
        noteAddedBackups(config.getSessionId(), recorded);
      } catch (error) {
        log.warn(
          'An added backup could not be noted, so the transcript has to hold it now:',
          error,
        );
        // Awaited, so the callback does not end before the transcript is flushed. If that fails
        // too, the callback rejects.
        await recorder.flush();
      }
    },
    () => config.getChatRecordingService()?.timesRewound ?? 0,
    error => {
      // One warning for each service, however many files could not be copied.
      if (hasWarned) return;
      hasWarned = true;
      config.warnings.push(
        `Files are being changed without a copy, so /rewind can't bring them back: ${getErrorMessage(error)}`,
      );
    },
  );
  const snapshots = config.getResumedSessionData()?.fileHistorySnapshots;
  if (snapshots && service.isEnabled()) {
    service.restoreFromSnapshots(snapshots, config.getStorage().getProjectRoot());
    // Not awaited, so the service can be used before the check has ended. A failure is logged
    // instead of becoming an unhandled rejection.
    service.validateRestoredSnapshots().catch((error: unknown) => {
      log.error('FileHistory: validateRestoredSnapshots failed: ', error);
    });
  }
  return service;
}

const log = createDebugLogger('FILE_HISTORY');
