/*
 * Keeps the text being edited in a store outside of React and lets a component draw it. Keys,
 * pastes and direct calls become reducer actions, and these go through one dispatch that sets the
 * new state and keeps the undo history; undo and redo set their text past it. The hook makes one
 * store for the life of the component, hands it the newest options, follows its state and reports
 * a changed text after drawing. The scroll row lies outside of the state and is brought up to date
 * while drawing, from the layout and the cursor.
 */
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { toCodePoints } from '../../text/textWidth.ts';
import { StateStore } from '../../utils/stateStore.ts';
import { keyMatchers } from '../input/keyMatchers.ts';
import type { KeypressEvent } from '../input/keypressEvent.ts';
import { tryExtractFilePaths } from './pastedPaths.ts';
import {
  type CursorMove,
  createTextBufferState,
  type TextBufferAction,
  type TextBufferState,
  textBufferReducer,
} from './textBufferReducer.ts';
import {
  calculateInitialCursorPosition,
  type LogicalPosition,
  logicalPosToOffset,
} from './textPositions.ts';
import { calculateVisualCursorFromLayout, type VisualLayout } from './visualLayout.ts';

export interface TextBufferOptions {
  initialText?: string;
  /** An offset in the initial text; its end if not given. */
  initialCursorOffset?: number;
  /** Cells in which text may stand; two more are needed for the cursor. */
  viewportWidth: number;
  /** How many rows are shown at once. */
  viewportHeight: number;
  /** Whether a string names a file that the user may mention. Without it, pasted paths stay text. */
  isValidPath?: (path: string) => boolean;
  shellModeActive?: boolean;
  onChange?: (text: string) => void;
}

/**
 * The text that is being edited. The members always give the newest state, also between two
 * drawings.
 */
export interface TextBuffer {
  readonly lines: readonly string[];
  readonly text: string;
  readonly cursor: LogicalPosition;
  readonly cursorOffset: number;
  readonly allVisualLines: VisualLayout['visualLines'];
  readonly visualToLogicalMap: VisualLayout['visualToLogicalMap'];
  readonly visualCursor: readonly [row: number, column: number];
  /** The first row that is shown. */
  readonly visualScrollRow: number;

  setText: (text: string, cursorOffset?: number) => void;
  insert: (text: string, options?: { paste?: boolean }) => void;
  /** False for a key that edits nothing. */
  handleInput: (key: KeypressEvent) => boolean;
  move: (move: CursorMove) => void;
  delete: (move: CursorMove) => void;
  replaceRange: (
    startRow: number,
    startCol: number,
    endRow: number,
    endCol: number,
    text: string,
  ) => void;
  replaceRangeByOffset: (start: number, end: number, text: string) => void;
  moveToOffset: (offset: number) => void;
  moveTo: (row: number, column: number) => void;

  /** Takes back or makes again what changed since the last `markChange`. False for nothing. */
  undo: () => boolean;
  redo: () => boolean;
  /** What follows is a change of its own. */
  markChange: () => void;

  vimMoveToLineStart: () => void;
  vimEscapeInsertMode: () => void;
}

export function useTextBuffer(options: TextBufferOptions): TextBuffer {
  // The same object comes back at each drawing, so a dependency list that holds just the buffer
  // doesn't notice an edit.
  const [buffer] = useState(() => new TextBufferStore(options));
  const { viewportWidth, viewportHeight, onChange } = options;
  // The next insert thus sees the newest isValidPath and shellModeActive. The initial text and
  // cursor count only in the constructor.
  buffer.options = options;
  useLayoutEffect(() => {
    // A new width changes the store, which must not happen in the middle of drawing. On mount the
    // width is still the constructor's, and nothing is dispatched.
    buffer.resize(viewportWidth);
  }, [buffer, viewportWidth]);
  useSyncExternalStore(buffer.state.subscribe, buffer.state.get);
  buffer.scroll(viewportHeight);

  const { text } = buffer;
  // Starts with the first text, so onChange isn't called for it. Several edits between two
  // drawings give one call, and a new onChange alone gives none.
  const lastText = useRef(text);
  useEffect(() => {
    if (lastText.current === text) return;
    lastText.current = text;
    onChange?.(text);
  }, [text, onChange]);
  return buffer;
}

/** The same without React. */
export class TextBufferStore implements TextBuffer {
  readonly state: StateStore<TextBufferState>;
  options: Pick<TextBufferOptions, 'isValidPath' | 'shellModeActive'>;
  visualScrollRow = 0;
  private readonly earlier: Snapshot[] = [];
  private readonly later: Snapshot[] = [];
  /**
   * True from the start, so that the text before the first edit is saved.
   */
  private isMarked = true;

