import type { BackgroundAgentEntry } from './backgroundTaskRegistry.ts';

/** The agent in the background for which this one works in the end, as long as that one is at work. */
export function findBackgroundedAncestorAgentId(
  registry: { get(agentId: string): Ancestor | undefined },
  agentId: string | undefined,
): string | undefined {
  const seen = new Set<string>();
  for (let id = agentId; id !== undefined && !seen.has(id); ) {
    seen.add(id);
    const entry = registry.get(id);
    if (entry?.isBackgrounded) return entry.status === 'running' ? id : undefined;
    id = entry?.parentAgentId;
  }
  return undefined;
}

export type Ancestor = Pick<BackgroundAgentEntry, 'isBackgrounded' | 'status' | 'parentAgentId'>;
