import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { parseLineTolerant, readNonBlankLines } from '../../utils/files/jsonl.ts';
import { readMember } from '../../utils/json/members.ts';
import {
  type ArtifactChange,
  type ArtifactSnapshot,
  normalizeEventPayload,
  normalizeSnapshotPayload,
  type PersistedArtifact,
} from './payloads.ts';
import { hasRestoreUnsafeMetadata, hasRestoreUnsafeUrl } from './restoreSafety.ts';

/** Parses only the lines that count. */
export async function readArtifactSnapshot(path: string): Promise<FoldedArtifacts> {
  const records: unknown[] = [];
  try {
    for await (const line of readNonBlankLines(path)) {
      if (line.includes('"session_artifact_')) records.push(...parseLineTolerant(line, path));
    }
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
  }
  const folded = foldArtifactRecords(records);
  for (const warning of folded.warnings) logger.warn(warning);
  return folded;
}

export interface FoldedArtifacts {
  /** Nothing when the session never had any. */
  snapshot?: ArtifactSnapshot;
  warnings: string[];
}

/** The artifacts that a session has, from all that its transcript says of them. */
export function foldArtifactRecords(records: Iterable<unknown>): FoldedArtifacts {
  const warnings: string[] = [];
  let state: State | undefined;
  for (const record of records) {
    const subtype = readMember(record, 'subtype');
    const payload = readMember(record, 'systemPayload');
    if (subtype === 'session_artifact_snapshot') {
      const snapshot = normalizeSnapshotPayload(payload, warnings);
      if (snapshot) state = createState(snapshot);
    } else if (subtype === 'session_artifact_event') {
      const event = normalizeEventPayload(payload, warnings);
      if (!event) continue;
      const { changes, ...head } = event;
      state ??= createState({ ...head, artifacts: [] });
      state.head = head;
      for (const change of changes) apply(state, change);
    }
  }
  return { warnings, ...(state && { snapshot: toSnapshot(state, warnings) }) };
}

interface State {
  head: Pick<ArtifactSnapshot, 'v' | 'sessionId' | 'sequence' | 'recordedAt'>;
  artifacts: Map<string, PersistedArtifact>;
  tombstoned: Set<string>;
  sticky: Set<string>;
  markers: Map<string, PersistedArtifact>;
}

function createState({
  artifacts,
  tombstonedIds,
  stickyEphemeralIds,
  markerArtifacts = [],
  ...head
}: ArtifactSnapshot): State {
  const byId = (list: readonly PersistedArtifact[]) => new Map(list.map(it => [it.id, it]));
  return {
    head,
    artifacts: byId(artifacts),
    markers: byId(markerArtifacts),
    tombstoned: new Set(tombstonedIds),
    sticky: new Set(stickyEphemeralIds),
  };
}

function apply(state: State, { action, artifactId, artifact, reason }: ArtifactChange): void {
  const { artifacts, tombstoned, sticky, markers } = state;
  if (action !== 'removed') {
    if (!artifact) return;
    for (const list of [tombstoned, sticky, markers]) list.delete(artifactId);
    // What is not to last is not restored.
    if (artifact.retention === 'ephemeral') artifacts.delete(artifactId);
    else artifacts.set(artifactId, artifact);
    return;
  }
  const last = artifact ?? artifacts.get(artifactId);
  artifacts.delete(artifactId);
  if (reason === 'explicit') tombstoned.add(artifactId);
  else if (reason === 'unpin_to_ephemeral') sticky.add(artifactId);
  else return;
  if (last) markers.set(artifactId, last);
}

function toSnapshot(state: State, warnings: string[]): ArtifactSnapshot {
  const { head, artifacts, tombstoned, sticky, markers } = state;
  const restore = (list: Map<string, PersistedArtifact>) =>
    [...list.values()].flatMap(it => restoreArtifact(it, warnings) ?? []);
  const markerArtifacts = restore(markers);
  return {
    ...head,
    artifacts: restore(artifacts),
    tombstonedIds: [...tombstoned],
    stickyEphemeralIds: [...sticky],
    ...(markerArtifacts.length > 0 && { markerArtifacts }),
  };
}

/** Without its address a link is nothing; a file is still one without what was noted of it. */
function restoreArtifact(
  artifact: PersistedArtifact,
  warnings: string[],
): PersistedArtifact | undefined {
  const { metadata, ...rest } = artifact;
  if (rest.url !== undefined && hasRestoreUnsafeUrl(rest.url)) {
    warnings.push(`skipped artifact ${rest.id} with an unsafe URL`);
    return undefined;
  }
  if (!metadata || !hasRestoreUnsafeMetadata(metadata)) return artifact;
  warnings.push(`skipped unsafe metadata for artifact ${rest.id}`);
  return rest;
}

const logger = createDebugLogger('SESSIONS');
