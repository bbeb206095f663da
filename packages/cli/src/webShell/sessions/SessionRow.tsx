/*
 * Draws one session as a link with a mark, a menu and the dialogs that the menu opens. The menu
 * depends on where the session stands and on what the daemon can do. Its actions go to the shared
 * session list, whose changes come back through useWatched. Deleting and archiving pass through
 * leave(), which also moves the page away from a session that was open.
 */
import { useState } from 'preact/hooks';
import type { DaemonSessionSummary } from '../../daemonClient/answers/sessions.ts';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { Dialog } from '../parts/Dialog.tsx';
import { Menu, type MenuEntry } from '../parts/Menu.tsx';
import { RenameDialog } from '../parts/RenameDialog.tsx';
import { useWatched } from '../parts/useWatched.ts';
import { nameSession } from './sessionList.ts';

export function SessionRow({ row }: { row: DaemonSessionSummary }) {
  const { sessionId, snippet } = row;
  const { address, sessions, link, workspaces } = useShell();
  const isOpen = useWatched(address, () => address.place.sessionId === sessionId);
  const isFinished = useWatched(sessions, () => sessions.finished.has(sessionId));
  // One value for both dialogs, so at most one of them is open.
  const [asks, setAsks] = useState<'rename' | 'delete'>();
  const name = nameSession(row);
  // With a single project, its name would stand on each line.
  const project = useWatched(workspaces, () =>
    workspaces.all.length > 1
      ? workspaces.all.find(({ cwd }) => cwd === row.workspaceCwd)?.name
      : undefined,
  );
  // Only a real true counts, as in groupSessions, so the menu and the group agree.
  const isPinned = row['isPinned'] === true;
  const mark = findMark(row, isFinished);

  // This entry alone remains when the daemon has no session_organization.
  const entries: MenuEntry[] = [
    { icon: 'pencil', label: t('Rename'), onChoose: () => setAsks('rename') },
  ];
  // Compares the objects and not their ids: the row has to be the very one from the archived list.
  // A copy would get the menu of an ordinary session.
  const isArchived = useWatched(sessions, () => sessions.archived?.includes(row) ?? false);
  const remove: MenuEntry = {
    icon: 'trash',
    label: t('Delete'),
    isDangerous: true,
    // Only opens the dialog. The session is deleted after the user confirms there.
    onChoose: () => setAsks('delete'),
  };
  if (isArchived) {
    const onChoose = () => void sessions.unarchive(sessionId).catch(() => {});
    // Takes the place of the rename entry, so an archived session offers just these two.
    entries.splice(0, 1, { icon: 'back', label: t('Bring it back'), onChoose }, remove);
  } else if (link.has('session_organization')) {
    entries.push(
      {
        icon: 'pin',
        label: isPinned ? t('Unpin') : t('Pin'),
        onChoose: () => void sessions.pin(sessionId, !isPinned).catch(() => {}),
      },
      {
        icon: 'archive',
        label: t('Archive'),
        // leave is declared further down. That works because this runs on a click, long after the
        // render has reached it.
        onChoose: () => void leave(sessions.archive(sessionId)).catch(() => {}),
      },
      remove,
    );
  }
  /** What is no longer there can't stay open. */
  const leave = async (removal: Promise<void>) => {
    // A removal that fails throws here, so the page stays where it is. The menu swallows the error
    // of archiving; that of deleting goes on to the dialog.
    await removal;
    if (isOpen) address.go({}, { replaces: true });
  };

  return (
    <li class={isOpen ? 'open' : ''}>
      <a
        href={`/session/${encodeURIComponent(sessionId)}`}
        aria-current={isOpen ? 'page' : undefined}
        onClick={event => {
          // With one of these keys the browser follows the href itself, such as into a new tab. A
          // plain click must not, or the whole page would load again.
          if (event.ctrlKey || event.metaKey || event.shiftKey) return;
          event.preventDefault();
          address.go({ sessionId });
        }}
      >
        {mark && <span class={`mark ${mark.look}`} role="img" aria-label={mark.word} />}
        <span class="name">
          {name}
          {project && <small class="snippet">{project}</small>}
          {typeof snippet === 'string' && <small class="snippet">{snippet}</small>}
        </span>
      </a>
      <Menu label={t('More about {{name}}', { name })} entries={entries} />
      {asks === 'rename' && (
        <RenameDialog
          name={name}
          onRename={next => sessions.rename(sessionId, next)}
          onClose={() => setAsks(undefined)}
        />
      )}
      {asks === 'delete' && (
        <Dialog
          title={t('Delete this session?')}
          action={t('Delete')}
          isDangerous
          onConfirm={() => leave(sessions.delete(sessionId))}
          onClose={() => setAsks(undefined)}
        >
          <p>{t('"{{name}}" and all that was said in it will be gone for good.', { name })}</p>
        </Dialog>
      )}
    </li>
  );
}

/**
 * look becomes a class of the mark, and word is what a screen reader says for it.
 */
interface Mark {
  look: 'asks' | 'works' | 'finished';
  word: string;
}

/**
 * The order matters, as several can be true at once. A session that waits for a permission in the
 * middle of its work is marked "asks", and one that works again is marked "works" even if it still
 * counts as finished.
 */
export function findMark(row: DaemonSessionSummary, isFinished: boolean): Mark | undefined {
  if (row.isWaitingForPermission || row.isWaitingForUserQuestion) {
    return { look: 'asks', word: t('Asks') };
  }
  if (row.hasActivePrompt) return { look: 'works', word: t('Works') };
  return isFinished ? { look: 'finished', word: t('Has finished') } : undefined;
}
