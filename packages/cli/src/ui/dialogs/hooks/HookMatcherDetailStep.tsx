/*
 * Lists the hooks of one matcher and hands the chosen one to `onSwitch`, whether it was selected
 * or toggled. It keeps no state: what is on or off comes in with `group`, so a switch shows once
 * the parent draws again with new entries. Above the list stands what the exit codes mean, if the
 * height allows it.
 */
import type { HookRegistryEntry } from '@tarn-code/core/hooks/hookConfig';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  describeHook,
  formatHookSource,
  type HookMatcherGroup,
} from '../../../slashCommands/workspace/hooksCommand.ts';
import { SearchList } from '../parts/SearchList.tsx';
import { describeEvent, getExitCodes, HookEventHeader } from './HookEventHeader.tsx';

interface HookMatcherDetailStepProps {
  event: string;
  group: HookMatcherGroup;
  width: number;
  height: number;
  /** On or off, as long as the session lasts. */
  onSwitch: (entry: HookRegistryEntry) => void;
  onBack: () => void;
}

/** The hooks that run for one matcher. */
export function HookMatcherDetailStep(props: HookMatcherDetailStepProps): ReactNode {
  const { event, group, width, height, onSwitch, onBack } = props;
  const exitCodes = getExitCodes();
  // One row for each exit code and one for the description: 3 + 1 = 4.
  const headerRows = exitCodes.length + 1;
  // The list goes first when room is short. At a height of 8 the header is shown and the list gets
  // 4 rows; at 7 the header is left out and the list gets all 7.
  const hasHeader = height - headerRows >= LEAST_LIST_ROWS;
  return (
    <>
      {hasHeader && <HookEventHeader description={describeEvent(event)} exitCodes={exitCodes} />}
      <SearchList
        width={width}
        height={height - (hasHeader ? headerRows : 0)}
        rows={group.configs.map((entry, index) => ({
          key: String(index),
          value: entry,
          isCurrent: entry.enabled,
          label: describeHook(entry.config),
          description: entry.enabled
            ? formatHookSource(entry.source)
            : `${formatHookSource(entry.source)} · ${t('off in this session')}`,
        }))}
        initialKey="0"
        emptyText={t('No hooks configured for this matcher.')}
        onSelect={onSwitch}
        onToggle={onSwitch}
        onEscape={onBack}
      />
    </>
  );
}

const LEAST_LIST_ROWS = 4;
