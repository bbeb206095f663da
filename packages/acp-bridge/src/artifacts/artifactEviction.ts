import type { StoredArtifact } from './artifactRecords.ts';

/** So many of each source stay while others have more than their share. */
const SOURCE_RESERVATIONS: Readonly<Record<StoredArtifact['source'], number>> = {
  tool: 50,
  client: 50,
  hook: 20,
};

/** Which artifact has to go when there are too many. They are given from the oldest on. */
export function selectEvictionCandidate(
  candidates: readonly StoredArtifact[],
): StoredArtifact | undefined {
  const counts = { tool: 0, client: 0, hook: 0 };
  for (const { source } of candidates) counts[source]++;
  const free = candidates.filter(({ clientRetained }) => !clientRetained);
  return (
    free.find(({ status, isUnreadable }) => status === 'missing' && !isUnreadable) ??
    free.find(({ source }) => counts[source] > SOURCE_RESERVATIONS[source]) ??
    free[0] ??
    candidates[0]
  );
}
