// How a model is named in lists and settings. Both interfaces use these functions.
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';

export interface ModelSelection {
  /** Empty for a bare id. */
  authType: string;
  modelId: string;
  baseUrl?: string;
}

/** Tells models of one name at several endpoints apart. */
export function buildModelSelectionKey(model: AvailableModel): string {
  if (model.runtimeSnapshotId) return model.runtimeSnapshotId;
  const key = `${model.authType}::${model.id}`;
  return model.registryBaseUrl === undefined ? key : `${key}\0${model.registryBaseUrl}`;
}

export function parseModelSelectionKey(key: string): ModelSelection {
  const separator = key.indexOf('::');
  if (separator < 0) return { authType: '', modelId: key };
  const authType = key.slice(0, separator);
  const rest = key.slice(separator + 2);
  const end = rest.indexOf('\0');
  if (end < 0) return { authType, modelId: rest };
  return { authType, modelId: rest.slice(0, end), baseUrl: rest.slice(end + 1) };
}

/** The form in which the settings name a model for side tasks. */
export function encodeAuxModelSelector(key: string): string {
  if (key.startsWith('$runtime|')) {
    const [, authType, modelId] = key.split('|');
    return authType && modelId ? `${authType}:${modelId}` : key;
  }
  if (!key.includes('::')) return key;
  const { authType, modelId } = parseModelSelectionKey(key);
  return `${authType}:${modelId}`;
}
