import { readFileSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { release } from 'node:os';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';

/**
 * Whether a caller on this machine is known to be a program of another user. Each of them reaches a loopback address,
 * and a daemon without a token would work for all. Linux says whose a connection is; elsewhere nobody is known.
 */
export function isFromOtherUser({ socket }: Pick<IncomingMessage, 'socket'>): boolean {
  const known = verdicts.get(socket);
  if (known !== undefined) return known;
  const userId = process.getuid?.();
  if (process.platform !== 'linux' || userId === undefined || isBesideWindows()) return false;
  const { localPort, remotePort, destroyed } = socket;
  const look = (ports: Omit<Connection, 'userId'>) =>
    isOtherUsersEnd(readConnections(), { ...ports, userId });
  const verdict =
    localPort === undefined || remotePort === undefined
      ? // Whose it was can't be told any more.
        destroyed === true
      : // A table that changes while it is read may lack a row.
        look({ localPort, remotePort }) && look({ localPort, remotePort });
  verdicts.set(socket, verdict);
  return verdict;
}

/** A browser of Windows may reach this Linux from outside, so its end stands in no table. */
function isBesideWindows(): boolean {
  return release().toLowerCase().includes('microsoft');
}

const verdicts = new WeakMap<object, boolean>();

interface Connection {
  localPort: number;
  remotePort: number;
  userId: number;
}

/**
 * Looks for the caller's end of the connection in the tables of the system:
 * `1: 0100007F:D2F0 0100007F:1CFC 01 00000000:00000000 00:00000000 00000000  1000  0 48213 …`.
 */
export function isOtherUsersEnd(
  tables: string,
  { localPort, remotePort, userId }: Connection,
): boolean {
  const rows = tables.split('\n').map(row => row.trim().split(/\s+/));
  const find = (own: number, other: number | undefined) =>
    rows.filter(
      ([, local = '', remote = '']) =>
        readPort(local) === own && (other === undefined || readPort(remote) === other),
    );
  const ends = find(remotePort, localPort);
  // Who hangs up at once leaves none, or one that belongs to nobody. Some systems have no rows at all.
  if (ends.length === 0) return find(localPort, undefined).length > 0;
  return ends.some(
    ([, , , , , , , owner, , inode]) =>
      inode === '0' || (Number(owner) !== userId && Number(owner) !== ROOT),
  );
}

function readPort(address: string): number {
  return Number.parseInt(address.split(':')[1] ?? '', 16);
}

function readConnections(): string {
  return ['/proc/net/tcp', '/proc/net/tcp6'].map(readTable).join('\n');
}

function readTable(path: string): string {
  try {
    return readFileSync(path, 'latin1');
  } catch (error) {
    // A machine without IPv6 has only one of them; in some containers nobody may read them.
    if (hasErrorCode(error, 'ENOENT', 'EACCES', 'EPERM')) return '';
    throw error;
  }
}

/** It may do everything anyway. */
const ROOT = 0;
