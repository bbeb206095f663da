import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import { t } from '../../i18n/translate.ts';
import type { StartingSession } from '../startupSequence.ts';
import type { InterfaceScreen, OpenedScreen, OpenScreenOptions } from './holdTerminal.tsx';

/** The screen that the user has set, or the first interface's with a line that says why. */
export async function chooseScreen(
  session: StartingSession,
  draw: (screen: InterfaceScreen) => ReactNode,
  options: OpenScreenOptions,
): Promise<OpenedScreen> {
  const { config, settings } = session;
  if (settings.merged.ui?.renderer === 'native') {
    try {
      if (config.getScreenReader()) throw new Error(t('a screen reader is in use'));
      const { startNativeTui } = await import('../nativeTui/startNativeTui.tsx');
      return await startNativeTui(draw, options);
    } catch (error) {
      const reason = sanitizeLine(getErrorMessage(error));
      config.warnings.push(t('The native interface can not run here: {{reason}}.', { reason }));
    }
  }
  // A screen reader follows what is printed, and would read a screen that is drawn anew from its top.
  const hasOwnScreen = settings.merged.ui?.useTerminalBuffer === true && !config.getScreenReader();
  const [{ openScreen }, { BufferStage } = {}] = await Promise.all([
    // Brings the first interface's toolkit along, which the other one does without.
    import('./openScreen.tsx'),
    hasOwnScreen ? import('./bufferStage.ts') : undefined,
  ]);
  return openScreen(draw, {
    ...options,
    isScreenReaderEnabled: config.getScreenReader(),
    ...(BufferStage && { createBuffer: write => new BufferStage(process.stdout, write) }),
  });
}
