import { readText } from '@tarn-code/core/utils/json/members';
import type { FeishuApi } from './feishuApi.ts';
import { ID_PATTERN } from './platform.ts';

/**
 * Shows at a message that the agent works on it. Gives what takes that away again. The answer comes all the
 * same when it fails.
 */
export function addReaction(api: FeishuApi, messageId: string, type: string): () => Promise<void> {
  if (!ID_PATTERN.test(messageId)) return async () => {};
  const path = `/im/v1/messages/${messageId}/reactions`;
  const added = api.call('POST', path, { body: { reaction_type: { emoji_type: type } } });
  return async () => {
    const id = readText((await added)?.data, 'reaction_id') ?? '';
    if (ID_PATTERN.test(id)) await api.call('DELETE', `${path}/${id}`);
  };
}
