/*
 * Lists the workspaces that the shell knows and lets each be renamed or removed through a menu.
 * The list is watched, so it is drawn again when the workspaces change, and no row keeps a copy of
 * its own. A menu entry does not act at once: it only notes which question is open, and the dialog
 * for it then calls the workspaces.
 */
import { useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import type { Workspace } from '../app/workspaces.ts';
import { Dialog } from '../parts/Dialog.tsx';
import { Menu, type MenuEntry } from '../parts/Menu.tsx';
import { RenameDialog } from '../parts/RenameDialog.tsx';
import { useWatched } from '../parts/useWatched.ts';

/** What the daemon works on. A new one is added where a conversation begins. */
export function Projects() {
  const { workspaces } = useShell();
  const all = useWatched(workspaces, () => workspaces.all);
  return (
    <section>
      <h3>{t('Projects')}</h3>
      <ul class="things">
        {all.map(workspace => (
          <Project key={workspace.id} workspace={workspace} />
        ))}
      </ul>
    </section>
  );
}

function Project({ workspace }: { workspace: Workspace }) {
  const { workspaces } = useShell();
  const { name, cwd, isRemovable } = workspace;
  // One value for both questions, so the two dialogs can never be open together. Undefined means
  // that none is.
  const [asks, setAsks] = useState<'rename' | 'remove'>();
  // Built anew at each drawing, so adding to it below changes nothing that lasts.
  const entries: MenuEntry[] = [
    { icon: 'pencil', label: t('Rename'), onChoose: () => setAsks('rename') },
  ];
  // Renaming is open to every workspace, removal only to those marked as removable. For the others
  // the entry is missing, and with it the way to that dialog.
  if (isRemovable) {
    const onChoose = () => setAsks('remove');
    entries.push({ icon: 'trash', label: t('Remove'), isDangerous: true, onChoose });
  }
  return (
    <li>
      <span class="title">
        {name}
        <small>{cwd}</small>
      </span>
      <Menu label={t('More about {{name}}', { name })} entries={entries} />
      {asks === 'rename' && (
        <RenameDialog
          name={name}
          onRename={next => workspaces.rename(workspace, next)}
          onClose={() => setAsks(undefined)}
        />
      )}
      {asks === 'remove' && (
        <Dialog
          title={t('Remove {{name}}?', { name })}
          action={t('Remove')}
          isDangerous
          onConfirm={() => workspaces.remove(workspace)}
          onClose={() => setAsks(undefined)}
        >
          <p>{t('The daemon leaves it. Its files and its conversations stay where they are.')}</p>
        </Dialog>
      )}
    </li>
  );
}
