/*
 * Turns an error into a sentence and, where describeTrouble names a way out, a button for it:
 * signing in or reloading the page.
 */
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { describeTrouble } from '../parts/troubles.ts';

/** What has gone wrong, in a sentence, and the way to mend it where there is one. */
export function TroubleNotice({ error }: { error: unknown }) {
  const { text, wayOut } = describeTrouble(error);
  return (
    <div class="notice bad" role="alert">
      <span>{text}</span>
      {wayOut === 'signIn' && <SignInWay />}
      {wayOut === 'reload' && (
        <button type="button" class="quiet" onClick={() => location.reload()}>
          {t('Reload')}
        </button>
      )}
    </div>
  );
}

/**
 * The button opens or closes the sign-in panel, which needs one of these two features. Without
 * them the page cannot sign in, so the user is sent to the terminal.
 */
export function SignInWay() {
  const { link, address } = useShell();
  return link.has('auth_device_flow') || link.has('auth_providers') ? (
    <button type="button" class="quiet" onClick={() => address.toggle('signIn')}>
      {t('Sign in')}
    </button>
  ) : (
    <span class="soft">{t('Start "tarn" in a terminal and sign in there with "/auth".')}</span>
  );
}
