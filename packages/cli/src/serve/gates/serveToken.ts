import { randomBytes } from 'node:crypto';

/**
 * What clients have to show. An address that others reach never goes without, be it other machines or programs
 * in a sandbox: where the operator has set none, one is made.
 */
export function resolveRemoteServeToken(
  token: string | undefined,
  isForUserOnly: boolean,
): { token: string | undefined; generated: boolean } {
  return token === undefined && !isForUserOnly
    ? { token: randomBytes(16).toString('base64url'), generated: true }
    : { token, generated: false };
}
