import {
  createDispatcherFetch,
  getModelDispatcher,
  type RuntimeFetch,
} from '../../utils/network/dispatchers.ts';
import { limitErrorBody } from './answerLimits.ts';
import { replaceHalfCharacters } from './halfCharacters.ts';

/**
 * What a provider's client library is constructed with. Its requests go through the pool that all
 * model calls share, where no time-out of the transport cuts a slow answer: the client and the
 * stream guards have their own.
 */
export function buildRuntimeFetchOptions(proxyUrl: string | undefined): { fetch: RuntimeFetch } {
  const fetch = createDispatcherFetch(() => getModelDispatcher(proxyUrl));
  return {
    fetch: async (target, init) => {
      const isText = typeof init?.body === 'string';
      const body = isText ? { body: replaceHalfCharacters(String(init.body)) } : {};
      return limitErrorBody(await fetch(target, { ...init, ...body }));
    },
  };
}
