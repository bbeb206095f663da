import type { Environment } from '@tarn-code/core/models/authType';
import { getServiceUrl, type ServiceName } from '@tarn-code/core/models/serviceHosts';
import { rememberUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import type { LoadedSettings } from '../config/settings/settings.ts';

/** The key of a speech service: that of the model's own variable, or for the maker's services the usual one. */
export function readApiKey(
  settings: LoadedSettings,
  model: { envKey?: string | undefined },
  baseUrl: string,
  env: Environment = process.env,
): string | undefined {
  const isOwnService = isTarnBaseUrl(baseUrl, env);
  if (!model.envKey && !isOwnService) return undefined;
  const variable = model.envKey ?? DEFAULT_OPENAI_API_KEY;
  const key =
    env[variable]?.trim() ||
    readKey(settings.merged.env?.[variable]) ||
    (model.envKey ? undefined : readKey(settings.merged.security?.auth?.apiKey));
  if (key) rememberUsedKeys(key);
  return key || undefined;
}

/** Whether an address leads to a host of the maker's services, or to one below it. */
export function isTarnBaseUrl(baseUrl: string, env: Environment = process.env): boolean {
  if (!URL.canParse(baseUrl)) return false;
  const { host } = new URL(baseUrl);
  return SERVICES.some(service => {
    const own = new URL(getServiceUrl(service, env)).host;
    return host === own || host.endsWith(`.${own}`);
  });
}

const SERVICES: readonly ServiceName[] = ['lumeri', 'velloc', 'quorrel'];
const DEFAULT_OPENAI_API_KEY = 'OPENAI_API_KEY';

function readKey(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() : undefined;
}
