import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { useState, useSyncExternalStore } from 'react';
import { StateStore } from '../../../utils/stateStore.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';
import { handleCharRead, handleNormalKey } from './vimNormalMode.ts';
import {
  INITIAL_VIM_STATE,
  type VimAction,
  type VimContext,
  type VimMode,
  type VimState,
  vimReducer,
} from './vimReducer.ts';

export interface Vim {
  /** Nothing while vim mode is off. */
  mode: VimMode | undefined;
  /** Called before anybody else looks at a key. True when the key is used up. */
  handleInput: (key: KeypressEvent) => boolean;
  /** After a submission typing goes on at once. */
  startInserting: () => void;
}

export function useVim(buffer: TextBuffer, isEnabled: boolean): Vim {
  const [controller] = useState(() => new VimController(buffer));
  const { mode } = useSyncExternalStore(controller.state.subscribe, controller.state.get);
  return {
    mode: isEnabled ? mode : undefined,
    handleInput: key => isEnabled && controller.handleInput(key),
    startInserting: controller.startInserting,
  };
}

/** The same without React. */
export class VimController implements VimContext {
  readonly buffer: TextBuffer;
  readonly state = new StateStore<VimState>(INITIAL_VIM_STATE);
  readonly getState = this.state.get;
  /** The text around the place where insert mode began. */
  private insertion: { before: string; after: string } | undefined;

  constructor(buffer: TextBuffer) {
    this.buffer = buffer;
  }

  readonly dispatch = (action: VimAction): void =>
    this.state.set(vimReducer(this.state.get(), action));

  readonly startInserting = (): void => {
    this.dispatch({ type: 'CLEAR_PENDING_STATES' });
    this.dispatch({ type: 'SET_MODE', mode: 'INSERT' });
    this.insertion = undefined;
  };

  handleInput(event: KeypressEvent): boolean {
    // A paste is no command, and the prompt has its own way with long ones.
    if (event.paste) return false;
    const key = normalizeKey(event);
    if (!key) return false;
    const { mode, pendingCharRead } = this.getState();
    if (mode === 'INSERT') return this.handleInsertModeInput(key);
    if (key.name === 'escape') return this.clearPending();
    const isCharacter = key.sequence.length === 1 && key.sequence.charCodeAt(0) >= 32;
    if (pendingCharRead) return isCharacter ? handleCharRead(key.sequence, this) : true;
    if (key.name === 'r' && key.ctrl) {
      this.buffer.redo();
      return true;
    }
    if (key.name === 'backspace') return this.runCommand('h');
    return isCharacter && !key.ctrl && !key.meta ? this.runCommand(key.sequence) : false;
  }

  private handleInsertModeInput(key: KeypressEvent): boolean {
    if (key.name === 'escape') {
      this.rememberInsertion();
      this.buffer.vimEscapeInsertMode();
      this.dispatch({ type: 'ESCAPE_TO_NORMAL' });
      this.dispatch({ type: 'SET_MODE', mode: 'NORMAL' });
      return true;
    }
    // What edits nothing is a command of the prompt, such as opening the editor.
    return !isLeftToPrompt(key, this.buffer) && this.buffer.handleInput(key);
  }

  private runCommand(key: string): boolean {
    // A change, with all that is typed in insert mode behind it, is one step back.
    this.buffer.markChange();
    handleNormalKey(key, this);
    if (this.getState().mode === 'INSERT') {
      const { text, cursorOffset } = this.buffer;
      const characters = Array.from(text);
      this.insertion = {
        before: characters.slice(0, cursorOffset).join(''),
        after: characters.slice(cursorOffset).join(''),
      };
    }
    return true;
  }

  /** Escape with nothing to clear may mean the turn. */
  private clearPending(): boolean {
    const { count, pendingOperator, pendingCharRead, pendingPrefix } = this.getState();
    if (!count && !pendingOperator && !pendingCharRead && !pendingPrefix) return false;
    this.dispatch({ type: 'CLEAR_PENDING_STATES' });
    return true;
  }

  /** So that "." can type it again. */
  private rememberInsertion(): void {
    const { insertion } = this;
    const { lastCommand } = this.getState();
    this.insertion = undefined;
    if (!insertion || !lastCommand || !('operator' in lastCommand || 'key' in lastCommand)) return;
    if (lastCommand.type === 'paste') return;
    const { text } = this.buffer;
    const { before, after } = insertion;
    const isPlain =
      text.length >= before.length + after.length &&
      text.startsWith(before) &&
      text.endsWith(after);
    if (!isPlain) return;
    const insertedText = text.slice(before.length, text.length - after.length);
    this.dispatch({ type: 'SET_LAST_COMMAND', command: { ...lastCommand, insertedText } });
  }
}

function isLeftToPrompt(key: KeypressEvent, buffer: TextBuffer): boolean {
  const { name, ctrl, meta, sequence } = key;
  if (name === 'tab' || name === 'up' || name === 'down') return true;
  // They mean a list, an earlier prompt or a whole placeholder too.
  if (keyMatchers.selectionUp(key) || keyMatchers.selectionDown(key)) return true;
  if (keyMatchers.deleteLeft(key)) return true;
  if (name === 'return') return !ctrl;
  if ((name === 'r' && ctrl) || (name === 'v' && (ctrl || meta))) return true;
  return sequence === '!' && buffer.text === '';
}

function normalizeKey(key: KeypressEvent): KeypressEvent | undefined {
  try {
    const { name, sequence, ctrl, meta, shift } = key;
    return {
      name: name.toLowerCase(),
      sequence: sequence.normalize(),
      paste: false,
      ctrl: Boolean(ctrl),
      meta: Boolean(meta),
      shift: Boolean(shift),
    };
  } catch (error) {
    logger.warn('Malformed key input in vim mode:', key, error);
    return undefined;
  }
}

const logger = createDebugLogger('VIM');
