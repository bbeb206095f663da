import { randomUUID } from 'node:crypto';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

interface Update {
  sessionUpdate: string;
  _meta?: unknown;
}

/**
 * Editors join the pieces of a message, and know by its id where it ends. What stands by itself, such as
 * a warning in the middle of an answer, is a message of its own. Many editors don't look at the ids yet:
 * with `needsBreaks` it gets lines of its own, too.
 */
export function markMessageBounds<Given extends Update>(
  update: Given,
  { needsBreaks }: { needsBreaks: boolean },
): Given & { messageId?: string } {
  if (!update.sessionUpdate.endsWith('_chunk')) return update;
  const isDiscrete = readMember(update._meta, 'tarnDiscreteMessage') === true;
  const segmentId = readText(readMember(update._meta, 'tarnTranscript'), 'segmentId');
  const messageId = isDiscrete ? randomUUID() : segmentId;
  const text = readText(readMember(update, 'content'), 'text');
  return {
    ...update,
    ...(messageId !== undefined && { messageId }),
    ...(isDiscrete &&
      needsBreaks &&
      text && { content: { type: 'text', text: `\n\n${text}\n\n` } }),
  };
}
