/** The one place that knows everything the interface has switched on in the terminal. */
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { leaveRawMode } from '../../runtime/terminalReset.ts';
import { disableAllMouseModes, restoreMouseModes } from '../input/mouseMode.ts';
import { writeToTerminal } from './consolePatch.ts';
import { followKeySignals } from './keySignals.ts';
import { disableKittyProtocol, pushKittyProtocolFlags } from './kittyProtocol.ts';

export interface TerminalSession {
  /** Takes the terminal for the interface. Harmless when it has it. */
  enter: () => void;
  /** Gives it back as it was, at once. Harmless when that is done. */
  leave: () => void;
  /** Leaves for good. */
  close: () => void;
}

interface TerminalSessionOptions {
  /** Names the window, after others may have named it. */
  setTitle: () => void;
  /** Whether the interface draws on a screen of its own, and leaves the one with the shell alone. */
  hasOwnScreen?: boolean;
  stdin?: NodeJS.ReadStream;
}

export function createTerminalSession({
  setTitle,
  hasOwnScreen = false,
  stdin = process.stdin,
}: TerminalSessionOptions): TerminalSession {
  let isEntered = false;
  let forgetLeaving: (() => void) | undefined;

  const keySignals = followKeySignals(stdin, () => {
    if (!isEntered || !stdin.isTTY) return;
    // The mode is in force already, as far as the stream knows.
    stdin.setRawMode(false);
    stdin.setRawMode(true);
    pushKittyProtocolFlags();
  });

  const leave = () => {
    if (!isEntered) return;
    isEntered = false;
    keySignals.lend();
    forgetLeaving?.();
    disableKittyProtocol();
    disableAllMouseModes();
    writeToTerminal(hasOwnScreen ? LEAVE + LEAVE_OWN_SCREEN : LEAVE);
    leaveRawMode(stdin);
    // Whoever has the terminal now must get all that is typed.
    stdin.pause();
  };

  return {
    leave,
    close: () => {
      leave();
      keySignals.dispose();
    },
    enter: () => {
      if (isEntered) return;
      isEntered = true;
      forgetLeaving = registerSyncCleanup(leave);
      if (stdin.isTTY && !stdin.isRaw) stdin.setRawMode(true);
      stdin.resume();
      if (hasOwnScreen) {
        // Each screen has its own flags, and those of the other one could not be reached any more.
        disableKittyProtocol();
        writeToTerminal(ENTER_OWN_SCREEN);
      }
      writeToTerminal(ENTER);
      pushKittyProtocolFlags();
      restoreMouseModes();
      setTitle();
      keySignals.hold();
    },
  };
}

/** Marked pastes, reports of the focus, no cursor but the one that the input draws. */
const ENTER = '\x1b[?2004h\x1b[?1004h\x1b[?25l';
const LEAVE = '\x1b[?2004l\x1b[?1004l\x1b[?25h';
const ENTER_OWN_SCREEN = '\x1b[?1049h';
const LEAVE_OWN_SCREEN = '\x1b[?1049l';
