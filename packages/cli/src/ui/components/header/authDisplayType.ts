/*
 * Finds a short key or a provider's label for the way a session is signed in, and turns the keys
 * into translated text for the banner. A known provider goes before the plain sign-in type.
 */
import { resolveMetadataKey } from '@tarn-code/core/models/providerSetup/installPlan';
import { findProviderByCredentials } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { t } from '../../../i18n/translate.ts';

/** How the session is signed in: one of our short names, or the label of a known provider. */
export function getAuthDisplayType(
  authType: string | undefined,
  baseUrl?: string,
  apiKeyEnvKey?: string,
): string {
  if (!authType) return 'unknown';
  const provider = findProviderByCredentials(baseUrl, apiKeyEnvKey);
  if (provider && resolveMetadataKey(provider)) return provider.label;
  return authType === 'tarn-oauth' ? 'tarn_oauth' : 'api_key';
}

export function formatAuthDisplayType(authDisplayType: string | undefined): string {
  switch (authDisplayType?.trim()) {
    case undefined:
    case '':
    case 'unknown':
      return t('Unknown');
    case 'tarn_oauth':
      return t('Tarn OAuth');
    case 'velloc':
      return t('Velloc');
    case 'api_key':
      return t('API Key');
    default:
      // Provider labels end up here and are shown as they are; trimming serves only the comparison
      // above.
      return authDisplayType ?? '';
  }
}
