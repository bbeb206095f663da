import { resolveProviderProtocol } from '@tarn-code/core/models/providerLookup';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { SettingScope } from '../../../config/settings/settings.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { type ParsedBody, RequestError } from '../../http/requestParsing.ts';
import { openWorkspaceSettings, persistEntry } from '../../services/settings/persistSettings.ts';
import { reloadProviders } from '../../services/settings/settingsChanges.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** Takes one model out of the settings. */
export function registerWorkspaceModelRoutes(routes: ServeRoutes): void {
  onWorkspace(
    routes,
    'delete',
    '/models',
    { isStrict: true },
    async ({ runtime, body, assertOpen }) => {
      const target = parseTarget(body);
      const { workspace, merged } = openWorkspaceSettings(runtime);
      const isOfWorkspace = workspace.originalSettings.modelProviders !== undefined;
      const scope = isOfWorkspace ? SettingScope.Workspace : SettingScope.User;
      let result: ModelRemoval = { next: {}, removed: false };
      const change = (present: unknown) => {
        result = removeModelFromProviders(present, merged.providerProtocol, target);
        return result.removed ? result.next : present;
      };
      await persistEntry(runtime, { scope, path: ['modelProviders'], change }, assertOpen);
      const { removed, removedBaseUrl } = result;
      const reload = removed
        ? await reloadProviders(routes.daemon, runtime, isOfWorkspace ? 'workspace' : 'user')
        : undefined;
      return {
        removed,
        ...(removedBaseUrl !== undefined && { removedBaseUrl }),
        ...(reload && { reload }),
      };
    },
  );
}

export interface ModelTarget {
  authType: string;
  modelId: string;
  baseUrl?: string;
}

export interface ModelRemoval {
  next: Record<string, unknown>;
  removed: boolean;
  removedBaseUrl?: string;
}

export function parseTarget({ authType, modelId, baseUrl }: ParsedBody): ModelTarget {
  if (typeof authType !== 'string' || !authType.trim()) {
    throw new RequestError('`authType` is required', 'invalid_auth_type');
  }
  if (typeof modelId !== 'string' || !modelId.trim()) {
    throw new RequestError('`modelId` is required', 'invalid_model_id');
  }
  if (baseUrl !== undefined && typeof baseUrl !== 'string') {
    throw new RequestError('`baseUrl` must be a string', 'invalid_base_url');
  }
  if (baseUrl !== undefined && baseUrl.length > MAX_FIELD_LENGTH) {
    throw new RequestError('`baseUrl` exceeds length limit', 'invalid_base_url');
  }
  if (authType.length > MAX_FIELD_LENGTH || modelId.length > MAX_FIELD_LENGTH) {
    throw new RequestError('field exceeds length limit', 'invalid_field');
  }
  const address = baseUrl?.trim();
  return {
    authType: authType.trim(),
    modelId: modelId.trim(),
    ...(address && { baseUrl: address }),
  };
}

/** The very entry, or the first one of that name when none has this address. */
export function removeModelFromProviders(
  given: unknown,
  providerProtocol: Readonly<Record<string, string>> | undefined,
  { authType, modelId, baseUrl }: ModelTarget,
): ModelRemoval {
  const providers = isRecord(given) ? given : {};
  const found = Object.entries(providers)
    .filter(([key]) => (resolveProviderProtocol(key, providerProtocol) ?? key) === authType)
    .flatMap(([key, models]) =>
      Array.isArray(models) ? models.map((model: unknown) => ({ key, models, model })) : [],
    )
    .filter(({ model }) => readMember(model, 'id') === modelId);
  const chosen =
    found.find(({ model }) => !baseUrl || readText(model, 'baseUrl') === baseUrl) ?? found[0];
  if (!chosen) return { next: providers, removed: false };
  const { key, models, model } = chosen;
  const removedBaseUrl = readText(model, 'baseUrl');
  return {
    next: { ...providers, [key]: models.filter(each => each !== model) },
    removed: true,
    ...(removedBaseUrl && { removedBaseUrl }),
  };
}

const MAX_FIELD_LENGTH = 512;
