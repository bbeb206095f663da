/**
 * Draws whole screens: of each frame only the rows are written that differ from what the terminal
 * shows. Remembers what stands there, so that it can be selected and copied.
 */
import { Writable } from 'node:stream';
import type { PhysicalCursorPosition } from '../prompt/cursorPosition.ts';
import type { ScreenSelection } from '../selection/selectionText.ts';
import { drawChangedRows, goTo } from './changedRows.ts';
import { drawSelectedRow } from './drawSelectedRow.ts';
import type { DOMElement } from './elements.ts';
import type { ScreenFrame } from './screenBuffer.ts';
import { readScreenFrame } from './screenFrame.ts';
import type { WholeScreenStage } from './screenStage.ts';
import { getColumns, getRows, type StageOptions, type StageTarget } from './stageTarget.ts';
import {
  BEGIN_SYNCHRONIZED,
  END_SYNCHRONIZED,
  terminalSupportsSynchronizedOutput,
} from './synchronizedOutput.ts';
import { TOOLKIT_ERASE } from './toolkitFrames.ts';

export class BufferStage extends Writable implements WholeScreenStage {
  readonly isTTY = true;
  /** A frame as tall as the terminal would make the toolkit clear it each time. */
  readonly rows = Number.MAX_SAFE_INTEGER;

  private readonly target: StageTarget;
  private readonly writeRaw: (text: string) => void;
  private readonly synchronizes: boolean;
  private readonly frameListeners = new Set<() => void>();
  /** What the toolkit writes between its two marks belongs together. */
  private block: string[] | undefined;
  private lines: readonly string[] = [];
  /** What stands on the terminal; nothing when that is not known. */
  private painted: readonly string[] | undefined;
  private wantedCursor: PhysicalCursorPosition | undefined;
  private selection: ScreenSelection | undefined;
  private known: { lines: readonly string[]; frame: ScreenFrame } | undefined;
  private element: DOMElement | null = null;
  private conversationHeight = 0;
  private isAway = false;

  constructor(
    target: StageTarget,
    writeRaw: (text: string) => void,
    { synchronizes = terminalSupportsSynchronizedOutput() }: StageOptions = {},
  ) {
    super({ decodeStrings: false });
    this.target = target;
    this.writeRaw = writeRaw;
    this.synchronizes = synchronizes;
    target.on('resize', this.passResize);
  }

  get columns(): number {
    return getColumns(this.target);
  }

  /** Any element of the layout. Which text a cell belongs to is found out from there. */
  readonly setLayout = (element: DOMElement | null): void => {
    this.element = element;
  };

  /** How many rows at the top belong to the conversation: they are left behind at the end. */
  setConversationHeight(rows: number): void {
    this.conversationHeight = rows;
  }

  /** The part of it that was shown last, for the screen of the shell. */
  getConversation(): string {
    const text = this.lines.slice(0, this.conversationHeight).join('\n').replace(/^\n+/, '');
    return text.trim() && `${text.trimEnd()}\n`;
  }

  /** Read when it is asked for, which is seldom. */
  get frame(): ScreenFrame {
    if (this.known?.lines !== this.lines) {
      const frame = readScreenFrame(this.lines, this.columns, this.element);
      this.known = { lines: this.lines, frame };
    }
    return this.known.frame;
  }

  setSelection(selection: ScreenSelection | undefined): void {
    this.selection = selection;
    this.paint();
  }

  subscribe(listener: () => void): () => void {
    this.frameListeners.add(listener);
    return () => this.frameListeners.delete(listener);
  }

  readonly setCursor = (position: PhysicalCursorPosition | undefined): void => {
    this.wantedCursor = position;
    if (!this.block) this.send(this.placeCursor());
  };

  startRedraw(): boolean {
    this.isAway = false;
    this.painted = undefined;
    this.paint();
    return true;
  }

  endRedraw(): void {}

  setCovered(): void {}

  keepScreen(): void {}

  /** The screen is left as a whole, and comes back as a whole. */
  eraseNow(): void {
    this.isAway = true;
  }

  close(): void {
    this.target.off('resize', this.passResize);
    this.isAway = true;
  }

  override _write(chunk: string | Buffer, _encoding: string, done: () => void): void {
    this.take(String(chunk));
    done();
  }

  private readonly passResize = () => {
    this.painted = undefined;
    // Not at once: a frame may be on its way.
    setImmediate(() => {
      this.emit('resize');
      this.paint();
    });
  };

  private take(text: string): void {
    if (text === BEGIN_SYNCHRONIZED) this.block ??= [];
    else if (text === END_SYNCHRONIZED) this.flushBlock();
    else if (this.block) this.block.push(text);
    // Also while another program is about to get the terminal: it must not get reports of the mouse.
    else if (MODE_SWITCHES.test(text)) this.writeRaw(text);
    // Titles and pictures.
    else this.send(text.replace(TOOLKIT_ERASE, ''));
  }

  private flushBlock(): void {
    const pieces = this.block ?? [];
    this.block = undefined;
    const frame = pieces.pop();
    this.send(pieces.map(piece => piece.replace(TOOLKIT_ERASE, '')).join(''));
    const text = frame?.replace(TOOLKIT_ERASE, '').replace(/\n$/, '');
    if (!text) return;
    const lines = text.split('\n');
    // The prompt is at the bottom.
    this.lines = lines.slice(Math.max(0, lines.length - this.height));
    this.paint();
    for (const listener of this.frameListeners) listener();
  }

  private get height(): number {
    return getRows(this.target);
  }

  private paint(): void {
    if (this.isAway || this.lines.length === 0) return;
    const { selection, columns } = this;
    const rows = this.lines.map((line, row) =>
      selection && row >= selection.sy && row <= selection.ey
        ? drawSelectedRow(this.frame, row, selection)
        : line,
    );
    const changes = drawChangedRows(rows, this.painted, columns);
    this.painted = rows;
    if (changes === '') return;
    const output = changes + this.placeCursor();
    this.send(this.synchronizes ? BEGIN_SYNCHRONIZED + output + END_SYNCHRONIZED : output);
  }

  private placeCursor(): string {
    if (!this.wantedCursor || !this.painted) return '';
    const { x, y } = this.wantedCursor;
    return goTo(Math.round(y), Math.round(x));
  }

  private send(text: string): void {
    if (text !== '' && !this.isAway) this.writeRaw(text);
  }
}

const MODE_SWITCHES = /^(?:\x1b\[\?[\d;]+[hl])+$/;
