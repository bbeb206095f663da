import type { ArtifactChange } from './artifactRecords.ts';
import { toPersistedArtifact } from './artifactRecords.ts';

interface Mark {
  /** As the artifact last was. */
  artifact?: object | undefined;
  /** Who owned or removed it. */
  clientId?: string | undefined;
}

/** What users have decided about artifacts, so that no later call undoes it. The oldest is forgotten first. */
export class ArtifactMemory {
  /** Removed on request. */
  readonly tombstones = new Map<string, Mark>();
  /** To end with the live session. */
  readonly stickyEphemeral = new Map<string, Mark>();
  private readonly log: (action: string, details: string) => void;

  constructor(log: (action: string, details: string) => void) {
    this.log = log;
  }

  note({ action, reason, artifactId, artifact }: ArtifactChange, clientId?: string): void {
    if (action !== 'removed') {
      if (artifact.retention === 'ephemeral') return;
      this.tombstones.delete(artifactId);
      this.stickyEphemeral.delete(artifactId);
      return;
    }
    const mark = { artifact: toPersistedArtifact(artifact, artifact.updatedAt), clientId };
    this.stickyEphemeral.delete(artifactId);
    if (reason === 'explicit') {
      this.remember(this.tombstones, artifactId, mark, forgotten =>
        this.log('tombstone_evicted', `artifactId=${JSON.stringify(forgotten)} limit=${MAX_MARKS}`),
      );
    } else if (reason === 'unpin_to_ephemeral') {
      this.remember(this.stickyEphemeral, artifactId, mark);
    }
  }

  /** As a snapshot holds it. */
  toSnapshotFields(): object {
    const marks = [...this.tombstones.values(), ...this.stickyEphemeral.values()];
    const markerArtifacts = marks.flatMap(({ artifact }) => artifact ?? []);
    return {
      tombstonedIds: [...this.tombstones.keys()],
      stickyEphemeralIds: [...this.stickyEphemeral.keys()],
      ...(markerArtifacts.length > 0 && { markerArtifacts }),
    };
  }

  private remember(
    marks: Map<string, Mark>,
    id: string,
    mark: Mark,
    onForgotten?: (id: string) => void,
  ): void {
    marks.delete(id);
    marks.set(id, mark);
    for (const oldest of marks.keys()) {
      if (marks.size <= MAX_MARKS) break;
      marks.delete(oldest);
      onForgotten?.(oldest);
    }
  }
}

const MAX_MARKS = 500;
