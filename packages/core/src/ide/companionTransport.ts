/** Ways to the companion, whose server may stand outside of the container in which this process runs. */
import { lookup } from 'node:dns/promises';
import { existsSync } from 'node:fs';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { Agent, fetch } from 'undici';
import { createDebugLogger } from '../log/debugLogger.ts';

export const LOCAL_HOST = '127.0.0.1';
export const CONTAINER_HOST = 'host.docker.internal';

export function createHttpTransport(
  host: string,
  port: number,
  authToken: string | undefined,
): StreamableHTTPClientTransport {
  const headers = authToken ? { Authorization: `Bearer ${authToken}` } : undefined;
  return new StreamableHTTPClientTransport(new URL(`http://${host}:${port}/mcp`), {
    fetch: createDirectFetch(),
    ...(headers && { requestInit: { headers } }),
  });
}

/** No proxy stands between a terminal and its editor, whatever the environment says. */
function createDirectFetch(): typeof globalThis.fetch {
  const dispatcher = new Agent();
  return async (input, init) => {
    const options = { ...init, dispatcher } as Parameters<typeof fetch>[1];
    const response = await fetch(String(input), options);
    const { status, statusText, headers, body } = response;
    return new Response(body as ReadableStream | null, {
      status,
      statusText,
      headers: [...headers],
    });
  };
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
