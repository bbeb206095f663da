/*
 * Turns untyped data into a compression record: an unknown status rejects the whole, while a token
 * count that is no number is merely left out.
 */
import { CompressionStatus } from '@tarn-code/core/engine/compression/compressionStatus';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { CompressionRecord } from './historyItem.ts';

/** What a record says of a compressed conversation; nothing when it is damaged. */
export function readCompression(info: unknown): CompressionRecord | undefined {
  const status = readMember(info, 'compressionStatus');
  const compressionStatus = Object.values(CompressionStatus).find(known => known === status);
  const originalTokenCount = readMember(info, 'originalTokenCount');
  const newTokenCount = readMember(info, 'newTokenCount');
  if (compressionStatus === undefined) return undefined;
  // Spreading false adds no member, so a bad count is absent rather than undefined. A flag must be
  // exactly true; 1 or a missing one gives false.
  return {
    isPending: false,
    compressionStatus,
    ...(typeof originalTokenCount === 'number' && { originalTokenCount }),
    ...(typeof newTokenCount === 'number' && { newTokenCount }),
    originalTokenCountIsEstimated: readMember(info, 'originalTokenCountIsEstimated') === true,
    newTokenCountIsEstimated: readMember(info, 'newTokenCountIsEstimated') === true,
  };
}
