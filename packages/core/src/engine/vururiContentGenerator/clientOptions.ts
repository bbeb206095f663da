/*
 * Gathers what one client needs for its requests from the configuration, the session and the
 * environment. A configured key wins; without one, the client asks a token source and names a
 * project and a location from the environment.
 */
import type { SessionValues } from '../../config/values.ts';
import type { Environment } from '../../models/authType.ts';
import { getDefaultServiceUrl } from '../../models/serviceHosts.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { resolveStreamLimits } from '../contentGenerator/streamGuards.ts';
import { resolveRequestTimeout } from '../transport/requestTimeout.ts';
import { buildRuntimeFetchOptions } from '../transport/runtimeFetch.ts';
import { createApplicationTokenSource } from './applicationCredentials.ts';
import type { VururiClientOptions } from './vururiClient.ts';

export function buildVururiClientOptions(
  config: ContentGeneratorConfig,
  owner: Pick<SessionValues, 'getCliVersion' | 'getProxy'>,
  env: Environment = process.env,
): VururiClientOptions {
  const { apiKey, authType, baseUrl, timeout } = config;
  // An empty version falls back as well, since || is used and not ??, so the user agent reads
  // "TarnCode/unknown" rather than ending at the slash.
  const version = owner.getCliVersion() || 'unknown';
  // The choice of credentials is a spread, so with a key the project and the location are absent
  // from the options altogether.
  return {
    ...buildRuntimeFetchOptions(owner.getProxy()),
    ...(apiKey
      ? { credentials: { apiKey } }
      : {
          credentials: { getToken: createApplicationTokenSource() },
          project: env['GOOGLE_CLOUD_PROJECT'],
          location: env['GOOGLE_CLOUD_LOCATION'] || 'global',
        }),
    httpOptions: {
      baseUrl: baseUrl || getDefaultServiceUrl(authType, env),
      headers: { 'User-Agent': `TarnCode/${version} (${process.platform}; ${process.arch})` },
    },
    timeoutMs: resolveRequestTimeout(timeout),
    streamLimits: resolveStreamLimits(config),
  };
}
