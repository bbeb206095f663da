/** The forms of an artifact: as the store holds it, as clients see it, and as the transcript keeps it. */
import type {
  ArtifactMetadata,
  PersistedArtifact,
} from '@tarn-code/core/sessions/artifactRecords/payloads';

/** What clients see. An artifact has an address, a file in the workspace, or an id somewhere else. */
export interface PublicArtifact {
  id: string;
  kind: PersistedArtifact['kind'];
  storage: PersistedArtifact['storage'];
  source: 'tool' | 'hook' | 'client';
  /** "changed": the file is not the one that was recorded. */
  status: 'available' | 'missing' | 'changed';
  title: string;
  description?: string | undefined;
  workspacePath?: string | undefined;
  managedId?: string | undefined;
  url?: string | undefined;
  mimeType?: string | undefined;
  sizeBytes?: number | undefined;
  metadata?: ArtifactMetadata | undefined;
  retention: ArtifactRetention;
  restoreState?: 'restored' | undefined;
  persistenceWarning?: 'persistence_unavailable' | 'sticky_override_active' | undefined;
  persistedAt?: string | undefined;
  /** A client wants to keep it when room is needed. */
  clientRetained: boolean;
  createdAt: string;
  updatedAt: string;
  toolCallId?: string | undefined;
  toolName?: string | undefined;
  hookEventName?: string | undefined;
}

/** "ephemeral" ends with the live session. */
export type ArtifactRetention = 'ephemeral' | 'restorable';

export interface StoredArtifact extends PublicArtifact {
  /** The client that has added it. */
  clientId?: string | undefined;
  /** Lists are in this order. */
  insertSeq: number;
  /** Somebody has said how long it shall last. */
  retentionExplicit: boolean;
  /** The file as it was last seen, so that it is only read again when it may have changed. */
  observed?: FileObservation | undefined;
  /** Whether it is there could not be found out. */
  isUnreadable?: boolean | undefined;
}

export interface FileObservation {
  sizeBytes: number;
  mtimeMs: number;
  sha256?: string | undefined;
}

export type RemovalReason = 'explicit' | 'eviction' | 'unpin_to_ephemeral';

export interface ArtifactChange {
  action: 'created' | 'updated' | 'removed';
  artifactId: string;
  /** Of a removed one: as it last was. */
  artifact: PublicArtifact;
  reason?: RemovalReason;
}

export function toPublicArtifact(artifact: StoredArtifact): PublicArtifact {
  return pickGiven(artifact, PUBLIC_FIELDS) as unknown as PublicArtifact;
}

export function toPersistedArtifact(artifact: PublicArtifact, recordedAt: string): object {
  const { status, persistedAt = recordedAt } = artifact;
  return {
    ...pickGiven(artifact, PERSISTED_FIELDS),
    status: status === 'changed' ? 'available' : status,
    persistedAt,
  };
}

function pickGiven(artifact: PublicArtifact, names: readonly (keyof PublicArtifact)[]): object {
  const given = names.filter(name => artifact[name] !== undefined && artifact[name] !== '');
  return Object.fromEntries(given.map(name => [name, artifact[name]]));
}

const PERSISTED_FIELDS = [
  ...(['id', 'kind', 'storage', 'source', 'status', 'title', 'description'] as const),
  ...(['workspacePath', 'managedId', 'url', 'mimeType', 'sizeBytes', 'metadata'] as const),
  ...(['retention', 'clientRetained', 'createdAt', 'updatedAt', 'persistedAt'] as const),
  ...(['toolCallId', 'toolName', 'hookEventName'] as const),
];

const PUBLIC_FIELDS = [...PERSISTED_FIELDS, 'restoreState', 'persistenceWarning'] as const;
