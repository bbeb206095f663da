/**
 * Headers that are filled in for each request: the session's id for the maker's own hosts, and the
 * user's own headers that hold a placeholder.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getServiceUrl, SERVICE_HOSTS, type ServiceName } from '../../models/serviceHosts.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { RuntimeFetch } from '../../utils/network/dispatchers.ts';
import { writeStderrLine } from '../../utils/process/standardStreams.ts';

export interface OutboundHeaderConfig {
  getSessionId(): string;
  getOutboundAllowDynamicHeaderValues(): boolean | undefined;
}

export type CustomHeaders = Readonly<Record<string, unknown>>;

type Destination = Parameters<RuntimeFetch>[0];

export const SESSION_ID_HEADER = 'X-Tarn-Session-Id';

/**
 * Wraps the `fetch` of a provider's client. The client has to send the custom headers as its
 * default headers; those with a placeholder are resolved or removed here.
 */
export function wrapFetchWithSessionId(
  fetch: RuntimeFetch,
  config: OutboundHeaderConfig,
  customHeaders: CustomHeaders | undefined,
): RuntimeFetch {
  const hasDynamicHeaders = Object.values(customHeaders ?? {}).some(isDynamicValue);
  if (hasDynamicHeaders) warnIfDynamicHeadersDisabled(customHeaders, config);

  return (destination, init) => {
    const sessionHeaders = Object.entries(buildSessionIdHeaders(config, destination));
    if (sessionHeaders.length === 0 && !hasDynamicHeaders) return fetch(destination, init);

    const headers = new Headers(destination instanceof Request ? destination.headers : undefined);
    for (const [name, value] of new Headers(init?.headers)) headers.set(name, value);
    if (hasDynamicHeaders) applyDynamicHeaderValues(headers, config);
    for (const [name, value] of sessionHeaders) headers.set(name, value);
    return fetch(destination, { ...init, headers });
  };
}

/** Empty unless the request goes, encrypted, to one of the maker's own hosts. */
export function buildSessionIdHeaders(
  config: OutboundHeaderConfig,
  destination: Destination,
): Record<string, string> {
  try {
    const url = new URL(destination instanceof Request ? destination.url : destination);
    if (url.protocol !== 'https:' || !isServiceHost(url.hostname)) return {};
    const sessionId = config.getSessionId();
    return sessionId ? { [SESSION_ID_HEADER]: sessionId } : {};
  } catch (error) {
    logger.warn(
      `Unable to add ${SESSION_ID_HEADER} to outbound request: ${getErrorMessage(error)}`,
    );
    return {};
  }
}

/** For clients that take headers with each request: only the dynamic ones, resolved. */
export function expandDynamicHeaders(
  customHeaders: CustomHeaders | undefined,
  config: OutboundHeaderConfig,
): Record<string, string> {
  const expanded: Record<string, string> = {};
  for (const [name, value] of Object.entries(customHeaders ?? {})) {
    const resolved = isDynamicValue(value) ? resolveDynamicHeaderValue(value, config) : undefined;
    if (resolved !== undefined) expanded[name] = resolved;
  }
  return expanded;
}

export function applyDynamicHeaderValues(headers: Headers, config: OutboundHeaderConfig): void {
  for (const [name, value] of [...headers].filter(([, value]) => isDynamicValue(value))) {
    const resolved = resolveDynamicHeaderValue(value, config);
    if (resolved === undefined) headers.delete(name);
    else headers.set(name, resolved);
  }
}

/** Nothing when the header must not be sent. */
export function resolveDynamicHeaderValue(
  value: unknown,
  config: OutboundHeaderConfig,
): string | undefined {
  if (typeof value !== 'string') return undefined;
  if (!isDynamicValue(value)) return value;
  try {
    if (!config.getOutboundAllowDynamicHeaderValues()) {
      logger.warn(
        'Dropping a customHeaders value containing a runtime placeholder: outboundCorrelation.allowDynamicHeaderValues is not enabled.',
      );
      return undefined;
    }
    let expanded = value.replace(SESSION_ID_FORMS, () => SESSION_ID_TOKEN);
    for (const { token, resolve } of PLACEHOLDERS) {
      if (!expanded.includes(token)) continue;
      const resolved = resolve(config);
      if (!resolved) return undefined;
      expanded = expanded.replaceAll(token, () => resolved);
    }
    return expanded;
  } catch (error) {
    logger.warn(`Unable to expand a customHeaders placeholder: ${getErrorMessage(error)}`);
    return undefined;
  }
}

const SESSION_ID_TOKEN = '${session_id}';

/** People write it as they know it from other tools. */
const SESSION_ID_FORMS = /\$\{\s*session[_-]?id\s*\}/gi;

const PLACEHOLDERS: ReadonlyArray<{
  token: string;
  resolve: (config: OutboundHeaderConfig) => string | undefined;
}> = [{ token: SESSION_ID_TOKEN, resolve: config => config.getSessionId() }];

export function isDynamicValue(value: unknown): value is string {
  return typeof value === 'string' && value.search(SESSION_ID_FORMS) !== -1;
}

/** Tells the user once that headers are left out of the requests, and why. */
export function warnIfDynamicHeadersDisabled(
  customHeaders: CustomHeaders | undefined,
  config: OutboundHeaderConfig,
): void {
  try {
    const names = Object.entries(customHeaders ?? {})
      .filter(([, value]) => isDynamicValue(value))
      .map(([name]) => name);
    if (names.length === 0 || config.getOutboundAllowDynamicHeaderValues()) return;
    const key = names.toSorted().join(',');
    if (warnedNames.has(key)) return;
    warnedNames.add(key);
    writeStderrLine(
      `customHeaders ${names.join(', ')} contain a runtime placeholder, but outboundCorrelation.allowDynamicHeaderValues is not enabled — the header(s) will not be sent. Set it to true in settings.json to allow the value to be filled in per request.`,
    );
  } catch {
    // A warning must not be the reason why a request fails.
  }
}

const warnedNames = new Set<string>();

function isServiceHost(hostname: string): boolean {
  const names = Object.keys(SERVICE_HOSTS) as ServiceName[];
  return names.some(name => new URL(getServiceUrl(name)).hostname === hostname);
}

const logger = createDebugLogger('OUTBOUND_HEADERS');
