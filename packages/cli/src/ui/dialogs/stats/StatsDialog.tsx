/*
 * Shows usage on two pages, an overview and one by model, for a period the user can change. The
 * records are loaded once and kept in state with the model providers; page and range only choose
 * what is drawn from them. StatsPage turns the data into rows and ScrolledRows scrolls them. If
 * loading fails, the message appears as the frame's status.
 */
import { TIME_RANGES, type TimeRange } from '@tarn-code/core/telemetry/usage/timeRanges';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { DialogTabs } from '../parts/DialogTabs.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { drawModels, drawOverview, type StatsData } from './statsPages.ts';
import { loadUsageRecords } from './usageRecords.ts';

type Page = 'overview' | 'models';

/** What the user has spent, over all projects. */
export function StatsDialog({ session, width, height, onClose }: DialogProps<'stats'>): ReactNode {
  const { config, settings } = session.starting;
  const { modelProviders } = settings.merged;
  const [page, setPage] = useState<Page>('overview');
  const [range, setRange] = useState<TimeRange>('week');
  // Undefined until the records have arrived, which is what the waiting text depends on.
  const [data, setData] = useState<StatsData>();
  const [problem, setProblem] = useState<string>();
  // Page and range are not among the dependencies, so switching them draws from the loaded records
  // without reading again.
  useEffect(() => {
    loadUsageRecords(config).then(
      records => setData({ records, modelProviders }),
      error => setProblem(getErrorMessage(error)),
    );
  }, [config, modelProviders]);
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onClose();
      else if (key.sequence === 'r') {
        // Steps to the next period and wraps: after the last entry the index equals the length,
        // and the remainder is 0. The updater form works from the latest range even when keys come
        // in quick succession.
        setRange(from => TIME_RANGES[(TIME_RANGES.indexOf(from) + 1) % TIME_RANGES.length]!);
      }
    },
    { isActive: true },
  );
  const hints = describeKeys({
    move: true,
    others: [
      { key: '←→', does: t('turns the page') },
      { key: 'r', does: t('next period') },
    ],
    escape: 'close',
  });
  // StatsPage is keyed by page and range, so a change of either mounts it anew and no scroll
  // position inside it is carried over. One row of the room is set aside for the tabs.
  return (
    <DialogFrame
      title={t('Usage: {{period}}', { period: describeRange(range) })}
      width={width}
      height={height}
      hints={hints}
      status={problem === undefined ? undefined : { text: problem, isError: true }}
    >
      {room => (
        <>
          <DialogTabs
            tabs={[
              { id: 'overview', label: t('Overview') },
              { id: 'models', label: t('Models') },
            ]}
            active={page}
            width={room.width}
            onChange={setPage}
          />
          {data ? (
            <StatsPage
              key={`${page} ${range}`}
              {...{ page, range, data }}
              width={room.width}
              height={Math.max(1, room.rows - 1)}
            />
          ) : (
            <Text color={theme.text.secondary}>{problem ? ' ' : t('Reading the records...')}</Text>
          )}
        </>
      )}
    </DialogFrame>
  );
}

interface StatsPageProps {
  page: Page;
  range: TimeRange;
  data: StatsData;
  width: number;
  height: number;
}

function StatsPage({ page, range, data, width, height }: StatsPageProps): ReactNode {
  // Rows are built again only when an input changes. Width matters to the overview alone, as
  // drawModels doesn't take it.
  const rows = useMemo(
    () => (page === 'overview' ? drawOverview(data, range, width) : drawModels(data, range)),
    [page, range, data, width],
  );
  return <ScrolledRows rows={rows} height={height} isFocused takesArrows />;
}

/**
 * There is no default case, so under strict checks a new member of TimeRange is a compile error
 * here until it gets a text.
 */
function describeRange(range: TimeRange): string {
  switch (range) {
    case 'today':
      return t('today');
    case 'week':
      return t('last 7 days');
    case 'month':
      return t('last 30 days');
    case 'all':
      return t('all times');
  }
}
