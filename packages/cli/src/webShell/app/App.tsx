/*
 * Draws the whole page from the shell: the token form while the link is locked, otherwise
 * sessions, conversation and panels with a bar for trouble below. Each part watches the link, the
 * address or the shell and is drawn again when the watched value changes. Closing goes through the
 * address, whose change then takes the veil or panel away.
 */
import { useEffect } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { ConversationPage } from '../conversation/ConversationPage.tsx';
import { PanelHost } from '../panels/PanelHost.tsx';
import { Icon } from '../parts/Icon.tsx';
import { useWatched } from '../parts/useWatched.ts';
import { SessionPane } from '../sessions/SessionPane.tsx';
import type { Shell } from './shell.ts';
import { ShellProvider } from './shell.ts';
import { TabTitle } from './TabTitle.tsx';
import { TokenForm } from './TokenForm.tsx';

export function App({ shell }: { shell: Shell }) {
  const { link, address } = shell;
  const state = useWatched(link, () => link.state);
  const conversation = useWatched(shell, () => shell.conversation);
  const open = useWatched(address, () => address.place.open);
  useEffect(() => {
    const close = (event: KeyboardEvent) => {
      // A handler that has already used the key calls preventDefault, and then nothing more is
      // closed.
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      // A dialog or a menu closes first.
      const isInFront =
        event.target instanceof Element && event.target.closest('dialog, [popover]');
      if (!isInFront) address.close();
    };
    document.addEventListener('keydown', close);
    return () => document.removeEventListener('keydown', close);
  }, [address]);
  // Stands below the hooks, which have to run in the same order each time. Without the provider no
  // part that needs the shell is mounted.
  if (state === 'locked') return <TokenForm link={link} />;
  return (
    <ShellProvider value={shell}>
      <TabTitle />
      <div class={`page ${open ? `open-${open}` : ''}`}>
        <SessionPane />
        {open === 'sessions' && (
          <button
            type="button"
            class="veil"
            aria-label={t('Close')}
            onClick={() => address.close()}
          />
        )}
        <ConversationPage conversation={conversation} />
        <PanelHost />
      </div>
      <Bar shell={shell} />
    </ShellProvider>
  );
}

/** What is wrong with the page as a whole, in a thin line. One can read and type on. */
function Bar({ shell: { link } }: { shell: Shell }) {
  const state = useWatched(link, () => link.state);
  const isOutdated = useWatched(link, () => link.isOutdated);
  // Comes before the connection: an outdated page shows this bar even while the link is lost.
  if (isOutdated) {
    return (
      <div class="bar" role="status">
        {t('There is a new version.')}
        <button type="button" onClick={() => location.reload()}>
          {t('Reload')}
        </button>
      </div>
    );
  }
  // "connecting" counts too, so the bar also stands there until the daemon has answered for the
  // first time.
  return state === 'lost' || state === 'connecting' ? (
    <div class={`bar ${state}`} role="status">
      <Icon name="warning" />
      {t('No connection to the daemon. It is tried again.')}
    </div>
  ) : null;
}
