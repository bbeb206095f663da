import { createHash } from 'node:crypto';
import type { AuthType } from '../authType.ts';
import { sanitizeProviderBaseUrl } from '../providerUrl.ts';

/** Begins the variables that hold the keys of custom providers. */
export const CUSTOM_KEY_PREFIX = 'TARN_CUSTOM_API_KEY_';

/**
 * The digest keeps endpoints apart that read alike. User name and password stay out: the name of a
 * variable is shown in messages.
 */
export function generateCustomEnvKey(protocol: AuthType, baseUrl: string): string {
  const address = sanitizeProviderBaseUrl(baseUrl.trim());
  const canonical = address.replace(/(?<!\/)\/+$/, '');
  const digest = createHash('sha256').update(`${protocol}\0${canonical}`).digest('hex');
  const segments = [protocol, address].map(normalizeEnvSegment).join('_');
  return `${CUSTOM_KEY_PREFIX}${segments}_${digest.slice(0, 12).toUpperCase()}`;
}

export function normalizeEnvSegment(text: string): string {
  return text
    .trim()
    .toUpperCase()
    .replace(/[^A-Z0-9]+/g, '_')
    .replace(/^_|_$/g, '');
}
