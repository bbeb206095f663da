/*
 * Titles the window after a folder and registers a cleanup that empties the title at exit.
 * `forgetClearing` keeps the undo of the latest registration, which the next call runs before
 * registering again.
 */
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import type { Settings } from '../../config/settingsSchema/settingsSchema.ts';
import { writeToTerminal } from './consolePatch.ts';
import { writeTerminalTitle } from './windowTitle.ts';

export function computeWindowTitle(folderName: string): string {
  return folderName ? `${folderName} - Tarn Code` : 'Tarn Code';
}

/** Names the window until the process ends, unless the user does not want that. */
export function setWindowTitle(
  settings: { merged: Settings },
  folderName: string,
  write: (data: string) => void = writeToTerminal,
): void {
  const { hideWindowTitle, showStatusInTitle } = settings.merged.ui ?? {};
  // Missing settings count as consent; only an explicit true or false stops here.
  if (hideWindowTitle === true || showStatusInTitle === false) return;
  writeTerminalTitle(write, computeWindowTitle(folderName));
  forgetClearing?.();
  forgetClearing = registerSyncCleanup(() => writeTerminalTitle(write, ''));
}

let forgetClearing: (() => void) | undefined;
