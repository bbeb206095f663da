/*
 * Lists workflow runs and shows one of them in detail, with keys to pause, resume, cancel or
 * delete it. `useRuns` merges the live registry of this session with the runs read from files and
 * redraws on a timer. The opened run is kept by its id alone and looked up in that list at each
 * render, so the details follow its current state. An action goes from `RunDetails` through `act`
 * to `changeRun`, after which the files are read again and the outcome comes back as text.
 */
import type { Config } from '@tarn-code/core/config/config';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import {
  changeRun,
  type ListedRun,
  listRuns,
  type RunAction,
} from '@tarn-code/core/workflows/runActions';
import { isActiveWorkflowStatus } from '@tarn-code/core/workflows/runEntry';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  describeProgress,
  describeRunTree,
  getRunLabel,
  getRunTime,
} from '../../../slashCommands/work/workflowRows.ts';
import { describeDone, describeRefusal } from '../../../slashCommands/work/workflowsCommand.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { drawText } from '../parts/drawText.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { SearchList } from '../parts/SearchList.tsx';

/** All runs of the project. Return shows one as it goes on, with what can be done about it. */
export function WorkflowsDialog(props: DialogProps<'workflows'>): ReactNode {
  const { session, parameters, width, height, onClose } = props;
  const { config } = session.starting;
  const { runs, reload } = useRuns(config);
  const [openedId, setOpenedId] = useState(parameters.runId);
  // While the files are unread, or when no run has this id, nothing is found and the list is shown
  // instead.
  const opened = runs?.find(({ runId }) => runId === openedId);
  if (opened) {
    const act = async (action: RunAction) => {
      const { runId } = opened;
      const result = await changeRun(config, runId, action);
      // The list must be fresh before the id changes: a run that is not in it yet could not be
      // opened, and the user would land in the list.
      await reload();
      if (result.status !== 'done') return describeRefusal(result, runId);
      // A deleted run has no details left to show. Other actions follow `result.runId`, which need
      // not be the id that was acted on.
      if (action === 'delete') setOpenedId(undefined);
      else setOpenedId(result.runId);
      return describeDone(action, runId, result);
    };
    // The key ties the question and the message in `RunDetails` to one run, so they don't turn up
    // with another.
    return (
      <RunDetails
        key={opened.runId}
        {...{ run: opened, width, height, act }}
        onBack={() => setOpenedId(undefined)}
      />
    );
  }
  const now = Date.now();
  const hints = describeKeys({
    move: true,
    choose: t('shows more'),
    search: true,
    escape: 'close',
  });
  return (
    <DialogFrame title={t('Workflows')} width={width} height={height} hints={hints}>
      {room => (
        <SearchList
          width={room.width}
          height={room.rows}
          rows={(runs ?? []).map(run => ({
            key: run.runId,
            value: run.runId,
            label: getRunLabel(run),
            description: [run.status, getRunTime(run, now), ...describeProgress(run)].join(' · '),
          }))}
          emptyText={runs ? t('There are no workflows yet.') : ' '}
          onSelect={setOpenedId}
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}

/** Nothing until the files have been read. What goes on is looked at again and again. */
function useRuns(config: Config): { runs: ListedRun[] | undefined; reload: () => Promise<void> } {
  const [earlier, setEarlier] = useState<ListedRun[]>();
  // The number itself is never read. Setting it forces a render, and each render asks the registry
  // anew.
  const [, setTick] = useState(0);
  // It keeps its identity while `config` stays the same; otherwise the effect below would read the
  // files and restart the timer at every render.
  const reload = useCallback(async () => setEarlier(await listRuns(config)), [config]);
  useEffect(() => {
    void reload();
    const timer = setInterval(() => setTick(tick => tick + 1), REFRESH_MS);
    return () => clearInterval(timer);
  }, [reload]);
  // Turned round, so that the run listed last in the registry comes first. Without a registry
  // there are none.
  const own = config.getWorkflowRunRegistry()?.list().toReversed() ?? [];
  const ownIds = new Set(own.map(({ runId }) => runId));
  // A run in both places is taken from the registry. With own runs [c, b] and files [b, a] the
  // result is [c, b, a].
  const runs = earlier && [...own, ...earlier.filter(({ runId }) => !ownIds.has(runId))];
  return { runs, reload };
}

const REFRESH_MS = 500;

interface RunDetailsProps {
  run: ListedRun;
  width: number;
  height: number;
  /** Gives what has become of it. */
  act: (action: RunAction) => Promise<string>;
  onBack: () => void;
}

function RunDetails({ run, width, height, act, onBack }: RunDetailsProps): ReactNode {
  const [asked, setAsked] = useState<'cancel' | 'delete'>();
  const [said, setSaid] = useState('');
  const isLive = isActiveWorkflowStatus(run.status);
  const isPaused = run.status === 'paused' || run.status === 'pausing';
  // Success and failure end in the same place, the message above the run's tree. A rejected action
  // is shown there and does not go unhandled.
  const start = (action: RunAction) =>
    void act(action).then(setSaid, error => setSaid(getErrorMessage(error)));
  // The keys depend on the state: `p` works on live runs only, `r` on ended ones only, and `x`
  // cancels the former and deletes the latter, after a question. While that question stands these
  // keys rest, so that escape answers it and does not also go back to the list.
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onBack();
      else if (key.sequence === 'p' && isLive) start(isPaused ? 'resume' : 'pause');
      else if (key.sequence === 'r' && !isLive) start('resume');
      else if (key.sequence === 'x') setAsked(isLive ? 'cancel' : 'delete');
    },
    { isActive: !asked },
  );
  // These hints must match the conditions in the key handler above.
  const others = isLive
    ? [
        { key: 'p', does: isPaused ? t('lets it go on') : t('pauses') },
        { key: 'x', does: t('cancels') },
      ]
    : [
        { key: 'r', does: t('lets it go on') },
        { key: 'x', does: t('deletes') },
      ];
  const name = getRunLabel(run);
  // An empty message is filtered out, so no blank lines stand above the tree.
  const text = [said, describeRunTree(run, Date.now())].filter(Boolean).join('\n\n');
  return (
    <DialogFrame
      title={name}
      {...{ width, height }}
      hints={asked ? [] : describeKeys({ move: true, others, escape: 'back' })}
    >
      {room =>
        asked ? (
          <ConfirmStep
            width={room.width}
            height={room.rows}
            question={
              asked === 'cancel'
                ? t('Cancel "{{name}}"?', { name })
                : t('Delete "{{name}}"?', { name })
            }
            yesLabel={asked === 'cancel' ? t('Cancel the workflow') : t('Delete the workflow')}
            onAnswer={isConfirmed => {
              // `asked` still holds the old value in this closure, so clearing the state first
              // does not lose the action.
              setAsked(undefined);
              if (isConfirmed) start(asked);
            }}
          />
        ) : (
          <ScrolledRows
            rows={drawText(text, room.width)}
            height={room.rows}
            isFocused
            takesArrows
          />
        )
      }
    </DialogFrame>
  );
}
