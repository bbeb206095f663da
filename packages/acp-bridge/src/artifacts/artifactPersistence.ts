import { SESSION_ARTIFACT_PERSISTENCE_VERSION } from '@tarn-code/core/sessions/artifactRecords/payloads';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ArtifactPersistence } from '../bridge/workspace/artifactWorkspace.ts';
import { type ArtifactChange, toPersistedArtifact } from './artifactRecords.ts';

/** Writes changes one by one, and now and then all that there is, so that readers need not begin at the start. */
export class ArtifactRecorder {
  private readonly sessionId: string;
  private readonly persistence: ArtifactPersistence;
  private readonly log: (action: string, details: string) => void;
  private sequence = 0;
  private eventsSinceTry = 0;
  private failures = 0;

  constructor(
    sessionId: string,
    persistence: ArtifactPersistence,
    log: (action: string, details: string) => void,
  ) {
    this.sessionId = sessionId;
    this.persistence = persistence;
    this.log = log;
  }

  /** From the snapshot with which the session has come back. */
  continueAfter(sequence: number): void {
    this.sequence = sequence;
  }

  /** Fails when the changes are not saved. */
  async recordChanges(changes: readonly ArtifactChange[], recordedAt: string): Promise<void> {
    const written = changes.map(({ action, artifactId, artifact, reason }) => ({
      action,
      artifactId,
      artifact: toPersistedArtifact(artifact, recordedAt),
      ...(reason && { reason }),
    }));
    await this.persistence.recordEvent({ ...this.createHead(recordedAt), changes: written });
    this.sequence++;
  }

  /** Tried again after a failure, but each time only after twice as many events. */
  async maybeRecordSnapshot(describeAll: (recordedAt: string) => object): Promise<void> {
    const backOff = Math.min(MAX_BACK_OFF, 2 ** this.failures);
    if (++this.eventsSinceTry < SNAPSHOT_AFTER_EVENTS * backOff) return;
    this.eventsSinceTry = 0;
    const recordedAt = new Date().toISOString();
    try {
      const payload = { ...this.createHead(recordedAt), ...describeAll(recordedAt) };
      await this.persistence.recordSnapshot(payload);
      this.sequence++;
      this.failures = 0;
    } catch (error) {
      this.failures = Math.min(this.failures + 1, Math.log2(MAX_BACK_OFF));
      this.log('snapshot_failed', `reason=${JSON.stringify(getErrorMessage(error))}`);
    }
  }

  private createHead(recordedAt: string) {
    const { sessionId, sequence } = this;
    return {
      v: SESSION_ARTIFACT_PERSISTENCE_VERSION,
      sessionId,
      sequence: sequence + 1,
      recordedAt,
    };
  }
}

const SNAPSHOT_AFTER_EVENTS = 20;
const MAX_BACK_OFF = 8;
