import { hideUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import {
  openBrowserSecurely,
  shouldAttemptBrowserLaunch,
} from '@tarn-code/core/utils/process/openBrowser';
import { maskSecrets } from '@tarn-code/core/utils/text/secretPatterns';
import { collectSystemInfo } from '../../diagnostics/systemInfo.ts';
import { t } from '../../i18n/translate.ts';
import { getSystemInfoFields } from '../../text/systemInfoFields.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { BUG_REPORT_TEMPLATE } from './projectPages.ts';

/** Opens a report that is filled in already, without secrets. */
export const bug: CommandAction = async ({ services, ui, executionMode }, args) => {
  const { config, settings } = services;
  const info = getSystemInfoFields(collectSystemInfo(config, settings))
    .map(({ label, value }) => `${label}: ${value}`)
    .join('\n');
  const linkUrl = (config?.getBugCommand()?.urlTemplate || BUG_REPORT_TEMPLATE)
    .replace('{title}', () => toPublicPart(args.trim()))
    .replace('{info}', () => toPublicPart(`\n${info}\n`));
  const text = t('To submit your bug report, please open the following URL in your browser:');
  const linkText = t('Open GitHub bug report form');
  // Only the screen can draw a link.
  const item =
    executionMode === 'interactive' ? { text, linkUrl, linkText } : { text: `${text}\n${linkUrl}` };
  ui.addItem({ type: 'info', ...item }, Date.now());
  try {
    // Without a display the address on the screen has to do, and that is no failure.
    if (shouldAttemptBrowserLaunch()) await openBrowserSecurely(linkUrl);
  } catch (error) {
    const failure = t('Could not open URL in browser: {{error}}', {
      error: getErrorMessage(error),
    });
    ui.addItem({ type: 'error', text: failure }, Date.now());
  }
  return undefined;
};

/** Errors that the user copies into the title may quote his key. */
function toPublicPart(text: string): string {
  return encodeURIComponent(maskSecrets(hideUsedKeys(text), '[redacted]'));
}
