/*
 * Turns the differences between model lists into coloured rows, one block for each provider, and
 * shows them in a scrolled area.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { colorize } from '../../markdown/colorCarry.ts';
import { theme } from '../../themes/semanticColors.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import type { ModelDiff } from './providerUpdates.ts';

export interface ProviderChange {
  providerLabel: string;
  diff: Pick<ModelDiff, 'added' | 'removed'>;
  /** What the new list lacks may be the user's own. */
  keepsRemoved?: boolean;
}

/** What has changed in the model lists of providers. */
export function ProviderChangeSummary({
  entries,
  height,
}: {
  entries: readonly ProviderChange[];
  height: number;
}): ReactNode {
  // A block is the name, the added ids, the removed ids and then any remark. One added and two
  // removed ids with keepsRemoved give five rows. If no id has changed, the block still gets a row
  // saying that parameters were updated. The name's bold ends with code 22, which leaves the
  // colour alone, and control characters in ids are made visible by makeVisibleLine.
  const rows = entries.flatMap(({ providerLabel, keepsRemoved, diff: { added, removed } }) => [
    colorize(`\x1b[1m${providerLabel}\x1b[22m`, theme.text.secondary),
    ...added.map(id => colorize(`  + ${makeVisibleLine(id)}`, theme.status.success)),
    ...removed.map(id => colorize(`  - ${makeVisibleLine(id)}`, theme.status.error)),
    ...(keepsRemoved && removed.length > 0
      ? [`  ${t('What the new list lacks stays with you.')}`]
      : []),
    ...(added.length + removed.length === 0
      ? [
          colorize(
            `  ${t('Model parameters updated (context window, capabilities, etc.)')}`,
            theme.text.secondary,
          ),
        ]
      : []),
  ]);
  return <ScrolledRows rows={rows.map(text => ({ text }))} height={height} isFocused />;
}
