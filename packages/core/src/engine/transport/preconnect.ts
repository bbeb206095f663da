/** Opens the connection to the model's provider while the program is still starting. */
import type { SessionValues } from '../../config/values.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { AUTH_TYPES, type AuthType } from '../../models/authType.ts';
import { getDefaultServiceUrl } from '../../models/serviceHosts.ts';
import { getModelDispatcher } from '../../utils/network/dispatchers.ts';
import { loadHttpClient } from '../../utils/network/httpClient.ts';
import { runDeferredTask, withTimeout } from './deferredTask.ts';
import { redactProxyError } from './proxyRedaction.ts';

type StartupConfig = Pick<SessionValues, 'getModelsConfig' | 'getProxy'>;

/** Call it as soon as there is a `Config`; again for the same one it does nothing. */
export function startEarlyStartupPrefetches(config: StartupConfig): void {
  if (started.has(config)) return;
  started.add(config);
  try {
    const models = config.getModelsConfig();
    const { baseUrl } = models.getGenerationConfig();
    const url = getPreconnectTargetUrl(models.getCurrentAuthType(), baseUrl);
    const proxyUrl = config.getProxy();
    if (url) runDeferredTask('preconnect', () => preconnect(url, proxyUrl));
  } catch (error) {
    logger.debug(`Preconnect skipped due to error getting authType: ${error}`);
  }
}

const started = new WeakSet<StartupConfig>();

/** A user's own endpoint is not contacted before the first request. */
export function getPreconnectTargetUrl(
  authType: AuthType | undefined,
  resolvedBaseUrl: string | undefined,
): string | undefined {
  if (!resolvedBaseUrl || !/^https?:\/\//i.test(resolvedBaseUrl)) {
    return authType && getDefaultServiceUrl(authType);
  }
  if (isDefaultBaseUrl(resolvedBaseUrl)) return resolvedBaseUrl;
  logger.debug('Skipping preconnect: resolved baseUrl is not a default URL');
  return undefined;
}

export function isDefaultBaseUrl(baseUrl: string): boolean {
  const url = simplify(baseUrl);
  return AUTH_TYPES.map(authType => simplify(getDefaultServiceUrl(authType))).some(
    known => url === known || url.startsWith(`${known}/`),
  );
}

function simplify(url: string): string {
  return url
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/(?<!\/)\/+$/, '');
}

/** Whatever the server answers, the connection then waits for the first real request. */
async function preconnect(url: string, proxyUrl: string | undefined): Promise<void> {
  const controller = new AbortController();
  const { signal } = controller;
  const connect = async () => {
    const [client, dispatcher] = await Promise.all([
      loadHttpClient(),
      getModelDispatcher(proxyUrl),
    ]);
    // Without `reset: false` the client closes the connection after such a request.
    const options = { method: 'HEAD', reset: false, dispatcher, signal } as const;
    const { body } = await client.request(url, options);
    await body.dump();
  };
  try {
    await withTimeout(connect(), 'preconnect', PRECONNECT_TIMEOUT_MS, () => controller.abort());
  } catch (error) {
    throw redactProxyError(error);
  }
}

const PRECONNECT_TIMEOUT_MS = 5_000;

const logger = createDebugLogger('PRECONNECT');
