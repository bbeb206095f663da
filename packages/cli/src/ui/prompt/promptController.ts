/** What the input does with a key, apart from drawing. Several keys may come between two drawings. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { StateStore } from '../../utils/stateStore.ts';
import { keyMatchers } from '../input/keyMatchers.ts';
import type { KeypressEvent } from '../input/keypressEvent.ts';
import { DoublePress } from './doublePress.ts';
import { DraftPictures } from './draftPictures.ts';
import { EarlierLines } from './earlierLines.ts';
import { classifyPastedImagePaths } from './pastedImages.ts';
import { isLargePaste, PasteStore } from './pendingPastes.ts';
import { EMPTY_STATE, type PromptControllerOptions, type PromptState } from './promptHost.ts';
import { clearPromptStash, loadPromptStash, savePromptStash } from './promptStash.ts';
import {
  buildFinalPrompt,
  namePictures,
  type PromptDraft,
  takeOutPictures,
} from './submitPrompt.ts';
import { keepPlaceholdersWhole } from './wholePlaceholders.ts';

export class PromptController {
  readonly state = new StateStore<PromptState>(EMPTY_STATE);
  readonly earlier = new EarlierLines(this.state, () => this.options, {
    get: () => this.getDraft(),
    recall: text => this.recall(text),
  });
  options: PromptControllerOptions;
  private pastes = new PasteStore();
  /** The long pastes of the session. */
  private readonly pastedTexts = new Set<string>();
  private readonly pictures = new DraftPictures(this.state, () => this.options);
  private readonly escapes = new DoublePress();
  private restoredStash: string | undefined;
  /** Typed behind a key that still waits for the rows of a list. */
  private heldKeys: KeypressEvent[] | undefined;

  constructor(options: PromptControllerOptions) {
    this.options = options;
  }

  readonly handleKey = (key: KeypressEvent): void => {
    if (this.heldKeys) {
      this.heldKeys.push(key);
      return;
    }
    if (key.name !== 'escape') this.escapes.forget();
    if (key.paste) this.paste(key.sequence);
    else if (this.pastes.pastes.size === 0) this.handleTypedKey(key);
    else this.handleKeyBesidePastes(key);
  };

  private handleKeyBesidePastes(key: KeypressEvent): void {
    const { buffer } = this.options;
    const placeholders = [...this.pastes.pastes.keys()];
    // A click may have led into one.
    keepPlaceholdersWhole(buffer, buffer, placeholders);
    const { text, cursorOffset } = buffer;
    this.handleTypedKey(key);
    keepPlaceholdersWhole(buffer, { text, cursorOffset }, placeholders);
  }

  private handleTypedKey(key: KeypressEvent): void {
    if (this.pictures.handleKey(key) || this.handleVimKey(key)) return;
    if (!this.handleListKey(key) && !this.handleOwnKey(key)) this.options.buffer.handleInput(key);
  }

  /** What is typed in the meantime belongs behind the row that is still to be written. */
  private holdKeys(): () => void {
    const keys: KeypressEvent[] = [];
    this.heldKeys = keys;
    const release = () => {
      if (this.heldKeys !== keys) return;
      clearTimeout(timer);
      this.heldKeys = undefined;
      for (const key of keys) this.handleKey(key);
    };
    const timer = setTimeout(release, LONGEST_HOLD_MS);
    return release;
  }

  /** The whole draft, as it would be sent. */
  getDraft(): string {
    return buildFinalPrompt(this.describeDraft()).prompt;
  }

  private describeDraft(): PromptDraft {
    const { buffer, targetDir } = this.options;
    const { shellModeActive, attachments } = this.state.get();
    return { value: buffer.text, attachments, targetDir, shellModeActive, pastes: this.pastes };
  }

  /** Puts a text into the input; what stands there already follows behind it. */
  readonly restore = (text: string): void => {
    this.earlier.prompts.dropNewest(text);
    const draft = this.getMarkedDraft();
    this.recallSubmitted(draft ? `${text}\n\n${draft}` : text);
  };

  /** The draft with the "!" that tells the shell what is meant for it. */
  getMarkedDraft(): string {
    const draft = this.getDraft();
    return draft && this.state.get().shellModeActive ? `!${draft}` : draft;
  }

  /** For a text that was sent: a prompt must not end up in the shell, nor the other way round. */
  private recallSubmitted(text: string): void {
    const isForShell = text.startsWith('!');
    this.setShellMode(isForShell);
    this.recall(isForShell ? text.slice(1) : text);
  }

  /** Puts an earlier text in the place of what stands there. */
  readonly recall = (sent: string): void => {
    if (this.state.get().shellModeActive) {
      this.write(sent);
      return;
    }
    const { text, attachments } = takeOutPictures(sent, this.options.targetDir);
    this.write(text);
    this.change({ attachments, attachmentIndex: -1 });
  };

  private write(text: string): void {
    this.options.buffer.setText(this.toDraft(text));
    // A list for it would take the next key.
    this.options.list.close();
  }

  /** Long pastes come back as placeholders: nobody wants to walk through their lines. */
  private toDraft(sent: string): string {
    let draft = sent;
    for (const text of this.pastedTexts) {
      if (draft.includes(text)) draft = draft.replaceAll(text, () => this.pastes.add(text));
    }
    return draft;
  }

  restoreStash(): void {
    this.restoredStash = loadPromptStash(this.options.targetDir);
    if (this.restoredStash && this.getDraft() === '') this.restore(this.restoredStash);
  }

  saveStash(): void {
    const { targetDir } = this.options;
    const draft = this.getMarkedDraft();
    if (draft.trim()) savePromptStash(targetDir, draft);
    else this.forgetStash(targetDir);
  }

  /** Another session may have left its own draft there in the meantime. */
  private forgetStash(targetDir: string): void {
    if (loadPromptStash(targetDir) === this.restoredStash) clearPromptStash(targetDir);
  }

  readonly clear = (): void => {
    this.options.buffer.setText('');
    this.pastes = new PasteStore();
    this.earlier.reset();
    this.state.set({ ...EMPTY_STATE, shellModeActive: this.state.get().shellModeActive });
  };

  /** For a draft that the user throws away, perhaps by mistake: Up brings it back. False for none. */
  readonly discard = (): boolean => {
    const draft = this.getDraft();
    const hadAny = draft !== '' || this.state.get().attachments.length > 0;
    this.earlier.addDraft(draft);
    this.clear();
    return hadAny;
  };

  private change(change: Partial<PromptState>): void {
    this.state.set({ ...this.state.get(), ...change });
  }

  // Keys

  /** What is searched for in earlier prompts is typed as ever. */
  private handleVimKey(key: KeypressEvent): boolean {
    const { vim, list } = this.options;
    if (this.state.get().isSearchingHistory || !vim.handleInput(key)) return false;
    // In normal mode Return sends the prompt.
    if (keyMatchers.escape(key) && list.isOpen()) list.close();
    return true;
  }

  private handleListKey(key: KeypressEvent): boolean {
    const { list } = this.options;
    if (keyMatchers.acceptCompletion(key) && this.acceptWhenFound()) return true;
    if (!list.isOpen()) return false;
    if (keyMatchers.selectionUp(key)) list.select(-1);
    else if (keyMatchers.selectionDown(key)) list.select(1);
    else if (keyMatchers.searchHistory(key) && this.state.get().isSearchingHistory) list.select(1);
    else if (keyMatchers.escape(key)) list.close();
    else if (keyMatchers.acceptCompletion(key)) list.accept();
    else if (keyMatchers.submit(key) && list.takesReturn()) {
      if (!this.acceptWhenFound(() => this.submit()) && list.accept()) this.submit();
    } else return false;
    return true;
  }

  private acceptWhenFound(submit?: () => void): boolean {
    let release: (() => void) | undefined;
    const isAwaited = this.options.list.acceptWhenFound(() => release?.(), submit);
    if (isAwaited) release = this.holdKeys();
    return isAwaited;
  }

  /** True for keys that are used up. */
  private handleOwnKey(key: KeypressEvent): boolean {
    const { buffer, host } = this.options;
    const { shellModeActive } = this.state.get();
    const isEmpty = buffer.text === '';
    if (isEmpty && this.takeSuggestion(key)) return true;
    if (keyMatchers.submit(key)) {
      // Faster than the list could be drawn.
      if (this.state.get().isSearchingHistory)
        this.earlier.endSearch(this.earlier.findPrompts(buffer.text)[0]);
      else if (!this.continueLine()) this.submit();
    } else if (keyMatchers.queueForNextTurn(key)) this.submit(true);
    else if (keyMatchers.escape(key)) this.escape();
    else if (keyMatchers.openExternalEditor(key)) void this.editExternally();
    else if (keyMatchers.pasteImage(key)) this.pictures.addFromClipboard();
    else if (keyMatchers.searchHistory(key)) this.earlier.startSearch();
    else if (keyMatchers.nextApprovalMode(key)) host.changeApprovalMode();
    else if (keyMatchers.acceptCompletion(key)) return true;
    else if (isEmpty && !shellModeActive && key.sequence === '!') this.setShellMode(true);
    else if (keyMatchers.deleteLeft(key)) {
      if (!isEmpty) return false;
      if (shellModeActive) this.setShellMode(false);
      return shellModeActive;
    } else if (keyMatchers.selectionUp(key)) return this.goUp();
    else if (keyMatchers.selectionDown(key)) return this.earlier.goDown();
    else return false;
    return true;
  }

  private takeSuggestion(key: KeypressEvent): boolean {
    const { shellModeActive, isSearchingHistory, attachments } = this.state.get();
    const isShown = !shellModeActive && !isSearchingHistory && attachments.length === 0;
    const isMeant = keyMatchers.acceptCompletion(key) || keyMatchers.characterRight(key);
    const suggestion = isShown && isMeant ? this.options.host.takeSuggestion() : undefined;
    if (suggestion) this.recall(suggestion);
    return suggestion !== undefined;
  }

  /** As in every shell, a backslash before Return means that more is to come. */
  private continueLine(): boolean {
    const { buffer } = this.options;
    const [row, column] = buffer.cursor;
    const characters = Array.from(buffer.lines[row] ?? '');
    const count =
      characters
        .slice(0, column)
        .join('')
        .match(/(?<!\\)\\+$/)?.[0].length ?? 0;
    if (column !== characters.length || count % 2 === 0) return false;
    buffer.replaceRange(row, column - 1, row, column, '\n');
    return true;
  }

  private submit(deferUntilIdle = false): void {
    const { targetDir, host, vim } = this.options;
    const draft = this.describeDraft();
    const copies = this.pictures.takeCopies();
    if (copies.length === 0 && buildFinalPrompt(draft).prompt.trim() === '') {
      host.releaseQueue();
      return;
    }
    this.clear();
    // One command, and what is typed next is for the model again.
    this.setShellMode(false);
    this.forgetStash(targetDir);
    vim.startInserting();
    if (copies.length === 0) this.send(draft, deferUntilIdle);
    else {
      void Promise.all(copies).then(added =>
        this.send(
          { ...draft, attachments: [...draft.attachments, ...added.flat()] },
          deferUntilIdle,
        ),
      );
    }
  }

  private send(draft: PromptDraft, deferUntilIdle: boolean): void {
    const { value, targetDir, shellModeActive } = draft;
    const { prompt, expandedValue } = buildFinalPrompt(draft);
    if (prompt.trim() === '') return;
    if (shellModeActive) this.earlier.addShellCommand(expandedValue, targetDir);
    else this.earlier.prompts.add(prompt);
    // Without words, an empty row would stand for the prompt.
    const submittedPrompt = value.trim() ? value : namePictures(draft.attachments);
    const options = { deferUntilIdle, submittedPrompt, shellModeActive };
    this.options.host.submit(prompt, options);
  }

  private escape(): void {
    const { buffer, host } = this.options;
    if (this.state.get().isSearchingHistory) {
      this.earlier.endSearch();
      return;
    }
    if (host.cancel()) return;
    if (this.state.get().shellModeActive && buffer.text === '') this.setShellMode(false);
    else if (!this.escapes.press()) return;
    else if (!this.discard()) host.openRewind();
  }

  private setShellMode(shellModeActive: boolean): void {
    if (this.state.get().shellModeActive === shellModeActive) return;
    this.change({ shellModeActive });
    if (shellModeActive) this.earlier.loadShellCommands();
  }

  private goUp(): boolean {
    const { buffer, host } = this.options;
    if (buffer.visualCursor[0] > 0) return false;
    const { attachments, attachmentIndex } = this.state.get();
    if (this.getDraft() === '' && host.hasQueue()) {
      const waiting = host.takeQueueForEditing();
      if (waiting) this.recallSubmitted(waiting);
      return true;
    }
    if (attachments.length > 0 && attachmentIndex === -1) {
      this.change({ attachmentIndex: attachments.length - 1 });
      return true;
    }
    this.earlier.goUp();
    return true;
  }

  // Pastes

  private paste(given: string): void {
    // A terminal pastes nothing when there is only a picture.
    if (given === '') {
      this.pictures.addFromClipboard();
      return;
    }
    const { buffer } = this.options;
    const { shellModeActive } = this.state.get();
    const text = restoreLineBreaks(given);
    const { imagePaths, allImages } = classifyPastedImagePaths(text);
    if (allImages && !shellModeActive) this.pictures.addFiles(imagePaths, text);
    else if (isLargePaste(text) && !shellModeActive) {
      this.pastedTexts.add(text);
      buffer.insert(this.pastes.add(text));
    } else buffer.insert(text, { paste: true });
  }

  private async editExternally(): Promise<void> {
    const { host } = this.options;
    try {
      const edited = await host.editExternally(this.pastes.expand(this.options.buffer.text));
      this.pastes = new PasteStore();
      this.write(edited);
    } catch (error) {
      logger.warn('The editor has failed:', error);
      host.showError(getErrorMessage(error));
    }
  }
}

/** Longer than a search takes, and short enough to wonder. */
const LONGEST_HOLD_MS = 1_000;

/** Terminals send the line breaks of a paste as Return keys. */
function restoreLineBreaks(text: string): string {
  return text.includes('\n') ? text : text.replaceAll('\r', '\n');
}

const logger = createDebugLogger('PROMPT');
