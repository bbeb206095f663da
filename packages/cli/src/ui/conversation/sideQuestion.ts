import type { SlashCommandHost } from '../../slashCommands/registry/runSlashCommand.ts';
import { stringWidth } from '../../text/textWidth.ts';
import { StateStore } from '../../utils/stateStore.ts';
import type { HistoryItemContent } from '../history/historyItem.ts';
import { terminalSizeStore } from '../terminal/terminalSize.ts';
import type { TurnState } from './turnStore.ts';

/** The one question that may be open beside the conversation. Neither waits for the other. */
export class SideQuestion {
  /** Shown below the turn that runs: replies, and the question that has none yet. */
  readonly state = new StateStore<readonly HistoryItemContent[]>([]);
  private readonly turn: Pick<StateStore<TurnState>, 'get' | 'subscribe'>;
  private asking: AbortController | undefined;
  private question: HistoryItemContent | null = null;
  /** They came in the middle of an answer, and in the history they would tear it apart. */
  private replies: Array<{ item: HistoryItemContent; settle: () => void }> = [];

  constructor(turn: Pick<StateStore<TurnState>, 'get' | 'subscribe'>) {
    this.turn = turn;
    turn.subscribe(() => {
      // Whoever has just made one part of the turn final may add the next at once.
      if (this.replies.length > 0) queueMicrotask(this.settleReplies);
    });
  }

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
          if (!isOpen()) return;
          this.replies.push({ item, settle: () => host.addItem(item, timestamp) });
          if (isShort(item)) this.settleReplies();
          else this.settleAll();
        },
        setPendingItem: item => {
          if (isOpen()) this.showQuestion(item);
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
    this.showQuestion(null);
    asking.abort();
    return true;
  };

  private readonly settleReplies = (): void => {
    const { streamingState, pendingItems } = this.turn.get();
    if (streamingState === 'idle' || pendingItems.length === 0) this.settleAll();
    else this.publish();
  };

  private settleAll(): void {
    const replies = this.replies.splice(0);
    this.publish();
    for (const { settle } of replies) settle();
  }

  private showQuestion(question: HistoryItemContent | null): void {
    this.question = question;
    this.publish();
  }

  private publish(): void {
    const shown = [
      ...this.replies.map(({ item }) => item),
      ...(this.question ? [this.question] : []),
    ];
    if (shown.length + this.state.get().length > 0) this.state.set(shown);
  }
}

/** A longer reply has no room in the live part of the screen, and the user wants to read it now. */
function isShort(item: HistoryItemContent): boolean {
  const text = item.type === 'btw' ? (item.answer ?? '') : '';
  const { rows, columns } = terminalSizeStore.get();
  const count = text
    .split('\n')
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(stringWidth(line) / columns)), 0);
  return count <= rows / 4;
}
