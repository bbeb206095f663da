/** The other sessions on this machine that take messages now. */
import { createHash } from 'node:crypto';
import {
  listLiveSessions,
  matchesLocalIdentity,
  type SessionRegistryRecord,
} from '../sessions/sidecars/sessionRegistry.ts';
import { flattenPeerLabel } from './peerLabels.ts';
import { probePeerSocketVerdict } from './sendPeerFrame.ts';

export interface PeerSessionInfo {
  sessionId: string;
  name: string;
  ref: string;
  cwd: string;
  pid: number;
  ipcPath: string;
  ipcToken?: string | undefined;
  startedAt: number;
}

/**
 * The probes run side by side, so the list takes about as long as the slowest of them, and it
 * fails as a whole if one rejects.
 */
export async function listMessageablePeers(): Promise<PeerSessionInfo[]> {
  const records = await listLiveSessions();
  const peers = records
    .filter(record => !matchesLocalIdentity(record))
    .map(toPeerSessionInfo)
    .filter(peer => peer !== undefined);
  // The verdicts come in the order of the peers, so the index pairs each with its own. Sockets
  // that do not answer go before twins are merged: a newer record that is dead cannot push out an
  // older one that is alive.
  const verdicts = await Promise.all(peers.map(({ ipcPath }) => probePeerSocketVerdict(ipcPath)));
  return dedupeSameNameTwins(peers.filter((_, index) => verdicts[index] === 'alive'));
}

/** Nothing for a session that takes no messages. */
export function toPeerSessionInfo(record: SessionRegistryRecord): PeerSessionInfo | undefined {
  const { sessionId, pid, ipcPath, ipcToken, startedAt } = record;
  const name = flattenPeerLabel(record.name);
  // The name is tested after flattening, so one of which nothing is left counts as missing.
  if (!ipcPath || !name) return undefined;
  const cwd = flattenPeerLabel(record.cwd);
  return { sessionId, name, ref: peerRef(sessionId), cwd, pid, ipcPath, ipcToken, startedAt };
}

export function peerRef(sessionId: string): string {
  return createHash('sha256').update(sessionId).digest('hex').slice(0, 8);
}

/** One session may have two records for a moment. The newer one counts, in the place of the first. */
export function dedupeSameNameTwins(peers: readonly PeerSessionInfo[]): PeerSessionInfo[] {
  const unique = new Map<string, PeerSessionInfo>();
  for (const peer of peers) {
    const key = `${peer.sessionId}\0${peer.name}`;
    const known = unique.get(key);
    // On a tie the first stays. Setting a known key again keeps its place in the map.
    if (!known || peer.startedAt > known.startedAt) unique.set(key, peer);
  }
  return [...unique.values()];
}
