/*
 * Turns the record of a discovered plugin into one block of text, wraps it to the width and shows
 * it as scrolling rows, with an install action below while the plugin is not installed.
 * describeOffer collects the facts, the description, the named components and the origin, and
 * leaves out whatever is missing. The component keeps no state; choosing the action calls
 * onInstall.
 */
import type { DiscoveredPlugin } from '@tarn-code/core/extensions/sources/discoveredPlugin';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { wrapText } from '../../markdown/wrapText.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';

interface OfferDetailProps {
  plugin: DiscoveredPlugin;
  width: number;
  height: number;
  onInstall: () => void;
}

/** What a marketplace says of an extension, before anything of it is fetched. */
export function OfferDetail({ plugin, width, height, onInstall }: OfferDetailProps): ReactNode {
  // Made visible first and wrapped afterwards, so that the widths are measured on the text that is
  // really shown. The line breaks from describeOffer separate its parts.
  const rows = wrapText(makeVisible(describeOffer(plugin)), width, { hard: true });
  const actions = [{ key: 'install', value: 'install', label: t('Install it') }];
  // The row of the action is taken off the height, so 10 rows leave 9 for the text; at least one
  // row of text remains however small the height is.
  return (
    <>
      <ScrolledRows
        rows={rows.map(text => ({ text }))}
        height={Math.max(1, height - actions.length)}
        isFocused
      />
      {!plugin.installed && (
        <RadioButtonSelect items={actions} maxRows={1} onSelect={onInstall} leavesPageKeys />
      )}
    </>
  );
}

function describeOffer(plugin: DiscoveredPlugin): string {
  // A plugin without a component listing gets an empty object here, and each missing list becomes
  // empty below, so the counts are 0 and no line appears for them.
  const { version, author, category, installs, lastUpdated, components = {} } = plugin;
  const { skills = [], commands = [], agents = [], mcpServers = [] } = components;
  const parts: Array<[label: string, names: readonly string[]]> = [
    [t('{{count}} MCP', { count: String(mcpServers.length) }), mcpServers],
    [t('{{count}} Skills', { count: String(skills.length) }), skills],
    [t('{{count}} Commands', { count: String(commands.length) }), commands],
    [t('{{count}} Agents', { count: String(agents.length) }), agents],
  ];
  // An install count of 0 is still shown, because only undefined leaves it out.
  const facts = [
    ...(plugin.installed ? [`✓ ${t('Installed')}`] : []),
    version,
    author,
    category,
    ...(installs === undefined ? [] : [describeInstalls(installs)]),
    ...(lastUpdated ? [t('updated {{date}}', { date: lastUpdated })] : []),
  ];
  // Each entry becomes a line of its own, and empty ones are filtered out so that no blank lines
  // remain. Two skills "a" and "b" give a line ending in ": a, b", while an empty list adds
  // nothing.
  return [
    facts.filter(Boolean).join(' · '),
    plugin.description,
    ...parts.flatMap(([label, names]) => (names.length > 0 ? `${label}: ${names.join(', ')}` : [])),
    plugin.homepage,
    plugin.installSource,
  ]
    .filter(Boolean)
    .join('\n');
}

function describeInstalls(count: number): string {
  return count === 1 ? t('1 install') : t('{{count}} installs', { count: String(count) });
}
