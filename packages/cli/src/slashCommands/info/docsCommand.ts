/*
 * Picks the documentation address by language, then either answers with it as text or tries to
 * open it in a browser. The text is for sessions that are not interactive, for contained ones and
 * where no browser should be started.
 */
import {
  openBrowserSecurely,
  shouldAttemptBrowserLaunch,
} from '@tarn-code/core/utils/process/openBrowser';
import { getCurrentLanguage, t } from '../../i18n/translate.ts';
import { inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { DOCUMENTATION_SITE } from './projectPages.ts';

export const docs: CommandAction = async ({ ui, executionMode }) => {
  // Any other language falls back to English: `zh-TW` gives `zh`, `de` gives `en`.
  const language = getCurrentLanguage().startsWith('zh') ? 'zh' : 'en';
  const url = `${DOCUMENTATION_SITE}/tarn-code-docs/${language}`;
  if (executionMode !== 'interactive') {
    return inform(t('Tarn Code documentation: {{url}}', { url }));
  }
  const sandbox = process.env['SANDBOX'];
  const isContained = sandbox !== undefined && sandbox !== '' && sandbox !== 'sandbox-exec';
  if (isContained || !shouldAttemptBrowserLaunch()) {
    return inform(
      t('Please open the following URL in your browser to view the documentation:\n{{url}}', {
        url,
      }),
    );
  }
  const text = t('Opening documentation in your browser: {{url}}', { url });
  ui.addItem({ type: 'info', text }, Date.now());
  try {
    await openBrowserSecurely(url);
  } catch {
    const failure = t('Failed to open browser. View documentation at {{url}}', { url });
    ui.addItem({ type: 'error', text: failure }, Date.now());
  }
  // The items added above have already told the user how it went.
  return undefined;
};
