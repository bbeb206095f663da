// Everything between the bytes of the terminal and the events of the interface. Knows no React.
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { ESC } from './escapeSequences.ts';
import {
  InputCutter,
  type InputUnit,
  isAnswerHead,
  isPasteStartHead,
  splitAtKey,
} from './inputUnits.ts';
import { KeyDecoder } from './keyDecoding.ts';
import { createPasteEvent, type KeypressEvent } from './keypressEvent.ts';
import { parseSGRMouseEvent, parseX11MouseEvent, type TerminalMouseEvent } from './mouseReports.ts';
import { PasteBuffer } from './pasteBuffer.ts';
import { Timer } from './timer.ts';

export interface InputListener {
  onKey(key: KeypressEvent): void;
  onMouse(event: TerminalMouseEvent): void;
  onFocus(isFocused: boolean): void;
  /** A key sequence that never ends was given up. */
  onOverflow(length: number, sequence: string): void;
}

/** How long the rest of a key may take. A single Escape waits as long, because it begins them all. */
const KITTY_SEQUENCE_TIMEOUT_MS = 50;
const MAX_SEQUENCE_LENGTH = 128;
/** For what no key begins with: answers of the terminal, and pastes. */
const LATE_REST_MS = 1000;
const PASTE_IDLE_MS = 1000;
const RAW_PASTE_SILENCE_MS = 20;
const BACKSLASH_HOLD_MS = 5;

const logger = createDebugLogger('KEYS');

export interface InputDecoderOptions {
  logsKeys?: () => boolean;
  /** Whether the terminal surely marks its pastes: then a text without markers was typed. */
  marksPastes?: () => boolean;
}

export class InputDecoder {
  readonly #cutter = new InputCutter();
  readonly #keys = new KeyDecoder();
  readonly #listener: InputListener;
  readonly #logsKeys: () => boolean;
  readonly #marksPastes: () => boolean;

  readonly #pendingTimer = new Timer(() => this.#giveUpPending());

  #paste = new PasteBuffer();
  /** What the open paste held was delivered already, for its end did not come. */
  #isPasteOverdue = false;
  readonly #pasteTimer = new Timer(() => this.#deliverOverduePaste());

  #rawPaste: PasteBuffer | undefined;
  readonly #rawPasteTimer = new Timer(() => this.#forceFlushRawPaste());

  #backslash: KeypressEvent | undefined;
  readonly #backslashTimer = new Timer(() => this.#releaseBackslash());

  constructor(
    listener: InputListener,
    { logsKeys = () => false, marksPastes = () => false }: InputDecoderOptions = {},
  ) {
    this.#listener = listener;
    this.#logsKeys = logsKeys;
    this.#marksPastes = marksPastes;
  }

  /** One read of the terminal. */
  read(chunk: Buffer): void {
    this.#decode(chunk, !this.#marksPastes());
  }

  /** What was typed before the interface was there. It comes at once, but is no paste. */
  replay(chunk: Buffer): void {
    this.#decode(chunk, false);
  }

  /** Delivers what was pasted so far. Nothing happens afterwards. */
  close(): void {
    this.#backslashTimer.stop();
    this.#backslash = undefined;
    this.#cutter.takePending();
    this.#pendingTimer.stop();
    this.#pasteTimer.stop();
    this.#rawPasteTimer.stop();
    if (this.#rawPaste) {
      this.#forceFlushRawPaste();
    } else if (this.#cutter.isInPaste) {
      this.#cutter.leavePaste();
      this.#deliverPaste(this.#paste.takeLast());
    }
  }

