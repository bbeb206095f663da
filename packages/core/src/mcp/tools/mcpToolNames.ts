import { createHash } from 'node:crypto';

const MAX_NAME_LENGTH = 64;
const HASH_LENGTH = 8;

/** Providers accept few characters in a function name; a name cut short keeps a hash of the whole. */
export function sanitizeToolNameForProvider(name: string): string {
  const safe = name.replace(/[^A-Za-z0-9_-]/g, '_');
  if (safe.length <= MAX_NAME_LENGTH) return safe;
  const hash = createHash('sha256').update(name).digest('hex').slice(0, HASH_LENGTH);
  return `${safe.slice(0, MAX_NAME_LENGTH - HASH_LENGTH - 1)}_${hash}`;
}

/** The form in which settings may write the name of a server's tool, as the registry knows it. */
export function normalizeMcpToolName(name: string): string {
  return sanitizeToolNameForProvider(name.trim());
}
