import type { SlashCommandHost } from '../../slashCommands/registry/runSlashCommand.ts';
import { StateStore } from '../../utils/stateStore.ts';
import type { HistoryItemContent } from '../history/historyItem.ts';

/** The one question that may be open beside the conversation. Neither waits for the other. */
export class SideQuestion {
  /** What is shown until the answer is there. */
  readonly state = new StateStore<HistoryItemContent | null>(null);
  private asking: AbortController | undefined;

  /** Takes the place of the question before. */
  async ask(text: string, host: SlashCommandHost): Promise<void> {
    this.cancel();
    const asking = new AbortController();
    this.asking = asking;
    const isOpen = () => this.asking === asking;
    const { runSlashCommand } = await import('../../slashCommands/registry/runSlashCommand.ts');
    await runSlashCommand(
      text,
      {
        ...host,
        pendingItem: null,
        addItem: (item, timestamp) => {
          if (isOpen()) host.addItem(item, timestamp);
        },
        setPendingItem: item => {
          if (isOpen()) this.state.set(item);
        },
      },
      asking.signal,
    );
    if (isOpen()) this.asking = undefined;
  }

  /** False when there was none. */
  readonly cancel = (): boolean => {
    const { asking } = this;
    if (!asking) return false;
    this.asking = undefined;
    this.state.set(null);
    asking.abort();
    return true;
  };
}
