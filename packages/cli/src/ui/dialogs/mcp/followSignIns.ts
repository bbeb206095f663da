/*
 * Passes sign-in messages and addresses on to the history: first the sign-ins that are already
 * open, then whatever `mcpOAuthEvents` reports, until `signal` aborts.
 */
import {
  mcpOAuthEvents,
  OAUTH_AUTH_URL_EVENT,
  OAUTH_DISPLAY_MESSAGE_EVENT,
  openSignIns,
} from '@tarn-code/core/mcp/oauth/authenticateServer';
import { t } from '../../../i18n/translate.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import type { HistoryItemContent } from '../../history/historyItem.ts';

/** Shows what a sign-in has to say that a server has asked for by itself. */
export function followSignIns(
  addItem: (item: HistoryItemContent) => unknown,
  signal: AbortSignal,
): void {
  const say = (text: string) => void addItem({ type: 'info', text: makeVisible(text) });
  const showUrl = (url: string, name: string) =>
    say(t('The tool server {{name}} needs you to sign in: {{url}}', { name, url }));
  // The listeners below hear only later events, so an address announced before this call has to be
  // taken from here.
  for (const [name, url] of openSignIns) showUrl(url, name);
  mcpOAuthEvents.on(OAUTH_DISPLAY_MESSAGE_EVENT, say);
  mcpOAuthEvents.on(OAUTH_AUTH_URL_EVENT, showUrl);
  signal.addEventListener('abort', () => {
    // `off` needs the same function that `on` was given, hence the named constants.
    mcpOAuthEvents.off(OAUTH_DISPLAY_MESSAGE_EVENT, say);
    mcpOAuthEvents.off(OAUTH_AUTH_URL_EVENT, showUrl);
  });
}
