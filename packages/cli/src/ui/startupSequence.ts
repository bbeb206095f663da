/*
 * Carries what a start has loaded to the interface, and puts the first questions to the terminal.
 * The two detections run side by side, so the wait is that of the slower one.
 */
import type { Config } from '@tarn-code/core/config/config';
import type { CliArgs } from '../config/options/parseArguments.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { startEarlyInputCapture } from './input/earlyInputCapture.ts';
import { detectAndEnableKittyProtocol } from './terminal/kittyProtocol.ts';
import { detectTerminalThemeAsync } from './terminal/terminalBackground.ts';

export interface StartingSession {
  config: Config;
  settings: LoadedSettings;
  args: CliArgs;
}

/** Asks the terminal what it is, while everything else is still being loaded. */
export async function askTerminal(): Promise<void> {
  // Answers arrive among the typed keys, so the capture begins before anything is asked.
  startEarlyInputCapture();
  await Promise.all([detectTerminalThemeAsync(), detectAndEnableKittyProtocol()]);
}
