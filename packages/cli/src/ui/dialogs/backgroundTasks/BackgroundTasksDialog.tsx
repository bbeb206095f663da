import {
  type BackgroundWorkItem,
  isActive,
  listBackgroundWork,
  stopBackgroundWork,
} from '@tarn-code/core/agents/background/backgroundWork';
import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';

/** Everything that goes on beside the conversation. Return stops what is chosen. */
export function BackgroundTasksDialog({
  session,
  width,
  height,
  onClose,
}: DialogProps<'background_tasks'>): ReactNode {
  const { config } = session.starting;
  const [items, setItems] = useState(() => listBackgroundWork(config));
  const [stopping, setStopping] = useState<BackgroundWorkItem>();
  useEffect(() => {
    // Commands and agents tell of their changes in different ways; a second is soon enough.
    const timer = setInterval(() => setItems(listBackgroundWork(config)), REFRESH_MS);
    return () => clearInterval(timer);
  }, [config]);

  if (stopping) {
    return (
      <DialogFrame title={t('Background work')} width={width} height={height}>
        {room => (
          <ConfirmStep
            width={room.width}
            height={room.rows}
            question={t('Stop "{{name}}"?', { name: stopping.label })}
            yesLabel={t('Stop it')}
            onAnswer={isConfirmed => {
              if (isConfirmed) stopBackgroundWork(config, stopping);
              setItems(listBackgroundWork(config));
              setStopping(undefined);
            }}
          />
        )}
      </DialogFrame>
    );
  }
  const hints = describeKeys({ move: true, choose: t('stops it'), search: true, escape: 'close' });
  return (
    <DialogFrame title={t('Background work')} width={width} height={height} hints={hints}>
      {room => (
        <SearchList
          width={room.width}
          height={room.rows}
          rows={items.map(item => ({
            key: item.id,
            value: item,
            label: item.label,
            description: describe(item),
          }))}
          emptyText={t('Nothing runs in the background.')}
          onSelect={item => {
            if (isActive(item)) setStopping(item);
          }}
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}

const REFRESH_MS = 1_000;

function describe({ status, startTime }: BackgroundWorkItem): string {
  const verbs: Readonly<Record<string, string>> = {
    running: t('Running'),
    paused: t('Paused'),
    completed: t('Completed'),
    failed: t('Failed'),
    cancelled: t('Stopped'),
  };
  const verb = verbs[status] ?? status;
  if (status !== 'running') return verb;
  return `${verb} · ${formatDuration(Date.now() - startTime, { hideTrailingZeros: true })}`;
}
