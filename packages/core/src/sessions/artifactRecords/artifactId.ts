import { createHash } from 'node:crypto';

export interface ArtifactPlace {
  workspacePath?: string | undefined;
  managedId?: string | undefined;
  url?: string | undefined;
}

/** By what an artifact is known as the same one. Nothing when it lies nowhere. */
export function getArtifactIdentityKey({
  workspacePath,
  managedId,
  url,
}: ArtifactPlace): string | undefined {
  if (workspacePath) return `workspace:${workspacePath}`;
  if (managedId) return `managed:${managedId}`;
  return url ? `url:${url}` : undefined;
}

/** The same one in a session always has the same id. */
export function stableSessionArtifactId(sessionId: string, identityKey: string): string {
  return createHash('sha256').update(`${sessionId}\0${identityKey}`).digest('hex').slice(0, 32);
}
