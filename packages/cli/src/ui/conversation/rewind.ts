import { keepForSession } from '@tarn-code/core/config/sessionState';
import {
  canUndoRewind,
  type RewoundConversation,
  rewindConversation,
  undoRewind,
} from '@tarn-code/core/engine/conversation/rewindConversation';
import type { ReplacedCopies } from '@tarn-code/core/sessions/fileHistory/fileHistoryService';
import { t } from '../../i18n/translate.ts';
import { findHiddenItems, keepNewestItems } from '../history/collapseOnResume.ts';
import type { HistoryItem } from '../history/historyItem.ts';
import type { HistoryStore } from '../history/historyStore.ts';
import type { InterfaceSession } from './interfaceSession.ts';

export type RestoreChoice = 'both' | 'conversation' | 'code' | 'cancel';

export type PromptItem = Extract<HistoryItem, { type: 'user' }> & { promptId: string };

/** The prompts to before which the session can be taken back, the oldest first. */
export function listRewindTurns({ hidden, items }: HistoryStore): PromptItem[] {
  return [...hidden, ...items.get()].filter(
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
  await changeBetweenTurns(session, () => takeBack(session, item, choice, restoresOutside));
}

/** News may come at any time, and would open a turn in a conversation that is about to be another one. */
function changeBetweenTurns(
  { turns, prompts }: InterfaceSession,
  change: () => Promise<void>,
): Promise<void> {
  return turns.runBetweenTurns(change).finally(prompts.drain);
}

async function takeBack(
  session: InterfaceSession,
  item: PromptItem,
  choice: Exclude<RestoreChoice, 'cancel'>,
  restoresOutside: boolean,
): Promise<void> {
  const { config } = session.starting;
  const { history, requests } = session;
  const before = canUndoRewind(config)
    ? shownBefore(config)
    : { items: history.items.get(), hidden: history.hidden };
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
    cutHistory(history, item);
    const keptCount = history.items.get().length;
    Object.assign(shownBefore(config), { ...before, keptCount });
    // The last thing left on the screen may be that it works elsewhere.
    if (folder) {
      history.addItem({ type: 'info', text: t('Now working in {{folder}}', { folder }) });
    }
    requests.send({ type: 'restore_prompt', text: session.prompts.findSentText(item.text) });
  }
  if (choice === 'conversation') return;
  reportRestored(session, filesChanged);
}

function cutHistory(history: HistoryStore, { id }: PromptItem): void {
  const { hidden } = history;
  // The line that counts the hidden entries has the id of one of them.
  const isPrompt = (item: HistoryItem) => item.type === 'user' && item.id === id;
  const items = history.items.get();
  const index = items.findIndex(isPrompt);
  if (index >= 0) {
    history.loadHistory(items.slice(0, index), hidden);
    return;
  }
  const kept = hidden.slice(0, hidden.findIndex(isPrompt));
  const shown = keepNewestItems(kept);
  history.loadHistory(shown, findHiddenItems(kept, shown));
}

/** The history before the last rewind. */
const shownBefore = keepForSession<ShownHistory>(() => ({ items: [], hidden: [], keptCount: 0 }));

interface ShownHistory {
  items: readonly HistoryItem[];
  hidden: readonly HistoryItem[];
  /** How many entries the rewind has left on the screen. */
  keptCount: number;
}

/** Brings back the conversation as it was before the last rewind. */
export function undoRewoundConversation(session: InterfaceSession): Promise<void> {
  const { history, starting } = session;
  const { config } = starting;
  return changeBetweenTurns(session, async () => {
    await undoRewind(config);
    const { items, hidden, keptCount } = shownBefore(config);
    // The agent may have worked since, on news or for a shell command.
    const since = history.items.get().slice(keptCount);
    history.loadHistory(items, hidden);
    for (const { id: _, timestamp, ...item } of since) history.addItem(item, timestamp?.getTime());
    Object.assign(shownBefore(config), { items: [], hidden: [] });
  });
}

/** What the files held before the last restore, or before an older one. */
export function undoRestore(session: InterfaceSession, replaced?: ReplacedCopies): Promise<void> {
  return changeBetweenTurns(session, async () => {
    const result = await session.starting.config.getFileHistoryService()?.undoRestore(replaced);
    assertAllRestored(result?.filesFailed ?? []);
    reportRestored(session, result?.filesChanged ?? []);
  });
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
