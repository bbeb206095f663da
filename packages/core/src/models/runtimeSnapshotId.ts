import { type AuthType, isAuthType } from './authType.ts';

/**
 * Ids of models that run beside the catalogue: `$runtime|<auth type>|<model id>`. A model id may
 * hold bars of its own, so only the first two separate.
 */
export function buildRuntimeSnapshotId(authType: AuthType, modelId: string): string {
  return `${PREFIX}${authType}|${modelId}`;
}

export function parseRuntimeSnapshotId(
  id: string,
): { authType: AuthType; modelId: string } | undefined {
  if (!id.startsWith(PREFIX)) return undefined;
  const rest = id.slice(PREFIX.length);
  const bar = rest.indexOf('|');
  const authType = rest.slice(0, bar);
  return bar > 0 && isAuthType(authType) ? { authType, modelId: rest.slice(bar + 1) } : undefined;
}

/** The bare model id, also of an id that carries no prefix. */
export function stripRuntimeSnapshotPrefix(id: string): string {
  return parseRuntimeSnapshotId(id)?.modelId ?? id;
}

const PREFIX = '$runtime|';
