import { createHash } from 'node:crypto';
import { type AuthType, isAuthType } from './authType.ts';
import type { AvailableModel, RegistryBaseUrl } from './modelRegistry.ts';

/** One model as an editor sees it. */
export interface AcpModelOption {
  /** Unique among the options; the editor sends it back. */
  modelId: string;
  /** What a switch to this option uses, and what the session then reports as its model. */
  effectiveModelId: string;
  model: AvailableModel;
}

export interface AcpModelSelection {
  modelId: string;
  authType: AuthType;
  baseUrl?: string;
  /** Only for models of the catalogue; null for one without an endpoint of its own. */
  registryBaseUrl?: string | null;
  isRuntime: boolean;
}

/** Begins the ids of further endpoints of one model. */
export const ACP_ROUTE_ID_PREFIX = '$route|';

/**
 * The first entry of an id is offered as `m(openai)`. Further endpoints of it get an id that
 * tells them apart without showing the endpoint, which may carry a tenant or a token.
 */
export function buildAcpModelOptions(models: readonly AvailableModel[]): AcpModelOption[] {
  const taken = new Set<string>();
  return models.map(model => {
    const snapshotId = model.isRuntimeModel ? model.runtimeSnapshotId : undefined;
    const plainId = snapshotId ?? formatAcpModelId(model.id, model.authType);
    const modelId = taken.has(plainId) ? buildRouteId(model) : plainId;
    taken.add(modelId);
    return { modelId, effectiveModelId: snapshotId ?? model.id, model };
  });
}

export function formatAcpModelId(modelId: string, authType: AuthType): string {
  return `${modelId}(${authType})`;
}

export function parseAcpModelOption(text: string): { modelId: string; authType?: AuthType } {
  const trimmed = text.trim();
  const open = trimmed.lastIndexOf('(');
  const authType = trimmed.slice(open + 1, -1);
  return open !== -1 && trimmed.endsWith(')') && isAuthType(authType)
    ? { modelId: trimmed.slice(0, open), authType }
    : { modelId: trimmed };
}

export function resolveAcpModelOption(
  text: string,
  models: readonly AvailableModel[],
): AcpModelSelection | undefined {
  const wanted = text.trim();
  const option = buildAcpModelOptions(models).find(({ modelId }) => modelId === wanted);
  if (!option) return undefined;
  const { model, effectiveModelId } = option;
  const isRuntime = model.isRuntimeModel === true;
  return {
    modelId: effectiveModelId,
    authType: model.authType,
    ...(model.registryBaseUrl === undefined ? {} : { baseUrl: model.registryBaseUrl }),
    ...(isRuntime ? {} : { registryBaseUrl: model.registryBaseUrl ?? null }),
    isRuntime,
  };
}

/** The option to report as the current one. */
export function getCurrentAcpModelId(
  options: readonly AcpModelOption[],
  modelId: string | undefined,
  authType: AuthType | undefined,
  registryBaseUrl?: RegistryBaseUrl,
): string | undefined {
  if (!modelId || !authType) return modelId;
  const matches = options.filter(
    option => option.effectiveModelId === modelId && option.model.authType === authType,
  );
  const [first] = matches;
  if (first?.model.isRuntimeModel) return first.modelId;
  if (registryBaseUrl !== undefined) {
    const match = matches.find(it => (it.model.registryBaseUrl ?? null) === registryBaseUrl);
    return match?.modelId ?? modelId;
  }
  return first && matches.length === 1 ? first.modelId : formatAcpModelId(modelId, authType);
}

function buildRouteId({ authType, id, baseUrl }: AvailableModel): string {
  const digest = createHash('sha256')
    .update(`${authType}\0${id}\0${baseUrl ?? ''}`)
    .digest('hex');
  return `${ACP_ROUTE_ID_PREFIX}${digest.slice(0, 12)}`;
}