  constructor(options: TextBufferOptions) {
    const { initialText = '', initialCursorOffset, viewportWidth } = options;
    this.options = options;
    const state = createTextBufferState(initialText, viewportWidth);
    const cursor =
      initialCursorOffset === undefined
        ? state.cursor
        : calculateInitialCursorPosition(state.lines, initialCursorOffset);
    this.state = new StateStore({ ...state, cursor });
  }

  get lines(): readonly string[] {
    return this.state.get().lines;
  }
  get text(): string {
    return this.lines.join('\n');
  }
  get cursor(): LogicalPosition {
    return this.state.get().cursor;
  }
  get cursorOffset(): number {
    return logicalPosToOffset(this.lines, ...this.cursor);
  }
  get allVisualLines(): VisualLayout['visualLines'] {
    return this.state.get().visualLayout.visualLines;
  }
  get visualToLogicalMap(): VisualLayout['visualToLogicalMap'] {
    return this.state.get().visualLayout.visualToLogicalMap;
  }
  get visualCursor(): readonly [row: number, column: number] {
    const { visualLayout, cursor } = this.state.get();
    return calculateVisualCursorFromLayout(visualLayout, cursor);
  }

  resize(width: number): void {
    if (width !== this.state.get().viewportWidth) {
      this.dispatch({ type: 'set_viewport_width', width });
    }
  }

  /** Keeps the cursor among the rows that are shown, and as many of them filled as there are. */
  scroll(height: number): void {
    const [cursorRow] = this.visualCursor;
    const lastStart = Math.max(0, this.allVisualLines.length - height);
    const start = Math.min(this.visualScrollRow, lastStart);
    // With 10 rows, a height of 3 and the cursor on row 5, a start of 0 becomes 5 - 3 + 1 = 3. A
    // cursor above the start pulls it up to its own row. If only 4 rows are left, the start is
    // first held to 4 - 3 = 1.
    this.visualScrollRow = Math.max(cursorRow - height + 1, Math.min(start, cursorRow));
  }

  readonly setText = (text: string, cursorOffset?: number): void => {
    // The text goes first, since the offset is resolved against the lines that are then in the
    // store. The second dispatch moves just the cursor and adds nothing to the history.
    this.dispatch({ type: 'set_text', text });
    if (cursorOffset !== undefined) this.moveToOffset(cursorOffset);
  };

  readonly insert = (text: string, { paste = false } = {}): void => {
    const { isValidPath, shellModeActive } = this.options;
    const mayBePath = paste && !shellModeActive && isValidPath;
    const isMultiline = /[\r\n]/.test(text);
    // Only the search for paths gets the trimmed text. If it finds none, the text goes in with its
    // blanks.
    const offered = isMultiline ? text : text.trim();
    const paths =
      mayBePath && (isMultiline || text.length >= MIN_PATH_LENGTH)
        ? tryExtractFilePaths(offered, isValidPath)
        : undefined;
    if (paths) this.dispatch({ type: 'insert', text: `${paths.join(' ')} ` });
    else if (isMultiline) this.dispatch({ type: 'insert', text });
    else this.type(text);
  };

  /** A chunk that was typed quickly can hold deletions between its letters. */
  private type(text: string): void {
    let gathered = '';
    // Has to run before a backspace, or the deletion would hit older text. So ab, a delete
    // character and c end as ac.
    const flush = () => {
      if (gathered) this.dispatch({ type: 'insert', text: gathered });
      gathered = '';
    };
    for (const character of toCodePoints(text)) {
      if (character === DELETE_CHARACTER) {
        flush();
        this.dispatch({ type: 'backspace' });
      } else {
        gathered += character;
      }
    }
    flush();
  }

  readonly handleInput = (key: KeypressEvent): boolean => {
    // Pastes go first, so that their content is never matched against the editing keys.
    if (key.paste) {
      this.insert(key.sequence, { paste: true });
      return true;
    }
    // The first fitting entry wins. It counts as handled even where nothing changes, as with a
    // backspace at the start of the text.
    const command = EDITING_KEYS.find(([name]) => keyMatchers[name](key));
    if (command) {
      this.dispatch(command[1]);
      return true;
    }
    if (key.ctrl || key.meta || key.sequence === '' || !isTypedText(key.sequence)) return false;
    this.insert(key.sequence);
    return true;
  };

  readonly move = (move: CursorMove): void => this.dispatch({ type: 'move', move });
  readonly delete = (move: CursorMove): void => this.dispatch({ type: 'delete', move });

