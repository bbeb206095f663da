import {
  type RewoundConversation,
  rewindConversation,
} from '@tarn-code/core/engine/conversation/rewindConversation';
import { t } from '../../i18n/translate.ts';
import type { HistoryItem } from '../history/historyItem.ts';
import type { InterfaceSession } from './interfaceSession.ts';

export type RestoreChoice = 'both' | 'conversation' | 'code' | 'cancel';

export type PromptItem = Extract<HistoryItem, { type: 'user' }> & { promptId: string };

/** The prompts to before which the session can be taken back, the oldest first. */
export function listRewindTurns(items: readonly HistoryItem[]): PromptItem[] {
  return items.filter(
    (item): item is PromptItem => item.type === 'user' && item.promptId !== undefined,
  );
}

/** Files first: when one of them can't be restored, the conversation about them stays as it is. */
export async function rewind(
  session: InterfaceSession,
  item: PromptItem,
  choice: RestoreChoice,
): Promise<void> {
  if (choice === 'cancel') return;
  const { config } = session.starting;
  const { history, requests } = session;
  const result: Partial<RewoundConversation> | undefined =
    choice === 'code'
      ? await config.getFileHistoryService()?.rewind(item.promptId, false)
      : await rewindConversation(config, item.promptId, { rewindFiles: choice === 'both' });
  const { filesChanged = [], filesFailed = [], folder } = result ?? {};
  if (filesFailed.length > 0) {
    throw new Error(
      t('These files could not be restored, so the conversation stays as it is: {{files}}', {
        files: filesFailed.join(', '),
      }),
    );
  }
  if (choice !== 'code') {
    const items = history.items.get();
    history.loadHistory(
      items.slice(
        0,
        items.findIndex(({ id }) => id === item.id),
      ),
    );
    // The last thing left on the screen may be that it works elsewhere.
    if (folder) {
      history.addItem({ type: 'info', text: t('Now working in {{folder}}', { folder }) });
    }
    requests.send({ type: 'restore_prompt', text: session.prompts.findSentText(item.text) });
  }
  if (choice === 'conversation') return;
  history.addItem({
    type: 'info',
    text: t('Restored files: {{count}}', { count: String(filesChanged.length) }),
  });
}
