/*
 * Asks for the token and hands it to the link, which tries it against the daemon. The form keeps
 * only the typed text and whether the last try was refused. It has no step for success: the link's
 * new state makes the app draw the page in its place.
 */
import { useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import type { DaemonLink } from './daemonLink.ts';

/** The page was opened without the token that the daemon wants to see. */
export function TokenForm({ link }: { link: DaemonLink }) {
  const [token, setToken] = useState('');
  const [isWrong, setWrong] = useState(false);
  const connect = async (event: Event) => {
    event.preventDefault();
    setWrong(false);
    await link.connect(token.trim());
    // A refused token doesn't make `connect` reject, so the outcome has to be read from the state.
    setWrong(link.state === 'locked');
  };
  return (
    <main class="lock">
      <form onSubmit={connect}>
        <h1>{t('This daemon wants a token')}</h1>
        <p class="soft">
          {t('It stands in the terminal in which the daemon was started, behind "#token=".')}
        </p>
        <input
          type="password"
          aria-label={t('Token')}
          placeholder={t('Token')}
          autocomplete="off"
          required
          value={token}
          onInput={event => setToken(event.currentTarget.value)}
        />
        {isWrong && (
          <p class="notice bad" role="alert">
            {t('The daemon does not take this token.')}
          </p>
        )}
        <button type="submit" class="main">
          {t('Connect')}
        </button>
      </form>
    </main>
  );
}
