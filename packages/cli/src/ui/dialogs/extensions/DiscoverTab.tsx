/*
 * Lists the plugins of the marketplaces by group and hands the choice to the parent, which
 * installs or opens them. The marks are kept here as a set of install sources, which also serve as
 * row keys. SearchList reports marking and choosing, and the state of the set decides which of the
 * two callbacks a choice leads to.
 */
import type { DiscoveredPlugin } from '@tarn-code/core/extensions/sources/discoveredPlugin';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { SearchList } from '../parts/SearchList.tsx';

interface DiscoverTabProps {
  width: number;
  height: number;
  /** Absent while the marketplaces are being read. */
  plugins: readonly DiscoveredPlugin[] | undefined;
  onInstall: (sources: readonly string[]) => void;
  onOpen: (plugin: DiscoveredPlugin) => void;
  onReload: () => void;
  onEscape: () => void;
}

/** What the marketplaces offer. Space marks several, which Return installs; else it shows the one. */
export function DiscoverTab(props: DiscoverTabProps): ReactNode {
  const { width, height, plugins, onInstall, onOpen, onReload, onEscape } = props;
  const [marked, setMarked] = useState<ReadonlySet<string>>(new Set());
  useKeypress(
    key => {
      if (key.ctrl && key.name === 'r') onReload();
    },
    { isActive: true },
  );
  const toggle = ({ installSource, installed }: DiscoveredPlugin) => {
    // Installed plugins take no mark; their row shows a tick instead of a circle.
    if (installed) return;
    const next = new Set(marked);
    // delete answers false when there was no mark, and then one is added. The change is made on a
    // copy because React compares the set by reference.
    if (!next.delete(installSource)) next.add(installSource);
    setMarked(next);
  };
  return (
    <SearchList
      {...{ width, height, onEscape }}
      rows={(plugins ?? []).map(plugin => ({
        key: plugin.installSource,
        value: plugin,
        label: `${plugin.installed ? '✓' : marked.has(plugin.installSource) ? '◉' : '○'} ${plugin.name}`,
        description: plugin.description,
        group: plugin.marketplaceName,
      }))}
      emptyText={plugins ? t('Add a marketplace under "Sources".') : t('Looking for extensions…')}
      onToggle={toggle}
      onSelect={plugin => {
        // Marks win over the chosen row: with two others marked, Return installs those two and
        // leaves this row out.
        if (marked.size > 0) onInstall([...marked]);
        else onOpen(plugin);
        setMarked(new Set());
      }}
    />
  );
}
