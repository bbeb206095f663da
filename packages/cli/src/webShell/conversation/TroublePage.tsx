/*
 * Draws an alert for a failure that kept a conversation from being shown. `describeTrouble` turns
 * the failure into a text and a way out, and that one value decides which button appears: open
 * again, unarchive, begin at an empty address, or sign in.
 */
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { SignInWay } from '../panels/TroubleNotice.tsx';
import { Icon } from '../parts/Icon.tsx';
import { describeTrouble } from '../parts/troubles.ts';
import type { OpenConversation } from './openConversation.ts';

/** Why the session can't be shown, and the way out. */
export function TroublePage({
  conversation,
  failure,
}: {
  conversation: OpenConversation;
  failure: unknown;
}) {
  const shell = useShell();
  const { text, wayOut } = describeTrouble(failure);
  const { sessionId = '' } = conversation;
  const unarchive = async () => {
    // The order matters: the conversation is opened only once the unarchiving has succeeded. A
    // rejection skips the opening, and the click handler below drops it.
    await shell.sessions.unarchive(sessionId);
    await conversation.open();
  };
  return (
    <div class="greeting" role="alert">
      <Icon name="warning" />
      <p>{text}</p>
      {wayOut === 'retry' && (
        <button type="button" class="main" onClick={() => void conversation.open()}>
          {t('Try again')}
        </button>
      )}
      {wayOut === 'unarchive' && (
        <button type="button" class="main" onClick={() => void unarchive().catch(() => {})}>
          {t('Bring it back')}
        </button>
      )}
      {wayOut === 'begin' && (
        <button type="button" class="main" onClick={() => shell.address.go({})}>
          {t('New conversation')}
        </button>
      )}
      {wayOut === 'signIn' && <SignInWay />}
    </div>
  );
}