  #decode(chunk: Buffer, mayBePaste: boolean): void {
    this.#pendingTimer.stop();
    if (this.#cutter.isInPaste) this.#leaveOverduePasteAt(chunk);
    else if (chunk[0] === ESC && isEscape(this.#cutter.pending)) this.#giveUpPending();

    const units = this.#cutter.cut(chunk);
    const isRawPaste = mayBePaste && (this.#rawPaste !== undefined || isUnmarkedPaste(units));
    for (const unit of units) {
      if (unit.kind === 'text' && isRawPaste) {
        this.#rawPaste ??= new PasteBuffer();
        this.#rawPaste.append(unit.bytes);
      } else {
        this.#handle(unit);
      }
    }
    if (this.#rawPaste) this.#rawPasteTimer.start(RAW_PASTE_SILENCE_MS);
    if (this.#cutter.isInPaste) this.#pasteTimer.start(PASTE_IDLE_MS);
    this.#watchPending();
  }

  #handle({ kind, bytes }: InputUnit): void {
    switch (kind) {
      case 'text':
        // Editors are often set up to send both for one key.
        for (const character of bytes.toString().replaceAll('\r\n', '\r')) {
          this.#emitKey(this.#keys.decode(character));
        }
        break;
      case 'key':
        this.#forceFlushRawPaste();
        this.#emitKey(this.#keys.decode(bytes.toString()));
        break;
      case 'mouse': {
        const report = parseSGRMouseEvent(bytes.toString('latin1')) ?? parseX11MouseEvent(bytes);
        if (report) this.#listener.onMouse(report.event);
        break;
      }
      case 'focus':
        this.#listener.onFocus(bytes.at(-1) === GAINED);
        break;
      case 'paste-start':
        this.#forceFlushRawPaste();
        this.#isPasteOverdue = false;
        this.#paste = new PasteBuffer();
        break;
      case 'paste':
        this.#paste.append(bytes);
        break;
      case 'paste-end': {
        this.#pasteTimer.stop();
        const text = this.#paste.takeLast();
        // An empty paste is a key press too: the clipboard may hold an image.
        if (text || !this.#isPasteOverdue) this.#emit(createPasteEvent(text));
        break;
      }
      case 'answer':
        break;
    }
  }

  // --- Sequences that are not complete ---

  #watchPending(): void {
    const { pending } = this.#cutter;
    if (pending.length === 0) return;
    if (this.#cutter.isInPaste) {
      // Usually the end marker is on its way. Once that is overdue, somebody presses Escape.
      if (this.#isPasteOverdue && isEscape(pending)) {
        this.#pendingTimer.start(KITTY_SEQUENCE_TIMEOUT_MS);
      }
      return;
    }
    if (pending.length > MAX_SEQUENCE_LENGTH) {
      const sequence = this.#cutter.takePending().toString('latin1');
      this.#listener.onOverflow(sequence.length, sequence);
    } else {
      const mayHoldKey = splitAtKey(pending)[1].length > 0;
      const isKeyHead = mayHoldKey || (!isAnswerHead(pending) && !isPasteStartHead(pending));
      this.#pendingTimer.start(isKeyHead ? KITTY_SEQUENCE_TIMEOUT_MS : LATE_REST_MS);
    }
  }

  /** Escape and the chords of Alt and one character are complete as they are. */
  #giveUpPending(): void {
    const [start, keys] = splitAtKey(this.#cutter.takePending());
    const sequence = start.toString();
    this.#cutter.leavePaste();
    if (/^\x1b{1,2}[[\]OPX^_]?$/.test(sequence)) {
      if (sequence.startsWith('\x1b\x1b')) this.#emitKey(this.#keys.decode('\x1b'));
      this.#emitKey(this.#keys.decode(sequence.replace('\x1b\x1b', '\x1b')));
    } else if (this.#logsKeys()) {
      logger.debug('[DEBUG] Kitty buffer timeout, clearing:', JSON.stringify(sequence));
    }
    if (keys.length > 0) this.#decode(keys, false);
  }

  // --- Pastes ---

  /** The rest may still come, and decoded as keys it would send the prompt: the paste stays open. */
  #deliverOverduePaste(): void {
    this.#isPasteOverdue = true;
    this.#deliverPaste(this.#paste.take());
  }

  #leaveOverduePasteAt(chunk: Buffer): void {
    const isPossible = this.#isPasteOverdue && this.#cutter.pending.length === 0;
    if (!isPossible || !isSingleKey(chunk)) return;
    this.#pasteTimer.stop();
    this.#cutter.leavePaste();
  }

  #forceFlushRawPaste(): void {
    this.#rawPasteTimer.stop();
    const paste = this.#rawPaste;
    this.#rawPaste = undefined;
    if (paste) this.#deliverPaste(paste.takeLast());
  }

  #deliverPaste(text: string): void {
    if (text) this.#emit(createPasteEvent(text));
  }

  // --- Delivery ---

  /** Terminals of editors send a backslash and a return for Shift+Enter. */
  #emitKey(key: KeypressEvent | undefined): void {
    if (!key) return;
    if (key.sequence === '\\') {
      this.#releaseBackslash();
      this.#backslash = key;
      this.#backslashTimer.start(BACKSLASH_HOLD_MS);
    } else if (this.#backslash && key.sequence === '\r') {
      this.#backslash = undefined;
      this.#emit({ ...key, shift: true, sequence: '\\\r' });
    } else {
      this.#emit(key);
    }
  }

  #releaseBackslash(): void {
    const key = this.#backslash;
    this.#backslash = undefined;
    this.#backslashTimer.stop();
    if (key) this.#listener.onKey(key);
  }

  #emit(key: KeypressEvent): void {
    this.#releaseBackslash();
    if (this.#logsKeys()) logger.debug('Key:', JSON.stringify(key));
    this.#listener.onKey(key);
  }
}

const GAINED = 'I'.charCodeAt(0);

function isEscape(bytes: Buffer): boolean {
  return bytes.length === 1 && bytes[0] === ESC;
}

function isSingleKey(chunk: Buffer): boolean {
  const units = new InputCutter().cut(chunk);
  const [unit] = units;
  if (units.length !== 1 || !unit || unit.bytes.length !== chunk.length) return false;
  return unit.kind === 'key' || (unit.kind === 'text' && [...unit.bytes.toString()].length === 1);
}

/**
 * Terminals without markers send a paste as if it were typed, and its first line break would send the
 * prompt. Nobody types that fast.
 */
function isUnmarkedPaste(units: readonly InputUnit[]): boolean {
  if (units.some(({ kind }) => kind !== 'text' && kind !== 'answer')) return false;
  const typed = units.filter(({ kind }) => kind === 'text').map(({ bytes }) => bytes);
  const text = Buffer.concat(typed).toString().replaceAll('\r\n', '\r');
  if (/[\r\n]./s.test(text)) return true;
  return text.replace(/[\x00-\x1f\x7f]/g, '').length > MAX_TYPED_AT_ONCE;
}

const MAX_TYPED_AT_ONCE = 64;
