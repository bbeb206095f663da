/**
 * How the last request of the conversation began. A request beside the conversation begins likewise, and
 * the provider finds most of the request in its cache.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { cloneContents } from '../chat/toolCallIds.ts';
import type { Content } from '../content/contentTypes.ts';
import type { GenerateContentConfig } from '../contentGenerator/contentGenerator.ts';

export interface CacheSafeParams {
  generationConfig: GenerateContentConfig;
  history: readonly Content[];
  model: string;
  /** Rises whenever instructions or tools have changed. */
  version: number;
  sessionId: string | undefined;
}

let slot: CacheSafeParams | undefined;

export function saveCacheSafeParams(
  generationConfig: GenerateContentConfig,
  history: readonly Content[],
  model: string,
  sessionId?: string,
): void {
  const isSame = slot !== undefined && beginsLike(slot.generationConfig, generationConfig);
  const version = (slot?.version ?? 0) + (isSame ? 0 : 1);
  // A chat replaces its settings and entries and never changes them, so that readers may copy later.
  slot = { generationConfig, history: [...history], model, version, sessionId };
}

/** A copy; nothing when another session has spoken last. */
export function getCacheSafeParams(expectedSessionId?: string): CacheSafeParams | null {
  if (!slot) return null;
  if (expectedSessionId !== undefined && expectedSessionId !== slot.sessionId) {
    logger.debug(
      `CacheSafeParams session_mismatch: requested=${expectedSessionId}, cached=${slot.sessionId ?? '(none)'}`,
    );
    return null;
  }
  const { abortSignal: _, ...settings } = slot.generationConfig;
  return {
    ...slot,
    generationConfig: structuredClone(settings),
    history: cloneContents(slot.history),
  };
}

/** Asked after each request, and most of the time it is the same object. */
function beginsLike(one: GenerateContentConfig, other: GenerateContentConfig): boolean {
  const keys = ['systemInstruction', 'tools'] as const;
  return keys.every(
    key => one[key] === other[key] || JSON.stringify(one[key]) === JSON.stringify(other[key]),
  );
}

const logger = createDebugLogger('CONVERSATION');
