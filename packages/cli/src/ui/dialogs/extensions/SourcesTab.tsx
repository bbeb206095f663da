/*
 * Shows two fixed actions and then one row for each marketplace source, and reports what the user
 * picks. The list tells this component which row is highlighted, and that entry is kept as state
 * so that the removal keys know their target. Selecting and removing are both left to the parent.
 */
import type { MarketplaceSource } from '@tarn-code/core/extensions/sources/marketplace';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { useKeypress } from '../../input/useKeypress.ts';

export type SourceEntry =
  | { kind: 'install-extension' | 'add-marketplace' }
  | { kind: 'marketplace'; source: MarketplaceSource };

interface SourcesTabProps {
  height: number;
  sources: readonly MarketplaceSource[];
  onSelect: (entry: SourceEntry) => void;
  onRemove: (source: MarketplaceSource) => void;
}

/** The marketplaces, and the ways to what is in none of them. */
export function SourcesTab({ height, sources, onSelect, onRemove }: SourcesTabProps): ReactNode {
  // Matches the first row, so the state is right even before the list reports a highlight.
  const [chosen, setChosen] = useState<SourceEntry>({ kind: 'install-extension' });
  useKeypress(
    key => {
      if (key.ctrl || key.meta || (key.sequence !== 'd' && key.sequence !== 'x')) return;
      // On the two fixed rows the removal keys do nothing, since there is no source to remove.
      if (chosen.kind === 'marketplace') onRemove(chosen.source);
    },
    { isActive: true },
  );
  // The keys of the sources start with "m/", so no source name can clash with "+" or "++".
  const entries: Array<{ key: string; value: SourceEntry; label: string }> = [
    { key: '+', value: { kind: 'install-extension' }, label: t('Install an extension…') },
    { key: '++', value: { kind: 'add-marketplace' }, label: t('Add a marketplace…') },
    ...sources.map(source => ({
      key: `m/${source.name}`,
      value: { kind: 'marketplace', source } as const,
      label: makeVisibleLine(`${source.name}  ${source.source}`),
    })),
  ];
  return (
    <RadioButtonSelect
      items={entries}
      maxRows={height}
      maxItemsToShow={height}
      showNumbers={false}
      onHighlight={setChosen}
      onSelect={onSelect}
    />
  );
}
