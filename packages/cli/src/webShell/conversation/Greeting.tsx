/*
 * Shows where a new conversation will take place. If the daemon can register workspaces and one is
 * chosen, the user gets a box to switch between them or to add one; otherwise the folder of the
 * link stands there as plain text. The choice lives in the shared workspaces, and only whether the
 * dialog is open is kept here.
 */
import { useCallback, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { Icon } from '../parts/Icon.tsx';
import { useLoaded } from '../parts/useLoaded.ts';
import { useWatched } from '../parts/useWatched.ts';

/** A conversation that has not begun: in which project it will. */
export function Greeting() {
  const { link, workspaces } = useShell();
  const all = useWatched(workspaces, () => workspaces.all);
  const chosen = useWatched(workspaces, () => workspaces.chosen);
  const folder = useWatched(link, () => link.workspaceCwd);
  const [isAdding, setAdding] = useState(false);
  // The dialog's code is fetched when it is first asked for. The callback changes with isAdding,
  // which makes useLoaded run it anew, and the dialog waits until both the flag and the module are
  // there.
  const { value: loaded } = useLoaded(
    useCallback(async () => (isAdding ? import('./AddProject.tsx') : undefined), [isAdding]),
  );
  const canAdd = link.has('workspace_registration');
  return (
    <div class="greeting">
      <h1>{t('What shall we do?')}</h1>
      {canAdd && chosen ? (
        <>
          <label class="workspace">
            <Icon name="folder" />
            <span class="hidden">{t('Project')}</span>
            <select
              value={chosen.cwd}
              onChange={({ currentTarget }) => {
                // The last entry, for adding, has an empty value, so a value that is not empty is
                // the folder of a project.
                if (currentTarget.value) return workspaces.choose(currentTarget.value);
                // The browser has already moved the box to the entry for adding, which is no
                // project. It is put back first, so that a dialog closed without a result leaves
                // the chosen project in sight.
                currentTarget.value = chosen.cwd;
                setAdding(true);
              }}
            >
              {all.map(({ cwd, name }) => (
                <option key={cwd} value={cwd}>
                  {name}
                </option>
              ))}
              <option value="">{t('Add a project…')}</option>
            </select>
            <Icon name="chevron" />
          </label>
          <p class="soft path">{chosen.cwd}</p>
          {!chosen.isTrusted && (
            <p class="soft">
              {t(
                'You have not said that you trust this folder. You can do so in a terminal, with /trust.',
              )}
            </p>
          )}
        </>
      ) : (
        folder && (
          <p class="soft">
            <Icon name="folder" />
            <span>{folder}</span>
          </p>
        )
      )}
      {isAdding && loaded && <loaded.AddProject onClose={() => setAdding(false)} />}
    </div>
  );
}
