/** Ways to the companion, whose server may stand outside of the container in which this process runs. */
import { lookup } from 'node:dns/promises';
import { existsSync } from 'node:fs';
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
