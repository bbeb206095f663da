import { randomBytes } from 'node:crypto';

/**
 * What clients have to show. An address that other machines reach never goes without: where the operator
 * has set none, one is made.
 */
export function resolveRemoteServeToken(
  token: string | undefined,
  isLoopback: boolean,
): { token: string | undefined; generated: boolean } {
  return token === undefined && !isLoopback
    ? { token: randomBytes(16).toString('base64url'), generated: true }
    : { token, generated: false };
}
