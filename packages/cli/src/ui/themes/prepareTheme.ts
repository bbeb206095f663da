import type { Settings } from '../../config/settingsSchema/settingsSchema.ts';
import { startEarlyInputCapture } from '../input/earlyInputCapture.ts';
import { detectTerminalThemeAsync } from '../terminal/terminalBackground.ts';
import { AUTO_THEME_NAME, applyThemeSettings } from './themeManager.ts';

/** For the questions before the interface: nobody has asked the terminal for its colours yet. */
export async function prepareTheme(settings: Settings): Promise<void> {
  const { theme = AUTO_THEME_NAME } = settings.ui ?? {};
  if (theme === AUTO_THEME_NAME) {
    // Whoever reads the input also takes the answer out of it.
    startEarlyInputCapture();
    await detectTerminalThemeAsync();
  }
  applyThemeSettings(settings);
}
