import { isAbortError, normalizeError } from '../errors/errors.ts';

/** A request that got no answer. Names the host alone: paths and queries may hold keys. */
export class NetworkError extends TypeError {
  override name = 'NetworkError';
}

/** The server leads to a place where the request does not go. */
export class RedirectError extends NetworkError {
  override name = 'RedirectError';
}

/** The HTTP client says "fetch failed", or quotes the whole address. */
export function nameHost(error: unknown, url: URL): unknown {
  if (isAbortError(error) || error instanceof NetworkError) return error;
  const reason = normalizeError(error);
  const isQuoting = reason.message.includes(url.href);
  const cause = isQuoting ? new Error(reason.message.replaceAll(url.href, url.host)) : reason;
  return new NetworkError(`The request to ${url.host} failed`, { cause: reason.cause ?? cause });
}
