/** What a marketplace says of a plug-in, in a form that can be shown. */
import { posix } from 'node:path';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import type { MarketplacePlugin } from './marketplace.ts';

export interface DiscoveredPlugin {
  marketplaceName: string;
  name: string;
  description?: string;
  version?: string;
  author?: string;
  homepage?: string;
  category?: string;
  lastUpdated?: string;
  installs?: number;
  /** The names of what it brings, as far as the list tells. */
  components?: { [Kind in (typeof COMPONENTS)[number]]?: string[] };
  installSource: string;
  installed: boolean;
}

/**
 * Only members named in these two lists are copied from the plug-in's entry, so other things that
 * a marketplace writes do not reach the result.
 */
const TEXTS = ['description', 'version', 'homepage', 'category', 'lastUpdated'] as const;
const COMPONENTS = ['skills', 'commands', 'agents', 'mcpServers'] as const;

export function describeListedPlugin(
  plugin: MarketplacePlugin,
  place: Pick<DiscoveredPlugin, 'marketplaceName' | 'installSource' | 'installed'>,
): DiscoveredPlugin {
  const { installs } = plugin;
  // The author may be an object with a name or a plain text, and the object is tried first.
  const author = readText(plugin['author'], 'name') ?? readText(plugin, 'author');
  // Each text is cleaned before the test, so one of which nothing remains is left out altogether
  // and does not appear as an empty string.
  const texts = [
    ...TEXTS.map(member => [member, readText(plugin, member)] as const),
    ['author', author] as const,
  ].flatMap(([member, text]) => {
    const shown = sanitizeLine(text ?? '');
    return shown ? [[member, shown] as const] : [];
  });
  // A kind whose form can't be read is left out, whereas an empty list stays as an empty list.
  const components = COMPONENTS.flatMap(kind => {
    const names = readNames(readMember(plugin, kind));
    return names ? [[kind, names] as const] : [];
  });
  return {
    ...place,
    name: plugin.name,
    ...Object.fromEntries(texts),
    ...(typeof installs === 'number' && { installs }),
    ...(components.length > 0 && { components: Object.fromEntries(components) }),
  };
}

/** Paths stand for what lies there. */
function readNames(value: unknown): string[] | undefined {
  // An object gives its keys, a list its entries. "./skills/pdf" becomes "pdf" and
  // "commands/fix.md" becomes "fix". A single text gives undefined.
  const names = isRecord(value) ? Object.keys(value) : Array.isArray(value) ? value : undefined;
  return names
    ?.filter(name => typeof name === 'string')
    .map(name => sanitizeLine(posix.basename(name, '.md')))
    .filter(Boolean);
}
