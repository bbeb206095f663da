/** A fork has its own artifacts, which lie where those of the other session do. */
import { isRecord } from '../../utils/json/isRecord.ts';
import { readText } from '../../utils/json/members.ts';
import { getArtifactIdentityKey, stableSessionArtifactId } from './artifactId.ts';

type Artifact = Record<string, unknown>;

export function remapSessionArtifactForFork(
  artifact: Artifact,
  sourceSessionId: string,
  newSessionId: string,
): Artifact {
  // Copies of contents belong to the session that has made them.
  const { contentRef: _content, expiresAt: _end, clientId: _client, ...kept } = artifact;
  const [workspacePath, managedId, url] = ['workspacePath', 'managedId', 'url'].map(name =>
    readText(artifact, name),
  );
  const key =
    getArtifactIdentityKey({ workspacePath, managedId, url }) ??
    `fork:${sourceSessionId}:${readText(artifact, 'id')}`;
  return {
    ...kept,
    id: stableSessionArtifactId(newSessionId, key),
    ...(kept['retention'] === 'pinned' && { retention: 'restorable' }),
  };
}

/** Rewrites the records of one fork, which name artifacts by their ids. To be called in their order. */
export function createArtifactRemapper(sourceSessionId: string, newSessionId: string) {
  const ids = new Map<string, string>();
  const remapId = (id: unknown): unknown => {
    if (typeof id !== 'string') return id;
    const known = ids.get(id);
    return known ?? stableSessionArtifactId(newSessionId, `fork:${sourceSessionId}:${id}`);
  };
  const remapArtifact = (artifact: unknown): unknown => {
    if (!isRecord(artifact)) return artifact;
    const copy = remapSessionArtifactForFork(artifact, sourceSessionId, newSessionId);
    const { id } = artifact;
    if (typeof id === 'string') ids.set(id, String(copy['id']));
    return copy;
  };
  const remapList = (payload: Artifact, name: string, remap: (item: unknown) => unknown) => {
    const { [name]: list } = payload;
    return Array.isArray(list) ? { [name]: list.map(remap) } : {};
  };
  const remapChange = (change: unknown): unknown => {
    if (!isRecord(change)) return change;
    const artifact = 'artifact' in change ? { artifact: remapArtifact(change['artifact']) } : {};
    const hasId = 'artifactId' in change;
    return { ...change, ...artifact, ...(hasId && { artifactId: remapId(change['artifactId']) }) };
  };
  return (payload: unknown): unknown => {
    if (!isRecord(payload)) return payload;
    return {
      ...payload,
      sessionId: newSessionId,
      ...remapList(payload, 'changes', remapChange),
      // Before the lists that name them.
      ...remapList(payload, 'artifacts', remapArtifact),
      ...remapList(payload, 'markerArtifacts', remapArtifact),
      ...remapList(payload, 'tombstonedIds', remapId),
      ...remapList(payload, 'stickyEphemeralIds', remapId),
    };
  };
}
