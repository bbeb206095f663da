import type { RuntimeFetch } from './dispatchers.ts';

/**
 * Follows a server only on its own host. Anywhere else the user's key and conversation would go where
 * nobody has sent them; the platform takes out no more than the usual authorization header.
 */
export function stayOnHost(fetch: RuntimeFetch): RuntimeFetch {
  return async (target, init) => {
    let url = new URL(target instanceof Request ? target.url : target);
    let response = await fetch(target, { ...init, redirect: 'manual' });
    for (let count = 0; count < MAX_REDIRECTS; count++) {
      const location = REDIRECTS.has(response.status) && response.headers.get('location');
      if (!location || !URL.canParse(location, url)) return response;
      const next = new URL(location, url);
      await response.body?.cancel();
      if (
        next.hostname !== url.hostname ||
        (url.protocol === 'https:' && next.protocol !== 'https:')
      )
        throw new RedirectError(next);
      url = next;
      response = await fetch(url, { ...init, redirect: 'manual' });
    }
    return response;
  };
}

const MAX_REDIRECTS = 5;
const REDIRECTS: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);

class RedirectError extends Error {
  override name = 'RedirectError';

  constructor({ origin }: URL) {
    super(
      `The model's server redirects to ${origin}. Your key is not sent there. If that is the right server, set it as the base URL.`,
    );
  }
}
