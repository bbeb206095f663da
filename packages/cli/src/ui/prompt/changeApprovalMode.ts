import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import type { HistoryItemContent } from '../history/historyItem.ts';

type AddItem = (item: HistoryItemContent) => unknown;

/** Fails, before anything has changed, where the mode is not allowed. */
export async function changeApprovalMode(
  config: Config,
  mode: ApprovalMode,
  addItem: AddItem,
): Promise<void> {
  const isNew = config.getApprovalMode() !== mode;
  config.setApprovalMode(mode);
  if (isNew) await explainApprovalMode(config, addItem);
}

/** Only mode `auto` needs words: it costs requests, and sets rules of the user aside. */
export async function explainApprovalMode(config: Config, addItem: AddItem): Promise<void> {
  if (config.getApprovalMode() !== ApprovalMode.AUTO) return;
  const { getAutoModeNotices } = await import('./autoModeNotices.ts');
  for (const item of getAutoModeNotices(config)) addItem(item);
}
