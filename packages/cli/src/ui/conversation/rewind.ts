import { keepForSession } from '@tarn-code/core/config/sessionState';
import {
  canUndoRewind,
  type RewoundConversation,
  rewindConversation,
  undoRewind,
} from '@tarn-code/core/engine/conversation/rewindConversation';
import type { ReplacedCopies } from '@tarn-code/core/sessions/fileHistory/fileHistoryService';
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
  restoresOutside = false,
): Promise<void> {
  if (choice === 'cancel') return;
  assertIdle(session);
  const { config } = session.starting;
  const { history, requests } = session;
  const shown = canUndoRewind(config) ? shownBefore(config).items : history.items.get();
  const result: Partial<RewoundConversation> | undefined =
    choice === 'code'
      ? await config.getFileHistoryService()?.rewind(item.promptId, {
          truncateHistory: false,
          restoresOutside,
        })
      : await rewindConversation(config, item.promptId, {
          rewindFiles: choice === 'both',
          restoresOutside,
        });
  const { filesChanged = [], filesFailed = [], folder } = result ?? {};
  assertAllRestored(filesFailed);
  if (choice !== 'code') {
    shownBefore(config).items = shown;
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
  reportRestored(session, filesChanged);
}

/** What stood on the screen before the last rewind. */
const shownBefore = keepForSession<{ items: readonly HistoryItem[] }>(() => ({ items: [] }));

/** Brings back the conversation as it was before the last rewind. */
export async function undoRewoundConversation(session: InterfaceSession): Promise<void> {
  assertIdle(session);
  const { config } = session.starting;
  await undoRewind(config);
  session.history.loadHistory(shownBefore(config).items);
  shownBefore(config).items = [];
}

/** What the files held before the last restore, or before an older one. */
export async function undoRestore(
  session: InterfaceSession,
  replaced?: ReplacedCopies,
): Promise<void> {
  assertIdle(session);
  const result = await session.starting.config.getFileHistoryService()?.undoRestore(replaced);
  assertAllRestored(result?.filesFailed ?? []);
  reportRestored(session, result?.filesChanged ?? []);
}

/** A turn may have begun while the dialog was open. It would go on without the prompt that it answers. */
function assertIdle({ turns }: InterfaceSession): void {
  if (turns.isIdle()) return;
  throw new Error(t('The session can only be changed when the agent is not working.'));
}

function assertAllRestored(filesFailed: readonly string[]): void {
  if (filesFailed.length === 0) return;
  throw new Error(
    t('These files could not be restored, so the conversation stays as it is: {{files}}', {
      files: filesFailed.join(', '),
    }),
  );
}

function reportRestored({ history }: InterfaceSession, files: readonly string[]): void {
  const count = t('Restored files: {{count}}', { count: String(files.length) });
  const undo = t('/rewind can undo it.');
  history.addItem({ type: 'info', text: files.length > 0 ? `${count}. ${undo}` : count });
}
