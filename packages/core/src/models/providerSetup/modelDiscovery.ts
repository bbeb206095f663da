import { parseJson } from '../../utils/json/parseJson.ts';
import { boundedFetch } from '../../utils/network/boundedFetch.ts';
import type { ProviderModelSpec } from './providerSetupTypes.ts';

export interface DiscoveryRequest {
  baseUrl: string;
  apiKey: string;
  staticModels: readonly ProviderModelSpec[];
  signal?: AbortSignal;
  /** The endpoint does not know the key, and so will refuse all that follows. */
  onKeyRefused?: () => void;
}

/** The models that an endpoint serves. Nothing after any failure: then the known list has to do. */
export async function discoverProviderModels({
  baseUrl,
  apiKey,
  staticModels,
  signal,
  onKeyRefused,
}: DiscoveryRequest): Promise<ProviderModelSpec[] | undefined> {
  const url = baseUrl.trim();
  const key = apiKey.trim();
  if (!url || !key) return undefined;
  const answer = await boundedFetch(`${url.replace(/(?<!\/)\/+$/, '')}/models`, {
    headers: { Accept: 'application/json', Authorization: `Bearer ${key}` },
    timeoutMs: 5_000,
    maxBytes: 1024 * 1024,
    maxRedirects: 2,
    signal,
  });
  if (answer.kind === 'response' && answer.status === 401) onKeyRefused?.();
  if (answer.kind !== 'response' || !answer.ok) return undefined;
  const ids = readModelIds(parseJson(answer.body.toString()));
  return ids && mergeModelSpecs(ids, staticModels);
}

/** One item that is no model makes the whole answer doubtful. */
export function readModelIds(value: unknown): string[] | undefined {
  if (typeof value !== 'object' || value === null || !('data' in value)) return undefined;
  if (!Array.isArray(value.data)) return undefined;
  const ids = value.data.map((item: unknown) =>
    typeof item === 'object' && item !== null && 'id' in item ? item.id : undefined,
  );
  if (!ids.every(id => typeof id === 'string')) return undefined;
  const usable = new Set(ids.map(id => id.trim()).filter(id => USABLE_ID.test(id)));
  return usable.size > 0 ? [...usable] : undefined;
}

const USABLE_ID = /^[^\s\p{C}]{1,200}$/u;

export function mergeModelSpecs(
  ids: readonly string[],
  staticModels: readonly ProviderModelSpec[],
): ProviderModelSpec[] {
  const known = staticModels.filter(({ id }) => ids.includes(id));
  const knownIds = new Set(staticModels.map(({ id }) => id));
  return [...known, ...ids.filter(id => !knownIds.has(id)).map(id => ({ id }))];
}
