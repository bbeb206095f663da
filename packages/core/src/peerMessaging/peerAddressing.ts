/** Finds the session that an address means. */
import type { PeerSessionInfo } from './peerDiscovery.ts';

export type PeerResolution =
  | { kind: 'one'; peer: PeerSessionInfo }
  | { kind: 'ambiguous'; matches: readonly PeerSessionInfo[] }
  | { kind: 'none' };

/** Whether an address means somebody else, such as a member of the team. */
export type IsReserved = (address: string) => boolean;

/** By name, by reference, or by both: "name [ref]". */
export function resolvePeerTarget(
  peers: readonly PeerSessionInfo[],
  address: string,
): PeerResolution {
  const wanted = address.trim();
  if (!wanted) return { kind: 'none' };
  const [, name = '', reference] = BRACKETED.exec(wanted)?.map(part => part.trimEnd()) ?? [];
  const ref = (reference ?? wanted).toLowerCase();
  const matches = new Set([
    // A session may be named with brackets.
    ...peers.filter(peer => peer.name === wanted),
    ...peers.filter(peer => peer.ref === ref && (!name || peer.name === name)),
  ]);
  const [peer] = matches;
  if (!peer) return { kind: 'none' };
  return matches.size === 1 ? { kind: 'one', peer } : { kind: 'ambiguous', matches: [...matches] };
}

const BRACKETED = /^(.*)\[([0-9a-f]{4,12})\]$/is;

/** The shortest address that means this peer and nobody else. */
export function advertisablePeerAddress(
  peer: PeerSessionInfo,
  peers: readonly PeerSessionInfo[],
  isReserved: IsReserved = () => false,
): string | undefined {
  return [peer.name, getFullAddress(peer), `[${peer.ref}]`].find(address => {
    if (isReserved(address)) return false;
    const found = resolvePeerTarget(peers, address);
    return found.kind === 'one' && found.peer === peer;
  });
}

export function suggestPeerNames(
  peers: readonly PeerSessionInfo[],
  address: string,
  limit = 3,
  isReserved?: IsReserved,
): string[] {
  const wanted = address
    .trim()
    .replace(/(?<!\s)\s*\[[0-9a-f]{0,12}\]?$/i, '')
    .trim()
    .toLowerCase();
  if (!wanted) return [];
  const similar = peers.filter(({ name }) => name.toLowerCase().includes(wanted));
  const starts = ({ name }: PeerSessionInfo) => name.toLowerCase().startsWith(wanted);
  return [...similar.filter(starts), ...similar.filter(peer => !starts(peer))]
    .slice(0, limit)
    .map(peer => formatPeerAddress(peer, peers, isReserved));
}

/** Also for a peer that no address can tell from another one. */
export function formatPeerAddress(
  peer: PeerSessionInfo,
  peers: readonly PeerSessionInfo[],
  isReserved?: IsReserved,
): string {
  return advertisablePeerAddress(peer, peers, isReserved) ?? getFullAddress(peer);
}

export function getFullAddress({ name, ref }: PeerSessionInfo): string {
  return `${name} [${ref}]`;
}

/** The agents that work together in this session. */
export interface TeamAddresses {
  leadAgentId: string;
  /** Compared without case. */
  leaderName: string;
  hasMember(address: string): boolean;
}

/** Everybody in the team, or one of its members, and no other session. */
export function isInProcessRecipient(address: string, team?: TeamAddresses): boolean {
  if (address === '*') return true;
  if (!team) return false;
  const isLeader = address.toLowerCase() === team.leaderName || address === team.leadAgentId;
  return isLeader || team.hasMember(address);
}
