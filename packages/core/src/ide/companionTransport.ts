/** Ways to the companion, whose server may stand outside of the container in which this process runs. */
import { lookup } from 'node:dns/promises';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { createDebugLogger } from '../log/debugLogger.ts';
import { CONTAINER_HOST } from '../utils/network/addressRanges.ts';
import { networkFetch } from '../utils/network/dispatchers.ts';

export const LOCAL_HOST = '127.0.0.1';

export function createHttpTransport(
  host: string,
  port: number,
  authToken: string | undefined,
): StreamableHTTPClientTransport {
  const headers = authToken ? { Authorization: `Bearer ${authToken}` } : undefined;
  return new StreamableHTTPClientTransport(new URL(`http://${host}:${port}/mcp`), {
    fetch: networkFetch,
    ...(headers && { requestInit: { headers } }),
  });
}

/**
 * Whether another user of this computer listens there. He can take the port that an editor has left, and would then
 * approve changes and say that the project is trusted. Only Linux tells.
 */
export async function isPortOfOtherUser(port: number): Promise<boolean> {
  const tables = await Promise.all(
    ['/proc/net/tcp', '/proc/net/tcp6'].map(path => readFile(path, 'utf8').catch(() => '')),
  );
  return listListeners(tables.join('\n'), port).some(
    owner => ![0, process.getuid?.()].includes(owner),
  );
}

/** Gives the ids of the users, from the lists that Linux has of its sockets. */
export function listListeners(table: string, port: number): number[] {
  const end = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  return table
    .split('\n')
    .map(row => row.trim().split(/\s+/))
    .filter(([, address, , state]) => address?.endsWith(end) && state === LISTENING)
    .map(row => Number(row[OWNER_COLUMN]));
}

const LISTENING = '0A';
const OWNER_COLUMN = 7;

export async function resolveIdeServerHost(
  isContainer = existsSync('/.dockerenv') || existsSync('/run/.containerenv'),
): Promise<string> {
  const isOutside = isContainer && (await isHostResolvable(CONTAINER_HOST));
  const host = isOutside ? CONTAINER_HOST : LOCAL_HOST;
  log.debug(`The editor's companion is looked for on ${host}.`);
  return host;
}

export async function isHostResolvable(host: string): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<boolean>(resolve => {
    timer = setTimeout(() => resolve(false), DNS_LOOKUP_TIMEOUT_MS).unref();
  });
  const found = lookup(host).then(
    () => true,
    () => false,
  );
  return await Promise.race([found, late]).finally(() => clearTimeout(timer));
}

const DNS_LOOKUP_TIMEOUT_MS = 500;
const log = createDebugLogger('IDE');
