import { readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch, expectResponse } from '@tarn-code/core/utils/network/boundedFetch';
import { API_ORIGIN, GATEWAY_DOMAIN, SANDBOX_API_ORIGIN } from './platform.ts';

export async function fetchGatewayUrl(
  accessToken: string,
  isSandbox: boolean,
  signal?: AbortSignal,
): Promise<string> {
  const { ok, status, body } = expectResponse(
    await boundedFetch(`${isSandbox ? SANDBOX_API_ORIGIN : API_ORIGIN}/gateway`, {
      headers: { Authorization: `QQBot ${accessToken}` },
      timeoutMs: 10_000,
      maxBytes: 64 * 1024,
      signal,
    }),
  );
  if (!ok) throw new GatewayRefusedError(status);
  const url = readText(parseJson(body.toString('utf8')), 'url');
  if (!url) throw new Error('QQ Bot gateway response missing WebSocket URL');
  return validateGatewayUrl(url);
}

export class GatewayRefusedError extends Error {
  override readonly name = 'GatewayRefusedError';
  readonly status: number;

  constructor(status: number) {
    super(`QQ Bot gateway request failed (HTTP ${status})`);
    this.status = status;
  }
}

/** The token goes there, so it has to be a server of the platform. */
export function validateGatewayUrl(text: string): string {
  if (!URL.canParse(text)) throw new Error('QQ Bot gateway URL is not a valid URL');
  const url = new URL(text);
  if (url.protocol !== 'wss:') {
    throw new Error(`QQ Bot gateway URL must use wss:// protocol, got: ${url.protocol}`);
  }
  if (!url.hostname.toLowerCase().endsWith(`.${GATEWAY_DOMAIN}`)) {
    throw new Error(
      `QQ Bot gateway URL has unexpected hostname: ${url.hostname} (expected *.${GATEWAY_DOMAIN})`,
    );
  }
  url.username = '';
  url.password = '';
  return url.href;
}
