import { cpLen } from '../../text/textWidth.ts';
import type { StateStore } from '../../utils/stateStore.ts';
import {
  addToHistoryFile,
  getShellHistoryPath,
  HistoryWalk,
  readHistoryFile,
} from './inputHistory.ts';
import type { PromptControllerOptions, PromptState } from './promptHost.ts';

/** What stands in the input, as it would be sent. */
interface Draft {
  get: () => string;
  recall: (text: string) => void;
}

/** What was sent before, to the model or to the shell, and the ways back to it. */
export class EarlierLines {
  readonly prompts = new HistoryWalk();
  private readonly shellCommands = new HistoryWalk();
  private readonly state: StateStore<PromptState>;
  private readonly getOptions: () => PromptControllerOptions;
  private readonly draft: Draft;
  private hasLoadedShellCommands = false;
  private draftBeforeSearch = '';

  constructor(
    state: StateStore<PromptState>,
    getOptions: () => PromptControllerOptions,
    draft: Draft,
  ) {
    this.state = state;
    this.getOptions = getOptions;
    this.draft = draft;
  }

  private get current(): HistoryWalk {
    return this.state.get().shellModeActive ? this.shellCommands : this.prompts;
  }

  loadShellCommands(): void {
    if (this.hasLoadedShellCommands) return;
    this.hasLoadedShellCommands = true;
    void readHistoryFile(getShellHistoryPath(this.getOptions().targetDir)).then(entries =>
      this.shellCommands.addOlder(entries.reverse()),
    );
  }

  addShellCommand(command: string, targetDir: string): void {
    this.shellCommands.add(command);
    void addToHistoryFile(getShellHistoryPath(targetDir), command);
  }

  /** For one that was never sent. */
  addDraft(draft: string): void {
    if (draft.trim() && !this.current.getEntries().includes(draft)) this.current.add(draft);
  }

  /** The next line begins at the newest again. */
  reset(): void {
    this.prompts.reset();
    this.shellCommands.reset();
  }

  // By the keys for up and down

  goUp(): void {
    const entry = this.current.navigateUp(this.draft.get());
    if (entry !== undefined) this.showEntry(entry);
  }

  /** Only from the very end, so that the key also leads through a long prompt. */
  goDown(): boolean {
    const { buffer, host } = this.getOptions();
    if (this.isPassingEntry()) {
      this.showEntry(this.current.navigateDown(this.draft.get()) ?? '');
      return true;
    }
    if (buffer.visualCursor[0] < buffer.allVisualLines.length - 1) return false;
    if (buffer.cursorOffset < cpLen(buffer.text)) {
      buffer.move('text_end');
      return true;
    }
    const entry = this.current.navigateDown(this.draft.get());
    if (entry !== undefined) this.showEntry(entry);
    else if (buffer.text === '') host.leaveDownwards();
    return true;
  }

  /** The cursor stays before a long one, so that both keys go on to the next. */
  private showEntry(entry: string): void {
    const { buffer } = this.getOptions();
    this.draft.recall(entry);
    if (buffer.allVisualLines.length > LONG_ENTRY_ROWS) buffer.moveToOffset(0);
  }

  private isPassingEntry(): boolean {
    const { buffer } = this.getOptions();
    const isLong = buffer.allVisualLines.length > LONG_ENTRY_ROWS;
    return isLong && buffer.cursorOffset === 0 && this.current.isWalking;
  }

  // By a part of the text

  startSearch(): void {
    this.draftBeforeSearch = this.getOptions().buffer.text;
    this.setSearching(true);
  }

  /** Those that hold the text, the newest first. */
  findPrompts(text: string): string[] {
    const needle = text.trim().toLowerCase();
    return [...new Set(this.prompts.getEntries())].filter(entry =>
      entry.toLowerCase().includes(needle),
    );
  }

  /** What was typed to search is no prompt: without a find, the draft is back. */
  readonly endSearch = (found?: string): void => {
    if (!this.state.get().isSearchingHistory) return;
    this.setSearching(false);
    if (found === undefined) this.getOptions().buffer.setText(this.draftBeforeSearch);
    else this.draft.recall(found);
  };

  private setSearching(isSearchingHistory: boolean): void {
    this.state.set({ ...this.state.get(), isSearchingHistory });
  }
}

const LONG_ENTRY_ROWS = 10;
