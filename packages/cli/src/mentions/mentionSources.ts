/** What can be mentioned beside files and sessions. Nothing of it in a folder that is not trusted. */
import type { Config } from '@tarn-code/core/config/config';
import {
  EXTENSION_MENTION_PREFIX,
  escapeMentionTarget,
  MCP_SERVER_MENTION_PREFIX,
  matchMcpServerPrefix,
} from '@tarn-code/core/engine/mentions/mentionSyntax';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import type { McpResourceRecord } from '@tarn-code/core/mcp/mcpClient';
import { readText } from '@tarn-code/core/utils/json/members';
import { t } from '../i18n/translate.ts';
import { stripUnsafeCharacters } from '../text/textSanitising.ts';
import { MAX_SUGGESTIONS_TO_SHOW, type Suggestion } from './suggestion.ts';

export type MentionConfig = Pick<
  Config,
  'isTrustedFolder' | 'getMcpServers' | 'getResourceRegistry' | 'getActiveExtensions'
>;

/**
 * Offers the servers themselves. The query may stand anywhere in a name, and "mcp:git" and "git"
 * both look for "git". An empty query matches each server, which leaves the first eight by name.
 */
export function getMcpServerMentionSuggestions(
  config: MentionConfig | undefined,
  pattern: string,
): Suggestion[] {
  // Without a config the call yields undefined, so that case ends here like a folder that is not
  // trusted.
  if (!config?.isTrustedFolder()) return [];
  const query = pattern.replace(/^mcp:/, '').toLowerCase();
  return Object.keys(config.getMcpServers())
    .filter(name => name.toLowerCase().includes(query))
    .sort(byPrefix(query, name => name))
    .slice(0, MAX_SUGGESTIONS_TO_SHOW)
    .map(name => {
      const reference = escapeMentionTarget(MCP_SERVER_MENTION_PREFIX + name);
      return { label: reference, value: reference, description: t('MCP server'), category: 'mcp' };
    });
}

/** Servers whose resources can be named next. */
export function getMcpServerSuggestions(
  config: MentionConfig | undefined,
  pattern: string,
): Suggestion[] {
  // Each name starts with an empty text, so an empty pattern would bring up all servers that have
  // resources.
  if (!config?.isTrustedFolder() || pattern === '') return [];
  const registry = config.getResourceRegistry();
  if (!registry) return [];
  const query = pattern.toLowerCase();
  // Here only the beginning of a name counts, and a server without resources is left out, as
  // nothing could be named behind its colon. The list is not cut.
  return Object.keys(config.getMcpServers())
    .filter(name => name.toLowerCase().startsWith(query))
    .filter(name => (registry.getResourcesByServer?.(name).length ?? 0) > 0)
    .sort(byName)
    .map(name => ({
      label: `${name}:`,
      value: escapeMentionTarget(`${name}:`),
      description: t('MCP resource server'),
      isDirectory: true,
      category: 'mcp',
    }));
}

/**
 * Serves a pattern that already names a server: what follows the server is the query. When nothing
 * follows, each of its resources has rank 0 and they are sorted by reference alone.
 */
export function getMcpResourceSuggestions(
  config: MentionConfig | undefined,
  pattern: string,
): Suggestion[] {
  if (!config?.isTrustedFolder()) return [];
  const match = matchMcpServerPrefix(pattern, Object.keys(config.getMcpServers()));
  if (!match) return [];
  const resources = config.getResourceRegistry()?.getResourcesByServer?.(match.serverName) ?? [];
  return rankResourcesToSuggestions(resources, match.rest.toLowerCase());
}

/**
 * Takes the whole pattern as the query and looks through the resources of all servers, for a user
 * who has not named one.
 */
export function getGlobalMcpResourceSuggestions(
  config: MentionConfig | undefined,
  pattern: string,
): Suggestion[] {
  if (!config?.isTrustedFolder() || pattern === '') return [];
  const resources = config.getResourceRegistry()?.getAllResources?.() ?? [];
  return rankResourcesToSuggestions(resources, pattern.toLowerCase());
}

