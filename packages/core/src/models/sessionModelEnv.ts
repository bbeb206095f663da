import { createHash } from 'node:crypto';
import type { ContentGeneratorConfig } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import { registerSessionModel } from '../runtime/sessionModels.ts';
import type { RegistryBaseUrl } from './modelRegistry.ts';

/** What names the model of a session. */
export interface ModelUser {
  ownsModelEnvSlot: boolean;
  getSessionId(): string;
  getModel(): string;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
  getCurrentModelRegistryBaseUrl(): RegistryBaseUrl;
  resolvedModelIdentity(): string;
}

/**
 * Tells child processes which model the session uses. One process may serve several sessions, so
 * each has its entry; the process-wide variables belong to the one session that owns them.
 */
export function publishModelEnv(config: ModelUser): void {
  if (typeof process === 'undefined' || !process.env) return;
  const model = config.getModel();
  if (!model) return;
  const identity = config.resolvedModelIdentity();
  registerSessionModel(config.getSessionId(), { model, identity });
  if (!config.ownsModelEnvSlot) return;
  process.env['TARN_CODE_MODEL'] = model;
  process.env['TARN_CODE_MODEL_IDENTITY'] = identity;
}

/**
 * Names a model together with where it runs. The digest tells two providers of one id apart
 * without showing the endpoint, which may carry a tenant or a token.
 */
export function resolvedModelIdentity(
  config: ModelUser,
  modelId: string = config.getModel(),
  generator: ContentGeneratorConfig | undefined = config.getContentGeneratorConfig(),
): string {
  const authType = generator?.authType ?? '';
  const registryBaseUrl =
    modelId === config.getModel() ? config.getCurrentModelRegistryBaseUrl() : undefined;
  const baseUrl = generator?.baseUrl || registryBaseUrl || '';
  if (!authType && !baseUrl) return modelId;
  const digest = createHash('sha256').update(`${authType}\0${baseUrl}`, 'utf8').digest('hex');
  return `${modelId}@${digest.slice(0, 8)}`;
}
