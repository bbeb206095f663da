import { StateStore } from '../../../utils/stateStore.ts';
import type { VirtualizedListHandle } from '../../components/history/VirtualizedList.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';

/** Joins the list of the conversation with the keys that move it, and the row that tells of it. */
export class ScrollControl {
  /** While it is on the screen. */
  list: VirtualizedListHandle | null = null;
  /** Rows that came below what the user is reading; a word about his last click. */
  readonly state = new StateStore<{ newRows: number; notice?: string | undefined }>({ newRows: 0 });
  private timer: NodeJS.Timeout | undefined;

  setNewRows(newRows: number): void {
    const state = this.state.get();
    if (state.newRows !== newRows) this.state.set({ ...state, newRows });
  }

  /** What a key does here. A dialog has its own use for the keys that turn pages. */
  findMove(key: KeypressEvent, hasDialog: boolean): (() => void) | undefined {
    const { list } = this;
    if (!list) return undefined;
    if (keyMatchers.scrollUp(key)) return () => list.scrollBy(-1);
    if (keyMatchers.scrollDown(key)) return () => list.scrollBy(1);
    if (hasDialog) return undefined;
    if (keyMatchers.pageUp(key)) return () => list.scrollBy(-list.getPageHeight());
    if (keyMatchers.pageDown(key)) return () => list.scrollBy(list.getPageHeight());
    if (keyMatchers.scrollToStart(key)) return list.scrollToStart;
    return keyMatchers.scrollToEnd(key) ? list.scrollToEnd : undefined;
  }

  /** For a moment. */
  say(notice: string, durationMs = NOTICE_MS): void {
    clearTimeout(this.timer);
    this.state.set({ ...this.state.get(), notice });
    this.timer = setTimeout(
      () => this.state.set({ ...this.state.get(), notice: undefined }),
      durationMs,
    );
    this.timer.unref();
  }
}

const NOTICE_MS = 1_000;
