/*
 * Draws the side list of sessions with its search field and the button for a new conversation.
 * Everything shown comes from the shared session list through useWatched, and each action calls a
 * method of that list or of the address, so the pane keeps no state of its own. One of three views
 * is drawn: the hits of a search, else the archived sessions, else the usual rows in groups.
 */
import type { DaemonSessionSummary } from '../../daemonClient/answers/sessions.ts';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { Icon } from '../parts/Icon.tsx';
import { useWatched } from '../parts/useWatched.ts';
import { SESSION_SEARCH } from '../prompt/pageCommands.ts';
import { groupSessions } from './groupSessions.ts';
import { SessionRow } from './SessionRow.tsx';

/** All sessions, and the way to a new one. */
export function SessionPane() {
  const { sessions, address, link } = useShell();
  // An empty list of hits is still a list, so a search without a hit shows none and doesn't fall
  // back to the usual rows.
  const rows = useWatched(sessions, () => sessions.found ?? sessions.rows);
  // Asks for hits, not for typed text: find() leaves found undefined when only spaces were typed,
  // and the usual view stays.
  const isSearching = useWatched(sessions, () => sessions.found !== undefined);
  // Speaks of the usual rows alone, so the button for more is left out in the other two views.
  const hasMore = useWatched(sessions, () => sessions.hasMore);
  // Undefined means that the archive is closed, an empty list that it is open and holds nothing.
  const archived = useWatched(sessions, () => sessions.archived);
  const search = useWatched(sessions, () => sessions.search);
  return (
    <nav class="sessions" aria-label={t('Sessions')}>
      <button type="button" class="begin" onClick={() => address.go({})}>
        <Icon name="plus" />
        {t('New conversation')}
      </button>
      <label class="search">
        <Icon name="search" />
        <span class="hidden">{t('Search')}</span>
        <input
          id={SESSION_SEARCH}
          type="search"
          placeholder={t('Search')}
          value={search}
          onInput={event => void sessions.find(event.currentTarget.value).catch(() => {})}
        />
      </label>
      <div class="rows">
        {isSearching ? (
          <Rows rows={rows} />
        ) : archived ? (
          <section aria-label={t('Archived')}>
            <h2>{t('Archived')}</h2>
            <Rows rows={archived} />
          </section>
        ) : (
          groupSessions(rows).map(({ name, rows: own }) => (
            <section key={name} aria-label={name}>
              <h2>{name}</h2>
              <Rows rows={own} />
            </section>
          ))
        )}
        {(archived ?? rows).length === 0 && (
          <p class="soft empty">
            {isSearching || archived
              ? t('Nothing found')
              : t('Your conversations will stand here.')}
          </p>
        )}
        {hasMore && !isSearching && !archived && (
          <button type="button" class="quiet" onClick={() => void sessions.showMore()}>
            {t('Show more')}
          </button>
        )}
        {link.has('session_organization') && !isSearching && (
          <button
            type="button"
            class="quiet"
            onClick={() => void sessions.showArchived(!archived).catch(() => {})}
          >
            {archived ? t('Back to the others') : t('Archived')}
          </button>
        )}
      </div>
    </nav>
  );
}

/**
 * The id as key lets a row keep its open dialog when new answers change the order within the list.
 */
function Rows({ rows }: { rows: readonly DaemonSessionSummary[] }) {
  return (
    <ul>
      {rows.map(row => (
        <SessionRow key={row.sessionId} row={row} />
      ))}
    </ul>
  );
}
