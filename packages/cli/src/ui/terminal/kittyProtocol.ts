/** The keyboard protocol with which Shift+Enter is another key than Enter. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { writeToTerminal } from './consolePatch.ts';
import { afterReading } from './queryLimit.ts';
import { askForAttributes, FIRST_ANSWER_LIMIT_MS, hasAttributes } from './shownOutput.ts';

export const KITTY_KEYBOARD_PUSH = '\x1b[>1u';
export const KITTY_KEYBOARD_POP = '\x1b[<u';
/** Adds to the pushed flags: without it, Ctrl+C is unknown on a Greek or Cyrillic keyboard. */
const REPORT_LATIN_KEYS = '\x1b[=4;2u';

const QUERY_LIMIT_MS = 200;

let detection: Promise<void> | undefined;
let protocolSupported = false;
let protocolEnabled = false;
/** False while another program has the terminal. Before the interface begins, its first keys may be typed. */
let areFlagsWanted = true;
let isAnswerExpected = false;
let hasMarkedPastes = false;

/**
 * Asks the terminal once. Somebody has to read its input meanwhile and drop the answers. One that comes too
 * late to be waited for still counts.
 */
export function detectAndEnableKittyProtocol(
  stdin: NodeJS.ReadStream = process.stdin,
  isTerminal = Boolean(process.stdin.isTTY && process.stdout.isTTY),
): Promise<void> {
  detection ??= isTerminal ? askTerminal(stdin) : Promise.resolve();
  return detection;
}

function noteSupport(): void {
  if (protocolSupported) return;
  logger.debug('Keyboard protocol: supported');
  protocolSupported = true;
  // The program may end before there is an interface that would switch it off.
  registerSyncCleanup(disableKittyProtocol);
  if (areFlagsWanted) pushKittyProtocolFlags();
}

export function pushKittyProtocolFlags(): void {
  // Pushed twice they would still be in force in the user's shell afterwards.
  disableKittyProtocol();
  areFlagsWanted = true;
  if (!protocolSupported) return;
  writeToTerminal(KITTY_KEYBOARD_PUSH + REPORT_LATIN_KEYS);
  protocolEnabled = true;
}

export function disableKittyProtocol(): void {
  areFlagsWanted = false;
  if (!protocolEnabled) return;
  protocolEnabled = false;
  writeToTerminal(KITTY_KEYBOARD_POP);
}

/** Each screen of the terminal has its own flags. */
export function keepFlagsOnScreenChange(changeScreen: () => void): void {
  const wereWanted = areFlagsWanted;
  disableKittyProtocol();
  changeScreen();
  if (wereWanted) pushKittyProtocolFlags();
}

export function isKittyProtocolEnabled(): boolean {
  return protocolEnabled;
}

/** Also true while the answer may still be on its way. */
export function mayHaveKeyFlags(): boolean {
  return protocolEnabled || isAnswerExpected;
}

/**
 * Whether the terminal is known to mark what is pasted, so that all else was typed. Behind a slow connection
 * many keys arrive at once.
 */
export function marksPastes(): boolean {
  return hasMarkedPastes;
}

/** Those that know the keyboard protocol do, and those that count themselves to the VT220 and above. */
const MARKS_PASTES = /\x1b\[\?(?:\d+u|6\d[;c])/;

/**
 * Every terminal says what it is. One that says nothing about its keyboard before that does not know
 * the protocol, so nobody has to wait for an answer that never comes.
 */
function askTerminal(stdin: NodeJS.ReadStream): Promise<void> {
  isAnswerExpected = true;
  return new Promise(resolve => {
    lastAnswer = new Promise(complete => {
      let received = '';
      const stop = () => {
        stopWaiting();
        stopLooking();
        stdin.off('data', look);
        isAnswerExpected = false;
        resolve();
        complete();
      };
      const look = (data: Buffer | string) => {
        received += data.toString('latin1');
        // On Windows, the system's own console stands between the two.
        hasMarkedPastes ||= process.platform !== 'win32' && MARKS_PASTES.test(received);
        if (/\x1b\[\?\d+u/.test(received)) {
          noteSupport();
          resolve();
        }
        if (hasAttributes(received)) stop();
      };
      const stopWaiting = afterReading(QUERY_LIMIT_MS, resolve);
      const stopLooking = afterReading(FIRST_ANSWER_LIMIT_MS, stop);
      stdin.on('data', look);
    });
    askForAttributes('\x1b[?u');
  });
}

/**
 * Ends when the terminal has answered all that it was asked at the start. The shell would take for
 * typed text what comes after the end of the program.
 */
export function waitForLastAnswer(): Promise<void> {
  return lastAnswer;
}

let lastAnswer = Promise.resolve();

const logger = createDebugLogger('KEYS');
