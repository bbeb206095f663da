import type { AcpSessionBridge } from '@tarn-code/acp-bridge/bridge/acpSessionBridge';
import { hostedService } from '../services/hostedService.ts';

/** For those who have something to add to each agent: it may be one that has just started. */
export const sessionWatchers = hostedService(
  'those who wait for sessions',
  (_bridge: AcpSessionBridge) => new Set<() => void>(),
);

/** Gives what ends it. */
export function onSessionAdded(bridge: AcpSessionBridge, watcher: () => void): () => void {
  const watchers = sessionWatchers(bridge);
  watchers.add(watcher);
  return () => void watchers.delete(watcher);
}
