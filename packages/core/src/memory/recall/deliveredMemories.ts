import type { Config } from '../../config/config.ts';
import { keepForSession } from '../../config/sessionState.ts';
import type { RelevantMemoryResult } from '../../engine/client/memoryPrefetch.ts';

/**
 * What the model has read in this conversation, with the time of the file. It is not said twice,
 * unless the file has changed or a summary has taken the place of the text.
 */
export const deliveredMemories = keepForSession(() => new Map<string, number | undefined>());

export function noteDelivered(
  config: Config,
  documents: RelevantMemoryResult['selectedDocs'],
): void {
  const known = deliveredMemories(config);
  for (const { filePath, mtimeMs } of documents) known.set(filePath, mtimeMs);
}
