import type { DaemonOptions } from './serveOptions.ts';

interface FeatureRow {
  name: string;
  /** Not all daemons can do it. */
  isThere?: (options: DaemonOptions) => boolean;
}

/** Clients ask for these before they use what not every daemon has. Added together with its route. */
const SERVE_FEATURES: readonly FeatureRow[] = [
  { name: 'client_heartbeat' },
  { name: 'session_permission_vote' },
  { name: 'session_mid_turn_message_query' },
];

export function listServeFeatures(options: DaemonOptions): string[] {
  return SERVE_FEATURES.filter(({ isThere }) => isThere?.(options) ?? true).map(({ name }) => name);
}
