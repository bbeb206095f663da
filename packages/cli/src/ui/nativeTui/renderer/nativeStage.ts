/**
 * Stands between the toolkit and the terminal. The toolkit's frames pass, and nothing else that it would
 * like to switch on: the modes of the terminal are the business of `terminalSession`.
 */
import { Writable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import type { CliRenderer, OptimizedBuffer } from '@opentui/core';
import { getCachedStringWidth } from '../../../text/textWidth.ts';
import type { PhysicalCursorPosition } from '../../prompt/cursorPosition.ts';
import { goTo } from '../../renderer/changedRows.ts';
import type { DOMElement } from '../../renderer/elements.ts';
import type { ScreenFrame } from '../../renderer/screenBuffer.ts';
import { readScreenFrame } from '../../renderer/screenFrame.ts';
import type { WholeScreenStage } from '../../renderer/screenStage.ts';
import { getColumns, getRows, type StageTarget } from '../../renderer/stageTarget.ts';
import { getSelectedColumns, type ScreenSelection } from '../../selection/selectionText.ts';
import { getColorDepth, reduceColors } from '../../terminal/colorDepth.ts';
import { ATTRIBUTES, LINK_SHIFT } from './styledRuns.ts';

export class NativeStage extends Writable implements WholeScreenStage {
  readonly isTTY = true;
  private readonly target: StageTarget;
  private readonly writeRaw: (text: string) => void;
  private readonly decoder = new StringDecoder();
  private readonly depth = getColorDepth();
  private readonly frameListeners = new Set<() => void>();
  private renderer: CliRenderer | undefined;
  private element: DOMElement | null = null;
  private wantedCursor: PhysicalCursorPosition | undefined;
  private selection: ScreenSelection | undefined;
  private known: ScreenFrame | undefined;
  private isAway = false;

  constructor(target: StageTarget, writeRaw: (text: string) => void) {
    super({ decodeStrings: false });
    this.target = target;
    this.writeRaw = writeRaw;
    target.on('resize', this.passResize);
  }

  /** The renderer needs the stage first. */
  setRenderer(renderer: CliRenderer): void {
    this.renderer = renderer;
    renderer.addPostProcessFn(this.markSelection);
    renderer.on('frame', () => {
      this.known = undefined;
      for (const listener of this.frameListeners) listener();
    });
  }

  get columns(): number {
    return getColumns(this.target);
  }

  get rows(): number {
    return getRows(this.target);
  }

  readonly setCursor = (position: PhysicalCursorPosition | undefined): void => {
    this.wantedCursor = position;
  };

  readonly setLayout = (element: DOMElement | null): void => {
    this.element = element;
  };

  setConversationHeight(): void {}

  /** Read when it is asked for, which is seldom. */
  get frame(): ScreenFrame {
    this.known ??= readScreenFrame(this.readLines(), this.columns, this.element);
    return this.known;
  }

  setSelection(selection: ScreenSelection | undefined): void {
    if (this.selection === selection) return;
    this.selection = selection;
    this.renderer?.requestRender();
  }

  subscribe(listener: () => void): () => void {
    this.frameListeners.add(listener);
    return () => this.frameListeners.delete(listener);
  }

  /** Whoever calls for it does not know what stands on the terminal. */
  startRedraw(): boolean {
    this.isAway = false;
    // Until the next one is drawn, the user may still point at this one.
    this.known = this.frame;
    this.writeRaw(CLEAR);
    this.renderer?.currentRenderBuffer.clear();
    this.renderer?.requestRender();
    return true;
  }

  endRedraw(): void {}

  setCovered(): void {}

  keepScreen(): void {}

  eraseNow(): void {
    this.isAway = true;
  }

  close(): void {
    this.target.off('resize', this.passResize);
    this.isAway = true;
  }

  override _write(chunk: string | Buffer, _encoding: string, done: () => void): void {
    // The toolkit writes bytes, and the components write switches of the terminal, which have to pass
    // also while another program is about to get it.
    if (typeof chunk === 'string') this.writeRaw(chunk);
    else this.writeFrame(this.decoder.write(chunk));
    done();
  }

  private writeFrame(text: string): void {
    if (this.isAway || text === '') return;
    const frame = clearEmojiCells(endRows(text.replace(CURSOR_LOOK, ''), this.findRowEnd));
    this.writeRaw(reduceColors(frame, this.depth) + this.placeCursor());
  }

  private readonly passResize = () => {
    this.renderer?.resize(this.columns, this.rows);
    this.startRedraw();
  };

  /** The column behind the last cell in which something can be seen. */
  private readonly findRowEnd = (row: number): number => {
    const buffer = this.renderer?.currentRenderBuffer;
    if (!buffer) return Number.POSITIVE_INFINITY;
    const { char, bg, attributes } = buffer.buffers;
    const start = row * buffer.width;
    for (let index = start + buffer.width - 1; index >= start; index--) {
      if (char[index] !== BLANK || bg[4 * index + 3] !== 0 || attributes[index] !== 0) {
        return index - start + 1;
      }
    }
    return 0;
  };

  private readonly markSelection = (buffer: OptimizedBuffer) => {
    const { selection } = this;
    if (!selection) return;
    const { frame } = this;
    const { attributes } = buffer.buffers;
    for (let row = selection.sy; row <= selection.ey; row++) {
      const columns = getSelectedColumns(frame, row, selection);
      if (!columns) continue;
      for (let column = columns.first; column <= columns.last; column++) {
        const index = row * buffer.width + column;
        if (frame.cells[row]?.[column]?.selectable) {
          attributes[index] = (attributes[index] ?? 0) ^ ATTRIBUTES.inverse;
        }
      }
    }
  };

  /** The rows as text, in which links are marked as a terminal gets them. */
  private readLines(): string[] {
    const { renderer } = this;
    if (!renderer) return [];
    const { currentRenderBuffer: buffer } = renderer;
    const { attributes } = buffer.buffers;
    const lines = new TextDecoder().decode(buffer.getRealCharBytes(true)).split('\n');
    return lines.slice(0, buffer.height).map((line, row) => {
      const start = row * buffer.width;
      const links = attributes.subarray(start, start + buffer.width).map(it => it >>> LINK_SHIFT);
      return links.some(Boolean) ? this.markLinks(line, row, links) : line;
    });
  }

  private markLinks(line: string, row: number, links: Uint32Array): string {
    let open = 0;
    let column = 0;
    let marked = '';
    for (const character of line) {
      const link = links[column] ?? 0;
      if (link !== open) {
        marked += `\x1b]8;;${link ? (this.renderer?.getLinkAt(column, row) ?? '') : ''}\x07`;
        open = link;
      }
      marked += character;
      column += getCachedStringWidth(character);
    }
    return open ? `${marked}\x1b]8;;\x07` : marked;
  }

  private placeCursor(): string {
    if (!this.wantedCursor) return '';
    const { x, y } = this.wantedCursor;
    return goTo(Math.round(y), Math.round(x));
  }
}

/**
 * The toolkit fills rows with blanks. Who selects or searches in his terminal would find them behind each
 * line. `findRowEnd` gives the column from which on a row is empty.
 */
export function endRows(frame: string, findRowEnd: (row: number) => number): string {
  return frame.replace(
    PLAIN_RUN,
    (run, row: string, column: string, style: string, text: string) => {
      const end = findRowEnd(Number(row) - 1);
      const start = Number(column) - 1;
      if (end > start + getCachedStringWidth(text)) return run;
      // Earlier frames may have left blanks in front of this run, when something stood behind them.
      return `${goTo(Number(row) - 1, Math.min(start, end))}${style}${text}\x1b[K`;
    },
  );
}

/** Where it begins, its colour, the background of the terminal, and text that ends with a blank. */
const PLAIN_RUN = /\x1b\[(\d+);(\d+)H((?:\x1b\[[\d;]*m)*\x1b\[49m)([^\x1b]*?)(?<! ) +(?=\x1b|$)/g;

/**
 * Some emoji take two cells here, but only one in older terminals, where the second cell would keep what
 * stood in it before.
 */
export function clearEmojiCells(frame: string): string {
  return frame.replace(DISPUTED_EMOJI, '\x1b[2X$&');
}

/** A sign that is an emoji by its variation selector, such as "⚠️", and the two letters of a flag. */
const DISPUTED_EMOJI = /\p{Emoji}\ufe0f|\p{Regional_Indicator}{2}/gu;

const BLANK = 32;
const CLEAR = '\x1b[0m\x1b[2J';
/** The interface draws its cursor itself, and the terminal's own keeps its look. */
const CURSOR_LOOK = /\x1b\]12;[^\x07\x1b]*\x07|\x1b\[\d* q|\x1b\[\?25h/g;