/**
 * Shared by both lists of resources. The query must come in lower case, since only the texts of
 * the resource are lowered here. Up to 24 rows stay (3 × 8), where servers and extensions stop at
 * 8.
 */
function rankResourcesToSuggestions(
  resources: readonly McpResourceRecord[],
  query: string,
): Suggestion[] {
  return resources
    .flatMap(({ serverName, uri, title, name }) => {
      // The title goes before the name. With neither, only the URI can match a query that isn't
      // empty.
      const friendlyName = title ?? name ?? '';
      const rank = rankResource(uri.toLowerCase(), friendlyName.toLowerCase(), query);
      // Compared with undefined and not tested for truth, because 0 is the best rank. The empty
      // array makes flatMap drop the row.
      return rank === undefined
        ? []
        : { reference: `${serverName}:${uri}`, uri, friendlyName, rank };
    })
    .sort((one, other) => one.rank - other.rank || byName(one.reference, other.reference))
    .slice(0, 3 * MAX_SUGGESTIONS_TO_SHOW)
    .map(({ reference, uri, friendlyName }) => ({
      label: reference,
      value: escapeMentionTarget(reference),
      ...(friendlyName && friendlyName !== uri && { description: friendlyName }),
      category: 'mcp',
    }));
}

/**
 * The place of the first test that holds is the rank, and lower is better. For "log", the URI
 * "docs/app.log" with the name "Server log" gets 1, as the name contains it; without that name it
 * would get 2.
 */
function rankResource(uri: string, friendlyName: string, query: string): number | undefined {
  const ranks = [
    uri.startsWith(query) || friendlyName.startsWith(query),
    friendlyName.includes(query),
    uri.includes(query),
  ];
  const rank = ranks.indexOf(true);
  return rank === -1 ? undefined : rank;
}

/**
 * Both label and name are searched, so an extension is found by either, but the order follows the
 * label, which is what the list shows. The value is built from the name, whatever the label says.
 */
export function getExtensionSuggestions(
  config: MentionConfig | undefined,
  pattern: string,
): Suggestion[] {
  if (!config?.isTrustedFolder()) return [];
  const query = pattern.replace(/^ext:/, '').toLowerCase();
  return config
    .getActiveExtensions()
    .map(extension => ({ name: extension.name, label: getLabel(extension), extension }))
    .filter(({ label, name }) => [label, name].some(each => each.toLowerCase().includes(query)))
    .sort(byPrefix(query, ({ label }) => label))
    .slice(0, MAX_SUGGESTIONS_TO_SHOW)
    .map(({ name, label, extension }) => {
      const description = toOneLine(readText(extension.config, 'description') ?? '');
      return {
        label,
        value: escapeMentionTarget(EXTENSION_MENTION_PREFIX + name),
        ...(description && { description }),
        sourceBadge: t('Extension'),
        category: 'extension',
      };
    });
}

/**
 * When nothing is left of the display name after toOneLine, the plain name takes its place.
 */
function getLabel({ name, config }: ExtensionRecord): string {
  return toOneLine(readText(config, 'displayName') ?? name) || name;
}

function toOneLine(text: string): string {
  return stripUnsafeCharacters(text).replace(/\s+/g, ' ').trim();
}

/**
 * Puts texts that begin with the query before the others and sorts by name within each group. The
 * query must be in lower case. For "git", "GitLab" against "my-git" gives 0 - 1 = -1, so "GitLab"
 * comes first.
 */
function byPrefix<Row>(query: string, getText: (row: Row) => string) {
  return (one: Row, other: Row): number => {
    const [first, second] = [one, other].map(row => getText(row).toLowerCase());
    // Both entries exist, as two rows go in; the check only narrows their types.
    if (first === undefined || second === undefined) return 0;
    const kinds = Number(second.startsWith(query)) - Number(first.startsWith(query));
    return kinds || byName(first, second);
  };
}

/**
 * Names that differ only in case count as equal and keep the order they came in.
 */
function byName(one: string, other: string): number {
  return one.toLowerCase().localeCompare(other.toLowerCase());
}
