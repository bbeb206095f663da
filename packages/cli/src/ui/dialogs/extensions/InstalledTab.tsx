/*
 * Lists the loaded extensions followed by the tool servers in one selectable list, and turns key
 * presses into calls of the handlers that the parent passes in. The rows are built anew from the
 * manager and the servers at each render, so the only state kept here is the key of the
 * highlighted row. Enter goes through the list to onOpen, while space and "f" are caught by a key
 * handler of its own and act on the highlighted item. Nothing is changed here: the parent does the
 * work and renders again.
 */
import type { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import { getExtensionDisplayName } from '@tarn-code/core/extensions/localize';
import { type ReactNode, useState } from 'react';
import { getCurrentLanguage, t } from '../../../i18n/translate.ts';
import {
  describeMcpServerState,
  type McpServerRecord,
} from '../../../slashCommands/shared/mcpServerRecords.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { componentSummary } from './extensionActions.ts';
import type { ExtensionUpdates } from './extensionUpdates.ts';

export type InstalledItem =
  { kind: 'plugin'; extension: ExtensionRecord } | { kind: 'mcp'; server: McpServerRecord };

interface InstalledTabProps {
  height: number;
  manager: ExtensionManager;
  servers: readonly McpServerRecord[];
  updates: ExtensionUpdates;
  onOpen: (item: InstalledItem) => void;
  onToggle: (item: InstalledItem) => void;
  onFavorite: (item: InstalledItem) => void;
}

/** The extensions, favourites first, and the tool servers of the session. */
export function InstalledTab(props: InstalledTabProps): ReactNode {
  const { height, manager, servers, updates, onOpen, onToggle, onFavorite } = props;
  // Computed before the hooks because the key handler needs the current item, and an empty list is
  // dealt with only after them.
  const items = getItems(manager, servers);
  const [chosenKey, setChosenKey] = useState<string>();
  // Found again by key, since getItems wraps each record in a new object and a kept item would go
  // stale. Before the first highlight, or once the chosen item has gone, the first row stands in;
  // with no rows it is undefined.
  const chosen = items.find(item => getKey(item) === chosenKey) ?? items[0];
  useKeypress(
    key => {
      // Pasted text may hold a space or an "f", which must not switch anything.
      if (!chosen || key.ctrl || key.meta || key.paste) return;
      if (key.sequence === ' ') onToggle(chosen);
      else if (key.sequence === 'f') onFavorite(chosen);
    },
    { isActive: true },
  );
  // This return has to stay below useState and useKeypress, as React needs the same hooks in the
  // same order at each render.
  if (items.length === 0) {
    return <Text color={theme.text.secondary}>{t('No extensions installed.')}</Text>;
  }
  return (
    <RadioButtonSelect
      items={items.map(item => ({
        key: getKey(item),
        value: item,
        label: makeVisibleLine(getLabel(item, manager, updates)),
      }))}
      maxRows={height}
      maxItemsToShow={height}
      showNumbers={false}
      onHighlight={item => setChosenKey(getKey(item))}
      onSelect={onOpen}
    />
  );
}

function getItems(manager: ExtensionManager, servers: readonly McpServerRecord[]): InstalledItem[] {
  // The copy keeps sort from reordering the manager's own array. With "b" a favourite and "a" not,
  // comparing a to b gives 1 - 0 = 1, so b comes first; equal flags give 0 and the names decide.
  const extensions = [...manager.getLoadedExtensions()].sort(
    (one, other) =>
      Number(manager.isFavorite(other.name)) - Number(manager.isFavorite(one.name)) ||
      one.name.localeCompare(other.name),
  );
  return [
    ...extensions.map(extension => ({ kind: 'plugin', extension }) as const),
    ...servers.map(server => ({ kind: 'mcp', server }) as const),
  ];
}

function getKey(item: InstalledItem): string {
  // The prefix keeps an extension and a server apart even when id and name are the same text.
  return item.kind === 'plugin' ? `plugin/${item.extension.id}` : `mcp/${item.server.name}`;
}

function getLabel(
  item: InstalledItem,
  manager: ExtensionManager,
  { states }: ExtensionUpdates,
): string {
  if (item.kind === 'mcp') {
    const { name, isDisabled } = item.server;
    const notes = [t('Tool server'), describeMcpServerState(item.server)];
    return `${isDisabled ? '✗' : '✓'} ${name}  ${notes.join(' · ')}`;
  }
  const { extension } = item;
  const { name, version, isActive } = extension;
  // Only for display: the update state and the favourite flag are looked up by the plain name.
  const shown = getExtensionDisplayName(extension, getCurrentLanguage());
  const notes = [
    componentSummary(extension),
    ...(states.get(name) === 'update available' ? [t('update available')] : []),
  ];
  // Filtering drops an empty version or a missing star, so no double spaces arise within the
  // title.
  const title = [shown, version, manager.isFavorite(name) ? '★' : ''].filter(Boolean).join(' ');
  return `${isActive ? '✓' : '✗'} ${title}  ${notes.join(' · ')}`;
}
