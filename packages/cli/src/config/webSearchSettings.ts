import type { WebSearchSettings } from '@tarn-code/core/config/valueTypes';
import { rememberUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import type { Settings } from './settingsSchema/settingsSchema.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** Nothing when neither environment nor settings say anything about web search. */
export function resolveWebSearchSettings(
  settings: Settings,
  env: Environment = process.env,
): WebSearchSettings | undefined {
  const fromSettings = settings.tools?.webSearch;
  const read = (variable: string) => env[variable]?.trim() || undefined;
  const readFlag = (variable: string) => {
    const text = read(variable);
    return text === undefined ? undefined : isTruthy(text);
  };
  const baseUrl = read('WEB_SEARCH_BASE_URL');
  rememberUsedKeys(read(OWN_KEY_VARIABLE), read('LUMERI_API_KEY'));
  const resolved: WebSearchSettings = {
    enabled: readFlag('ENABLE_WEB_SEARCH') ?? fromSettings?.enabled,
    model: read('WEB_SEARCH_MODEL') ?? fromSettings?.model,
    webExtractor: readFlag('WEB_SEARCH_EXTRACTOR') ?? fromSettings?.webExtractor,
    baseUrl,
    // The key itself stays in the environment, out of everything that is logged or shown.
    apiKeyEnv: baseUrl && (read(OWN_KEY_VARIABLE) ? OWN_KEY_VARIABLE : 'LUMERI_API_KEY'),
  };
  return Object.values(resolved).some(value => value !== undefined) ? resolved : undefined;
}

export function isTruthy(text: string): boolean {
  return ['1', 'true', 'yes', 'on'].includes(text.trim().toLowerCase());
}

const OWN_KEY_VARIABLE = 'WEB_SEARCH_API_KEY';
