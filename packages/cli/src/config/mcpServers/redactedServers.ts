/** Tool servers as a client sees them, and what it sends back as it is stored. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import { REDACTED_SECRET, redactArguments } from '../../text/redactedArguments.ts';
import {
  redactRecord,
  restoreAddress,
  restoreArguments,
  restoreSecretRecord,
} from './redactedSecrets.ts';

type Server = Readonly<Record<string, unknown>>;

export function redactMcpServers(servers: unknown): Record<string, unknown> {
  return mapServers(servers, redactMcpServer);
}

/** Variables, headers, the secret of a sign-in, and keys that stand in arguments and addresses. */
export function redactMcpServer(server: Server): Record<string, unknown> {
  // Only a copy is changed, so the server passed in keeps its secrets.
  const shown: Record<string, unknown> = { ...server };
  for (const key of ['env', 'headers']) {
    if (isRecord(server[key])) shown[key] = redactRecord(server[key]);
  }
  for (const key of ADDRESS_KEYS) {
    if (typeof server[key] === 'string') shown[key] = redactUrlCredentials(server[key]);
  }
  const { args, oauth } = server;
  if (isTextList(args)) shown['args'] = redactArguments(args);
  // The marker appears only where a secret is set, so the client can tell whether there is one.
  if (isRecord(oauth) && oauth['clientSecret'] !== undefined) {
    shown['oauth'] = { ...oauth, clientSecret: REDACTED_SECRET };
  }
  return shown;
}

/** Servers that the client doesn't name stay away: it sends the whole map. */
export function restoreRedactedMcpServersSetting(
  incoming: unknown,
  existing: unknown,
): Record<string, unknown> {
  const stored = isRecord(existing) ? existing : {};
  // An own member is required, so a server named `constructor` doesn't pick up something
  // inherited.
  return mapServers(incoming, (server, name) =>
    restoreMcpServer(server, Object.hasOwn(stored, name) ? stored[name] : undefined),
  );
}

/**
 * Undoes `redactMcpServer` with the stored server as the source. The result begins with what the
 * client gave, so a member it leaves out is gone, while a marker is exchanged for the stored
 * value. For a new server, a marker in `env` or `headers` loses its key, and one in `args` throws.
 */
export function restoreMcpServer(given: Server, existing: unknown): Record<string, unknown> {
  const stored = isRecord(existing) ? existing : {};
  const server: Record<string, unknown> = { ...given };
  for (const key of ['env', 'headers']) {
    const known = stored[key];
    if (!isRecord(given[key])) continue;
    server[key] = restoreSecretRecord(given[key], isRecord(known) ? known : {});
  }
  for (const key of ADDRESS_KEYS) {
    if (typeof given[key] === 'string') server[key] = restoreAddress(given[key], stored[key]);
  }
  const { args, oauth } = given;
  if (isTextList(args)) {
    const known = isTextList(stored['args']) ? stored['args'] : [];
    server['args'] = restoreArguments(args, known, message => new HiddenArgumentError(message));
  }
  if (isRecord(oauth)) {
    const known = isRecord(stored['oauth']) ? stored['oauth'] : {};
    const { clientSecret: secret, ...others } = oauth;
    // The marker brings back the stored secret, and other text replaces it. If nothing is stored,
    // the result is undefined and the member is left out.
    const clientSecret = secret === REDACTED_SECRET ? known['clientSecret'] : secret;
    server['oauth'] = { ...others, ...(typeof clientSecret === 'string' && { clientSecret }) };
  }
  return server;
}

/**
 * Thrown when an argument with a marker has no stored counterpart. Its own class lets a caller
 * tell it from other errors.
 */
export class HiddenArgumentError extends Error {
  override readonly name = 'HiddenArgumentError';
}

/**
 * A map that is not an object counts as empty, and an entry that is not an object becomes `{}`
 * under its name.
 */
function mapServers(
  servers: unknown,
  change: (server: Server, name: string) => Record<string, unknown>,
): Record<string, unknown> {
  const entries = Object.entries(isRecord(servers) ? servers : {});
  return Object.fromEntries(
    entries.map(([name, server]) => [name, change(isRecord(server) ? server : {}, name)]),
  );
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(each => typeof each === 'string');
}

const ADDRESS_KEYS = ['url', 'httpUrl', 'tcp'];
