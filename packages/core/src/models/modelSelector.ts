import { type AuthType, isAuthType } from './authType.ts';

export interface ModelSelector {
  authType?: AuthType;
  modelId: string;
}

/**
 * Reads `model` or `openai:model`. Only an auth type before the first colon counts as one, since
 * ids like `llama3:8b` hold colons of their own. With a context, a bare id stays with the auth
 * type in use, also when none of its models matches.
 */
export function resolveModelId(
  selector: string,
  context?: { authType: AuthType },
): ModelSelector | undefined {
  const text = selector.trim();
  if (!text) return undefined;
  const colon = text.indexOf(':');
  const authType = text.slice(0, colon);
  if (colon === -1 || !isAuthType(authType)) return { ...context, modelId: text };
  const modelId = text.slice(colon + 1).trim();
  if (!modelId)
    throw new Error(`Model selector "${selector}" names no model after "${authType}:".`);
  return { authType, modelId };
}

export interface VisionModelSetting {
  selector: string;
  /** Pins the model to one endpoint. */
  baseUrl?: string;
}

/** The settings of side models may pin an endpoint behind a NUL character. */
export function parseVisionModelSetting(
  setting: string | undefined,
): VisionModelSetting | undefined {
  const [selector, ...rest] = (setting ?? '').split('\0');
  const baseUrl = rest.join('\0');
  if (!selector) return undefined;
  return baseUrl ? { selector, baseUrl } : { selector };
}
