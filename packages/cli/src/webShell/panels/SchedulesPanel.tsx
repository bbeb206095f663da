/*
 * Shows the scheduled tasks of the current project and sends the user's changes to the daemon.
 * Tasks loads the list with a refresh interval and draws a Task for each entry. A Task sends its
 * requests itself and then calls onChange, which is the list's reload, so what is shown comes from
 * the daemon and not from a guess made here. Adding and changing both go through TaskDialog, which
 * hands back the time and the prompt for the caller to send.
 */
import { useCallback, useState } from 'preact/hooks';
import type { ScheduledTask } from '../../daemonClient/answers/scheduledTasks.ts';
import { getTimestampFormatter } from '../../daemonClient/rendering/timestampFormatter.ts';
import type { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { useProject } from '../app/useProject.ts';
import { Dialog } from '../parts/Dialog.tsx';
import { Menu, type MenuEntry } from '../parts/Menu.tsx';
import { useLoaded } from '../parts/useLoaded.ts';
import { RHYTHMS, TaskDialog } from './TaskDialog.tsx';
import { TroubleNotice } from './TroubleNotice.tsx';
import { readTaskTime } from './taskTimes.ts';

/** What the agent does by itself at its time, whether a page is open or not. */
export function SchedulesPanel() {
  const project = useProject();
  return project ? <Tasks workspace={project.workspace} /> : null;
}

function Tasks({ workspace }: { workspace: WorkspaceDaemonClient }) {
  // Stays the same function until the workspace changes, so that a new render alone does not hand
  // useLoaded another loader.
  const load = useCallback(() => workspace.listScheduledTasks(), [workspace]);
  const { value, failure, reload } = useLoaded(load, REFRESH_MS);
  const [isAdding, setAdding] = useState(false);
  // Without a value, a failure takes the place of the whole panel. With one, it is shown above the
  // list, which stays usable.
  if (!value) return failure === undefined ? null : <TroubleNotice error={failure} />;
  return (
    <>
      {failure !== undefined && <TroubleNotice error={failure} />}
      {value.tasks.length === 0 && (
        <p class="soft">
          {t('The agent can work at times that you choose, also while you are away.')}
        </p>
      )}
      <ul class="things">
        {value.tasks.map(task => (
          <Task key={task.id} task={task} workspace={workspace} onChange={reload} />
        ))}
      </ul>
      <div class="buttons">
        <button type="button" onClick={() => setAdding(true)}>
          {t('Schedule something')}
        </button>
      </div>
      {isAdding && (
        <TaskDialog
          onSave={task =>
            workspace.createScheduledTask({ ...task, sessionMode: 'per_run' }).then(reload)
          }
          onClose={() => setAdding(false)}
        />
      )}
    </>
  );
}

interface TaskProps {
  task: ScheduledTask;
  workspace: WorkspaceDaemonClient;
  onChange: () => void;
}

function Task({ task, workspace, onChange }: TaskProps) {
  const { address } = useShell();
  const { id, name, prompt, enabled = true, isRunning = false, runs = [] } = task;
  const [asks, setAsks] = useState<'change' | 'remove'>();
  const [trouble, setTrouble] = useState<unknown>();
  // A task without a name goes by the first line of its prompt. The trim comes first, so empty
  // lines at the start do not count: '\nCheck the build\nand report' gives 'Check the build'.
  const title = name ?? prompt.trim().split('\n', 1)[0] ?? '';
  // The search goes from the end, so a last run that has no session does not hide an earlier one
  // that has. The task's own session is used when no run has one.
  const sessionId = runs.findLast(run => run.sessionId)?.sessionId ?? task.sessionId;
  // For requests from the menu, which have no dialog to show their failure. The list is reloaded
  // after a failure too, since the task may have changed in the meantime.
  const act = (request: Promise<unknown>) => {
    setTrouble(undefined);
    request.catch(setTrouble).finally(onChange);
  };
  const entries: MenuEntry[] = [
    { icon: 'pencil', label: t('Change'), onChoose: () => setAsks('change') },
    { icon: 'send', label: t('Run now'), onChoose: () => act(workspace.runScheduledTask(id)) },
    {
      icon: enabled ? 'stop' : 'check',
      label: enabled ? t('Switch off') : t('Switch on'),
      // Sends the opposite of what is shown. A task without the field counts as switched on, so
      // the first choice sends false.
      onChoose: () => act(workspace.changeScheduledTask(id, { enabled: !enabled })),
    },
    { icon: 'trash', label: t('Remove'), isDangerous: true, onChoose: () => setAsks('remove') },
  ];
  // Without a session there is nothing to open, so the entry is left out. Otherwise it comes first
  // in the menu.
  if (sessionId) {
    const onChoose = () => address.go({ sessionId });
    entries.unshift({ icon: 'chat', label: t('Open its conversation'), onChoose });
  }
  return (
    <li>
      <span class="title">
        {title}
        <small>{describeTime(task)}</small>
        {trouble !== undefined && <TroubleNotice error={trouble} />}
      </span>
      <span class="soft">{isRunning ? t('Works') : describeLastRun(task)}</span>
      <Menu label={t('More about {{name}}', { name: title })} entries={entries} />
      {asks === 'change' && (
        <TaskDialog
          task={task}
          onSave={change => workspace.changeScheduledTask(id, change).then(onChange)}
          onClose={() => setAsks(undefined)}
        />
      )}
      {asks === 'remove' && (
        <Dialog
          title={t('Remove {{name}}?', { name: title })}
          action={t('Remove')}
          isDangerous
          onConfirm={() => workspace.deleteScheduledTask(id).then(onChange)}
          onClose={() => setAsks(undefined)}
        />
      )}
    </li>
  );
}

/**
 * Joins up to three parts: the rhythm, the next time and the end. A part that does not apply is
 * false and is filtered out, so no separator is left over. Only the rhythm 'other' shows the cron
 * line itself, as it has no name that would tell the time.
 */
function describeTime(task: ScheduledTask): string {
  const { rhythm, cron } = readTaskTime(task);
  const { nextFireAt, expiresAt } = task;
  return [
    rhythm === 'other' ? cron : RHYTHMS[rhythm](),
    nextFireAt !== undefined &&
      getTimestampFormatter({ dateStyle: 'medium', timeStyle: 'short' }).format(nextFireAt),
    // What repeats ends after a while, unless the user changes it again.
    expiresAt !== undefined &&
      t('until {{date}}', { date: new Date(expiresAt).toLocaleDateString() }),
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * A failed start of the last run goes before 'Off', so a task that is switched off can still show
 * 'Failed'. Earlier failures do not count, and a task without runs has none.
 */
function describeLastRun({ enabled = true, runs = [] }: ScheduledTask): string {
  if (runs.at(-1)?.sessionDispatchFailed) return t('Failed');
  return enabled ? '' : t('Off');
}

/**
 * In milliseconds, so five seconds.
 */
const REFRESH_MS = 5_000;
