import type { AuthType } from '@tarn-code/core/models/authType';
import { sanitizeProviderBaseUrl } from '@tarn-code/core/models/providerUrl';

/** The provider and the models in use; a field is there only when it has a value. */
export interface CurrentProvider {
  authType?: string;
  modelId?: string;
  baseUrl?: string;
  fastModelId?: string;
  visionModelId?: string;
}

export function buildCurrent(
  authType?: AuthType,
  modelId?: string,
  baseUrl?: string,
  fastModelId?: string,
  visionModelId?: string,
): CurrentProvider | undefined {
  const current: CurrentProvider = {
    ...(authType && { authType }),
    ...(modelId && { modelId }),
    ...(baseUrl && { baseUrl: sanitizeProviderBaseUrl(baseUrl) }),
    ...(fastModelId && { fastModelId }),
    ...(visionModelId && { visionModelId }),
  };
  return Object.keys(current).length > 0 ? current : undefined;
}
