/*
 * Builds the warnings that go out with the store's answers when an entry was refused, a change
 * could not be saved, or a session came back in part. The store collects these objects and also
 * hands on their messages as plain strings. None of the functions keeps state, and the last one
 * doubles as a filter that lets unexpected errors through.
 */
import { SessionArtifactValidationError } from './artifactNormalisation.ts';

export interface ArtifactWarning {
  code:
    | 'ARTIFACT_PERSISTENCE_UNAVAILABLE'
    | 'ARTIFACT_REMOVAL_NOT_PERSISTED'
    | 'ARTIFACT_RESTORE_PARTIAL_FAILED'
    | 'ARTIFACT_WARNING';
  operation: 'upsert' | 'remove' | 'restore';
  /**
   * Absent for a refused entry, which has no artifact, and for restore warnings.
   */
  artifactIds?: readonly string[];
  durability?: 'live_only';
  retryable?: boolean;
  message: string;
}

/** Clients may wonder why something is missing in the list. */
export function describeRestoreWarning(reason: string): ArtifactWarning {
  return {
    code: 'ARTIFACT_RESTORE_PARTIAL_FAILED',
    operation: 'restore',
    durability: 'live_only',
    retryable: true,
    message: `artifacts restored in part: ${reason}`,
  };
}

export function describeUnsavedArtifacts(artifactIds: readonly string[]): ArtifactWarning {
  return {
    code: 'ARTIFACT_PERSISTENCE_UNAVAILABLE',
    operation: 'upsert',
    artifactIds,
    durability: 'live_only',
    retryable: false,
    message: 'artifact persistence unavailable; durable artifacts kept ephemeral',
  };
}

export function describeUnsavedRemoval(artifactIds: readonly string[]): ArtifactWarning {
  return {
    code: 'ARTIFACT_REMOVAL_NOT_PERSISTED',
    operation: 'remove',
    artifactIds,
    durability: 'live_only',
    retryable: true,
    message: 'artifact removal not persisted; live removal kept',
  };
}

/** One bad entry of a tool must not cost the others. */
export function describeRefusedInput(error: unknown): ArtifactWarning {
  // An ownership error, for instance, ends the whole call instead of being listed as a bad entry.
  if (!(error instanceof SessionArtifactValidationError)) throw error;
  return { code: 'ARTIFACT_WARNING', operation: 'upsert', message: error.message };
}
