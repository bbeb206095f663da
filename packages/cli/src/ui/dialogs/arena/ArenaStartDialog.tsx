/*
 * Leads from the choice of the models over the task to the start of the arena, with a confirmation
 * in between if worksMoreFreely asks for it. The state decides which step is drawn: arguments that
 * wait for a yes come before the task field, and that before the list of models. If the parameters
 * already bring the arguments, the dialog begins with the confirmation.
 */
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  type ArenaArguments,
  describeStart,
  runArena,
  worksMoreFreely,
} from '../../../slashCommands/work/arenaCommand.ts';
import { buildModelRows } from '../model/modelRows.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { describeKeys } from '../parts/keyHints.ts';
import { LineField } from '../parts/LineField.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import type { ArenaViewProps } from './ArenaDialog.tsx';

/** First the models, then the task. */
export function ArenaStartDialog(props: ArenaViewProps): ReactNode {
  const { session, width, height, onClose, openArenaDialog } = props;
  // Stays as it was when the dialog opened, while the state "asked" changes. It tells later on
  // whether the arguments came from outside or were entered here.
  const { asked: given } = props.parameters;
  const { config } = session.starting;
  // Built once and kept: the chosen models are found by identity, so rows with new model objects
  // would lose their ticks.
  const [rows] = useState(() => buildModelRows(config, 'main', {}));
  // In the order in which they were ticked, which is also the order handed to runArena. With fewer
  // than two the list does not go on to the task.
  const [chosen, setChosen] = useState<readonly AvailableModel[]>([]);
  const [isTaskAsked, setIsTaskAsked] = useState(false);
  const [status, setStatus] = useState<{ text: string; isError?: boolean }>();
  // Two keys may come between two drawings.
  const toggle = (model: AvailableModel) =>
    setChosen(from =>
      from.includes(model) ? from.filter(other => other !== model) : [...from, model],
    );
  /** Waits for the user's yes to work that he is not asked about. */
  const [asked, setAsked] = useState(given);
  const start = async (options: ArenaArguments) => {
    // The frame of the confirmation shows no status, so the question has to go before the user can
    // see that the models begin.
    setAsked(undefined);
    setStatus({ text: t('The models begin…') });
    try {
      await runArena(config, options, item => void session.history.addItem(item));
      // Arguments entered here lead on to the status view. Given ones leave a note in the history
      // instead, and the dialog closes.
      if (!given) return openArenaDialog('status');
      session.history.addItem({ type: 'info', text: describeStart(options) });
      onClose();
    } catch (error) {
      // The dialog stays open with the error, so the user can try again from the step that is
      // drawn.
      setStatus({ text: getErrorMessage(error), isError: true });
    }
  };
  const takeTask = (task: string) => {
    const models = chosen.map(({ id, authType }) => ({ modelId: id, authType }));
    // Setting the arguments draws the confirmation, and a yes there passes the same ones to start.
    if (worksMoreFreely(config)) setAsked({ models, task });
    else void start({ models, task });
  };
  if (asked) {
    const question = t(
      'Each model works on a copy of the project, in mode Auto: it changes files and runs commands without asking you. Commands can also reach what lies outside of the copy.',
    );
    return (
      <DialogFrame title={t('Start the arena?')} {...{ width, height }}>
        {room => (
          <ConfirmStep
            width={room.width}
            height={room.rows}
            question={question}
            yesLabel={t('Yes, let them work')}
            onAnswer={isConfirmed => {
              // After a no, entered arguments lead back to the task, as isTaskAsked is still set.
              // Given ones have no earlier step, so the dialog closes.
              if (isConfirmed) void start(asked);
              else if (given) onClose();
              else setAsked(undefined);
            }}
          />
        )}
      </DialogFrame>
    );
  }
  const names = chosen.map(({ label }) => label).join(', ');
  // Escape only resets this flag, so the ticks are still there when the list comes back.
  if (isTaskAsked) {
    const hints = describeKeys({ choose: t('starts the arena'), escape: 'back' });
    return (
      <DialogFrame
        title={t('The task for {{models}}', { models: names })}
        {...{ width, height, hints, status }}
      >
        {room => (
          <LineField
            width={room.width}
            onSubmit={takeTask}
            onEscape={() => setIsTaskAsked(false)}
          />
        )}
      </DialogFrame>
    );
  }
  const hints = describeKeys({
    move: true,
    choose: t('goes on'),
    search: true,
    escape: 'close',
    others: [{ key: t('Space'), does: t('chooses a model') }],
  });
  return (
    <DialogFrame title={t('Which models compete?')} {...{ width, height, hints, status }}>
      {room => (
        <SearchList
          width={room.width}
          height={room.rows}
          rows={rows.map(row => ({
            ...row,
            isCurrent: false,
            label: `${row.label}${chosen.includes(row.value) ? ' ✓' : ''}`,
          }))}
          onToggle={toggle}
          onSelect={() =>
            chosen.length > 1
              ? setIsTaskAsked(true)
              : setStatus({
                  text: t('Choose two models at least, with the space bar.'),
                  isError: true,
                })
          }
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}
