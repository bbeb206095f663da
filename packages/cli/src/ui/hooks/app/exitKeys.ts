/** What Ctrl+C and Ctrl+D do. */
/** Long enough to read what a second press does, and what still runs in the background. */
export const CTRL_EXIT_PROMPT_DURATION_MS = 3_000;
const AUTH_EXIT_WINDOW_MS = 500;

export interface ExitKeyActions {
  isInWorktreeSession: () => boolean;
  showWorktreeExitDialog: () => void;
  /** Runs "/quit" as if it had been typed. */
  quit: () => void;
  isAuthDialogOpen: () => boolean;
  /** False when there was none. */
  closeAnyOpenDialog: () => boolean;
  cancelSideQuestion: () => boolean;
  /** Stops a turn, or whatever else is under way. */
  cancelOngoingRequest: () => boolean;
  /** Empties the input; false when it was empty. */
  clearPrompt: () => boolean;
}

/** The first of them that has something to do uses up the key; else a second press ends the session. */
export function handleExitKeyPress(
  pressedOnce: boolean,
  setPressedOnce: (isPressed: boolean) => void,
  timerRef: { current: NodeJS.Timeout | undefined },
  actions: ExitKeyActions,
): void {
  const waitForSecondPress = (duration: number) => {
    clearTimeout(timerRef.current);
    setPressedOnce(true);
    timerRef.current = setTimeout(() => {
      timerRef.current = undefined;
      setPressedOnce(false);
    }, duration);
  };

  if (pressedOnce) {
    clearTimeout(timerRef.current);
    timerRef.current = undefined;
    if (actions.isInWorktreeSession()) {
      actions.showWorktreeExitDialog();
      setPressedOnce(false);
    } else actions.quit();
    return;
  }
  if (actions.isAuthDialogOpen()) {
    waitForSecondPress(AUTH_EXIT_WINDOW_MS);
    return;
  }
  if (actions.closeAnyOpenDialog()) return;
  if (actions.cancelSideQuestion()) return;
  if (actions.cancelOngoingRequest()) return;
  if (actions.clearPrompt()) return;
  waitForSecondPress(CTRL_EXIT_PROMPT_DURATION_MS);
}
