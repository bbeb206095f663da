// Keeps what the user types between the start of the program and the first frame of its interface.
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { exitAfterCleanup, registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { leaveRawMode } from '../../runtime/terminalReset.ts';
import {
  ESC,
  findControlSequenceEnd,
  findKeyInString,
  findStringEnd,
  isStringIntroducer,
} from './escapeSequences.ts';
import { parseKittyKey } from './keyDecoding.ts';
import type { KeypressEvent } from './keypressEvent.ts';
import { PASTE_END, PASTE_START } from './pasteBuffer.ts';

const logger = createDebugLogger('EARLY_INPUT');

let isCapturing = false;
let captureStdin: NodeJS.ReadStream | undefined;
let captureHandler: ((data: Buffer | string) => void) | undefined;
const inputBuffer = createInputBuffer();
let pendingTerminalResponse: Buffer = Buffer.alloc(0);

interface InputBuffer {
  chunks: Buffer[];
  totalBytes: number;
}

function createInputBuffer(): InputBuffer {
  return { chunks: [], totalBytes: 0 };
}

/** Whoever types more than this before the first frame has pasted a book. */
const MAX_CAPTURED_BYTES = 1024 * 1024;

/**
 * Also switches raw mode on: without it the terminal would draw typed keys into the screen and hold
 * back its own answers until Enter.
 */
export function startEarlyInputCapture(stdin: NodeJS.ReadStream = process.stdin): void {
  if (isCapturing || !stdin.isTTY) return;
  isCapturing = true;
  // Stays registered: the next reader goes on in raw mode.
  registerSyncCleanup(() => leaveRawMode(stdin));
  stdin.setRawMode(true);
  captureStdin = stdin;
  captureHandler = data => capture(Buffer.from(data));
  stdin.on('data', captureHandler);
  stdin.resume();
}

function capture(chunk: Buffer): void {
  const bytes = Buffer.concat([pendingTerminalResponse, chunk]);
  const { filtered, trailingPartialTerminalResponse } = filterTerminalResponses(bytes);
  pendingTerminalResponse = trailingPartialTerminalResponse;
  if (filtered.includes(CTRL_C) || holdsKittyCtrlC(filtered)) {
    // In raw mode the terminal makes no signal of it.
    stopEarlyInputCapture();
    void exitAfterCleanup(STATUS_AFTER_CTRL_C);
    return;
  }
  const kept = filtered.subarray(0, MAX_CAPTURED_BYTES - inputBuffer.totalBytes);
  if (kept.length === 0) return;
  // Enter was still a line feed while the terminal was not in raw mode.
  inputBuffer.chunks.push(Buffer.from(kept.map(byte => (byte === LINE_FEED ? RETURN : byte))));
  inputBuffer.totalBytes += kept.length;
}

const CTRL_C = 3;

/** The terminal may know the protocol already before the first frame. */
function holdsKittyCtrlC(bytes: Buffer): boolean {
  const sequences = bytes.toString('latin1').match(/\x1b\[[\d:;]+u/g) ?? [];
  return sequences.some(sequence => {
    const key = parseKittyKey(sequence);
    return typeof key === 'object' && key.ctrl && key.name === 'c';
  });
}

const LINE_FEED = 10;
const RETURN = 13;
const STATUS_AFTER_CTRL_C = 130;

/** The next reader must begin in the same tick, or it loses what comes in between. */
export function stopEarlyInputCapture(): void {
  if (!isCapturing || !captureHandler || !captureStdin) return;
  captureStdin.off('data', captureHandler);
  // Without a reader the stream would go on and throw away what comes.
  captureStdin.pause();
  captureStdin = undefined;
  captureHandler = undefined;
  isCapturing = false;
  logger.debug(`Stopped early input capture: ${inputBuffer.totalBytes} bytes`);
}

/** Keys that came to a question and were meant for the prompt behind it. */
export function keepForPrompt({
  paste,
  sequence,
}: Pick<KeypressEvent, 'paste' | 'sequence'>): void {
  const text = Buffer.from(sequence);
  const bytes = paste ? Buffer.concat([PASTE_START, text, PASTE_END]) : text;
  if (inputBuffer.totalBytes + bytes.length > MAX_CAPTURED_BYTES) return;
  inputBuffer.chunks.push(bytes);
  inputBuffer.totalBytes += bytes.length;
}

/** What was typed. The beginning of a terminal's answer stays for `takePartialTerminalResponse`. */
export function getAndClearCapturedInput(): Buffer {
  const { chunks } = inputBuffer;
  if (shouldReplayPendingAtStop(pendingTerminalResponse)) {
    chunks.push(takePartialTerminalResponse());
  }
  inputBuffer.chunks = [];
  inputBuffer.totalBytes = 0;
  return Buffer.concat(chunks);
}

export function stopAndGetCapturedInput(): Buffer {
  stopEarlyInputCapture();
  return getAndClearCapturedInput();
}

/**
 * The beginning of an answer whose rest the next reader gets. It must know both, or it would take
 * the rest for typed text.
 */
export function takePartialTerminalResponse(): Buffer {
  const partial = pendingTerminalResponse;
  pendingTerminalResponse = Buffer.alloc(0);
  return partial;
}

/** Escape alone is a key, and with a bracket it begins most of the others. */
function shouldReplayPendingAtStop(pending: Buffer): boolean {
  return ['\x1b', '\x1b['].includes(pending.toString('latin1'));
}

export type EscapeSequenceClass = 'user' | 'terminal' | 'incomplete';

/** Whether the user typed what begins at `start`, or the terminal answers a question. */
export function classifyEscapeSequence(data: Uint8Array, start: number): EscapeSequenceClass {
  if (data[start] !== ESC) return 'user';
  const next = data[start + 1];
  if (next === undefined) return 'incomplete';
  if (isStringIntroducer(next)) return 'terminal';
  if (next !== BRACKET) return 'user';
  const marker = data[start + 2];
  if (marker === undefined) return 'incomplete';
  return PRIVATE_MARKERS.includes(marker) ? 'terminal' : 'user';
}

const BRACKET = '['.charCodeAt(0);
const PRIVATE_MARKERS = [...'?><'].map(marker => marker.charCodeAt(0));

export interface FilteredInput {
  filtered: Buffer;
  /** What can't be judged until more comes. */
  trailingPartialTerminalResponse: Buffer;
}

export function filterTerminalResponses(chunk: Buffer): FilteredInput {
  const kept: Buffer[] = [];
  let at = 0;
  while (at < chunk.length) {
    const kind = classifyEscapeSequence(chunk, at);
    const end = kind === 'terminal' ? skipTerminalResponse(chunk, at) : undefined;
    if (kind === 'user') {
      const next = chunk.indexOf(ESC, at + 1);
      const userEnd = next < 0 ? chunk.length : next;
      kept.push(chunk.subarray(at, userEnd));
      at = userEnd;
    } else if (end === undefined) {
      break;
    } else {
      at = end;
    }
  }
  return { filtered: Buffer.concat(kept), trailingPartialTerminalResponse: chunk.subarray(at) };
}

/** The index behind a response; nothing when its end has not come. */
function skipTerminalResponse(chunk: Buffer, start: number): number | undefined {
  return chunk[start + 1] === BRACKET
    ? findControlSequenceEnd(chunk, start)
    : (findStringEnd(chunk, start) ?? findKeyInString(chunk, start));
}