  readonly replaceRange = (
    startRow: number,
    startCol: number,
    endRow: number,
    endCol: number,
    text: string,
  ): void =>
    this.dispatch({
      type: 'replace_range',
      start: [startRow, startCol],
      end: [endRow, endCol],
      text,
    });

  /**
   * Both offsets are resolved before anything changes, so the end is meant in the old text and
   * needs no shift for the new one.
   */
  readonly replaceRangeByOffset = (start: number, end: number, text: string): void =>
    this.dispatch({
      type: 'replace_range',
      start: calculateInitialCursorPosition(this.lines, start),
      end: calculateInitialCursorPosition(this.lines, end),
      text,
    });

  readonly moveToOffset = (offset: number): void =>
    this.dispatch({
      type: 'set_cursor',
      position: calculateInitialCursorPosition(this.lines, offset),
    });

  readonly moveTo = (row: number, column: number): void =>
    this.dispatch({ type: 'set_cursor', position: [row, column] });

  readonly vimMoveToLineStart = (): void => this.move('line_start');

  /** In normal mode the cursor stands on a character, not behind it. */
  readonly vimEscapeInsertMode = (): void => {
    // At column 0 a move to the left would go to the line above.
    if (this.cursor[1] > 0) this.move('left');
  };

  readonly markChange = (): void => {
    this.isMarked = true;
  };

  readonly undo = (): boolean => this.step(this.earlier, this.later);
  readonly redo = (): boolean => this.step(this.later, this.earlier);

  private step(from: Snapshot[], to: Snapshot[]): boolean {
    const snapshot = from.pop();
    if (!snapshot) return false;
    const { text, cursor } = this;
    to.push({ text, cursor });
    // Not through dispatch, which would clear the redo list and could save the step as a fresh
    // edit. The text must be in place before moveTo, which holds the cursor to the lines it finds.
    this.state.set(textBufferReducer(this.state.get(), { type: 'set_text', text: snapshot.text }));
    this.moveTo(...snapshot.cursor);
    // The next edit gets a snapshot of its own and doesn't melt into an older step.
    this.isMarked = true;
    return true;
  }

  private dispatch(action: TextBufferAction): void {
    const before = this.state.get();
    const after = textBufferReducer(before, action);
    this.state.set(after);
    // Cursor moves and new widths keep the array of lines and end here, so redo stays possible
    // after them.
    if (after.lines === before.lines) return;
    this.later.length = 0;
    // Only the first edit after a mark is saved. If a, b and c are typed after one mark, a single
    // undo leads back to the text before a.
    if (!this.isMarked) return;
    this.isMarked = false;
    this.earlier.push({ text: before.lines.join('\n'), cursor: before.cursor });
    if (this.earlier.length > MAX_CHANGES) this.earlier.shift();
  }
}

interface Snapshot {
  text: string;
  cursor: LogicalPosition;
}

const MAX_CHANGES = 100;
const MIN_PATH_LENGTH = 3;
const DELETE_CHARACTER = '\x7f';

function isTypedText(sequence: string): boolean {
  // Tab, line feed and delete character may stand among other characters, but a sequence that is
  // just one of them isn't typed text. So ab with a delete character behind it goes on to insert,
  // and a lone one does not.
  return !/[\x00-\x08\x0b-\x1f\x80-\x9f]/.test(sequence) && !/^[\t\n\x7f]$/.test(sequence);
}

const EDITING_KEYS: ReadonlyArray<readonly [keyof typeof keyMatchers, TextBufferAction]> = [
  ['newline', { type: 'insert', text: '\n' }],
  ['deleteWordLeft', { type: 'delete', move: 'word_left' }],
  ['deleteWordRight', { type: 'delete', move: 'word_right' }],
  ['deleteLeft', { type: 'backspace' }],
  ['deleteRight', { type: 'delete', move: 'right' }],
  ['deleteToLineStart', { type: 'delete', move: 'line_start' }],
  ['deleteToLineEnd', { type: 'delete', move: 'line_end' }],
  ['wordLeft', { type: 'move', move: 'word_left' }],
  ['wordRight', { type: 'move', move: 'word_right' }],
  ['characterLeft', { type: 'move', move: 'left' }],
  ['characterRight', { type: 'move', move: 'right' }],
  ['lineStart', { type: 'move', move: 'line_start' }],
  ['lineEnd', { type: 'move', move: 'line_end' }],
  ['selectionUp', { type: 'move', move: 'up' }],
  ['selectionDown', { type: 'move', move: 'down' }],
];
