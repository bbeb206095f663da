/*
 * Shows the list of background work, and the details of one entry once it is chosen.
 * `BackgroundTasksDialog` reads the entries anew on a timer and remembers just the ID of the
 * opened one, so that `EntryDetails` receives its current form with each reading. `EntryDetails`
 * turns the entry into text, handles the keys and asks before it stops something. Stopping and
 * resuming go back to the dialog through callbacks, which then read the list again.
 */
import { isActive, stopBackgroundWork } from '@tarn-code/core/agents/background/backgroundWork';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { drawText } from '../parts/drawText.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import {
  type DialogEntry,
  describeEntry,
  describeStatus,
  endsWithNews,
  listDialogEntries,
} from './dialogEntry.ts';

/** Everything that goes on beside the conversation. Return shows more of what is chosen. */
export function BackgroundTasksDialog(props: DialogProps<'background_tasks'>): ReactNode {
  const { session, width, height, onClose } = props;
  const { config } = session.starting;
  // Passed as a function, so that React lists the entries for the first render only, and not again
  // at each one.
  const [entries, setEntries] = useState(() => listDialogEntries(config));
  /** With the state that it had when it was opened. */
  const [opened, setOpened] = useState<{ id: string; wasActive: boolean }>();
  useEffect(() => {
    // Commands and agents tell of their changes in different ways. The line below the prompt counts
    // them meanwhile, and the list must not say otherwise for long.
    const timer = setInterval(() => setEntries(listDialogEntries(config)), REFRESH_MS);
    return () => clearInterval(timer);
  }, [config]);

  // Undefined when nothing is opened or the entry has left the list; both lead to the list below.
  // What was running when opened and has since completed goes there, too. What had already ended
  // when it was opened has `wasActive` false and stays open.
  const entry = opened && entries.find(({ id }) => id === opened.id);
  // What has ended meanwhile is found in the list again, with its outcome.
  if (entry && !(opened?.wasActive && !isActive(entry))) {
    return (
      <EntryDetails
        {...{ entry, width, height }}
        onBack={() => setOpened(undefined)}
        onResume={() => {
          // Why it can't go on stands in its details.
          config
            .getBackgroundAgentResumeService()
            ?.resumeBackgroundAgent(entry.id)
            .catch(() => {})
            .finally(() => setEntries(listDialogEntries(config)));
        }}
        onStop={() => {
          // The list is read right after the stop, so that it need not wait for the next tick of
          // the timer.
          stopBackgroundWork(config, entry);
          setEntries(listDialogEntries(config));
          setOpened(undefined);
        }}
      />
    );
  }
  const hints = describeKeys({
    move: true,
    choose: t('shows more'),
    search: true,
    escape: 'close',
  });
  return (
    <DialogFrame title={t('Background work')} width={width} height={height} hints={hints}>
      {room => (
        <SearchList
          width={room.width}
          height={room.rows}
          rows={entries.map(item => ({
            key: item.id,
            value: item,
            label: item.rowLabel,
            description: describeStatus(item),
          }))}
          emptyText={t('Nothing runs in the background.')}
          onSelect={item => setOpened({ id: item.id, wasActive: isActive(item) })}
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}

/**
 * In milliseconds, so four readings a second while the dialog is open. Each makes new entry
 * objects, which also makes `EntryDetails` describe its entry again.
 */
const REFRESH_MS = 250;

interface EntryDetailsProps {
  entry: DialogEntry;
  width: number;
  height: number;
  onBack: () => void;
  /**
   * Called for a paused agent only.
   */
  onResume: () => void;
  /**
   * Called only after the user has confirmed.
   */
  onStop: () => void;
}

function EntryDetails(props: EntryDetailsProps): ReactNode {
  const { entry, width, height, onBack, onResume, onStop } = props;
  const isPaused = entry.kind === 'agent' && entry.status === 'paused';
  // Kept here and not in `DetailText`, which is unmounted while the question is shown. The text is
  // thus still there when the answer is no.
  const [text, setText] = useState('');
  const [isStopping, setIsStopping] = useState(false);
  // Runs for each new entry object, which is how fresh output gets in. The old text stays until
  // the new one is ready, so nothing flickers in between.
  useEffect(() => {
    // Descriptions are read asynchronously and may finish out of order. The flag drops one whose
    // entry has been replaced, which could otherwise overwrite newer text.
    let isGone = false;
    void describeEntry(entry).then(described => {
      if (!isGone) setText(described);
    });
    return () => {
      isGone = true;
    };
  }, [entry]);
  // Switched off while the question is open, or Escape and Return would act here as well as on the
  // question.
  useKeypress(
    key => {
      // Return on an entry that is not active does nothing, and `r` counts only for a paused
      // agent. The hints below follow the same conditions and must change with them.
      if (keyMatchers.escape(key)) onBack();
      else if (isPaused && key.sequence === 'r') onResume();
      else if (keyMatchers.submit(key) && isActive(entry)) setIsStopping(true);
    },
    { isActive: !isStopping },
  );
  const hints = describeKeys({
    move: true,
    escape: 'back',
    ...(isActive(entry) && { choose: t('stops it') }),
    ...(isPaused && { others: [{ key: 'r', does: t('lets it go on') }] }),
  });
  return (
    <DialogFrame
      title={entry.label || entry.rowLabel}
      {...{ width, height }}
      hints={isStopping ? [] : hints}
    >
      {room =>
        isStopping ? (
          <ConfirmStep
            width={room.width}
            height={room.rows}
            question={t('Stop "{{name}}"?', { name: entry.label || entry.rowLabel })}
            yesLabel={t('Stop it')}
            onAnswer={isConfirmed => (isConfirmed ? onStop() : setIsStopping(false))}
          />
        ) : (
          text && (
            <DetailText
              text={text}
              width={room.width}
              height={room.rows}
              followsEnd={endsWithNews(entry)}
            />
          )
        )
      }
    </DialogFrame>
  );
}

function DetailText({
  text,
  width,
  height,
  followsEnd,
}: {
  text: string;
  width: number;
  height: number;
  followsEnd: boolean;
}): ReactNode {
  // Strings are compared by value, so a refresh that brings the same text does not lay out the
  // rows again.
  const rows = useMemo(() => drawText(text, width), [text, width]);
  return <ScrolledRows {...{ rows, height, followsEnd }} isFocused takesArrows />;
}
