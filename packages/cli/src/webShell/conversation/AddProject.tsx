/*
 * Asks for a folder and an optional name, and hands both to the shell's workspaces, trimmed, when
 * the dialog is confirmed. The folder can be typed, with suggestions from the daemon, or picked in
 * a dialog that the daemon opens; both ways end in the same state, so a picked path can still be
 * edited.
 */
import { useCallback, useId, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { isAtThisMachine } from '../app/daemonLink.ts';
import { useShell } from '../app/shell.ts';
import { Dialog } from '../parts/Dialog.tsx';
import { useLoaded } from '../parts/useLoaded.ts';

export function AddProject({ onClose }: { onClose: () => void }) {
  const { link, workspaces } = useShell();
  const { client } = link;
  const [folder, setFolder] = useState('');
  const [name, setName] = useState('');
  const id = useId();
  // What lies in the folder that is typed so far. The browser picks those that fit.
  const typed = folder.slice(0, folder.search(/[^\\/]*$/));
  // For "/home/me/pro", typed is "/home/me/", so the callback stays the same until the folder part
  // changes, and not with each letter of the last name. Without a slash, typed is empty and the
  // daemon is not asked.
  const { value } = useLoaded(
    useCallback(
      async () => (typed ? client.suggestLocalFolders(typed) : undefined),
      [client, typed],
    ),
  );
  const pick = async () => {
    const { path } = await client.pickLocalFolder();
    // An answer without a path leaves what was typed.
    if (path) setFolder(path);
  };
  return (
    <Dialog
      title={t('Add a project')}
      action={t('Add')}
      onConfirm={() => workspaces.add(folder.trim(), name.trim())}
      onClose={onClose}
    >
      <label class="field">
        {t('Folder, on the machine of the daemon')}
        <input
          type="text"
          required
          placeholder="/home/me/project"
          list={id}
          autoComplete="off"
          value={folder}
          onInput={event => setFolder(event.currentTarget.value)}
        />
      </label>
      <datalist id={id}>
        {value?.suggestions.map(path => (
          <option key={path} value={path} />
        ))}
      </datalist>
      {link.has('directory_picker') && isAtThisMachine() && (
        <button type="button" class="quiet" onClick={() => void pick().catch(() => {})}>
          {t('Choose a folder')}
        </button>
      )}
      <label class="field">
        {t('Name, if it has another than its folder')}
        <input type="text" value={name} onInput={event => setName(event.currentTarget.value)} />
      </label>
    </Dialog>
  );
}
