/*
 * Groups servers by where they are configured and gives each source the name that is displayed.
 */
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { t } from '../../../i18n/translate.ts';

/** Lists hold more of a server; this is what grouping and describing needs. */
export interface McpServerEntry {
  /** Where the server is configured. */
  source: string;
  config: Pick<MCPServerConfig, 'httpUrl' | 'url' | 'command' | 'args'>;
}

export interface McpServerGroup<Entry extends McpServerEntry = McpServerEntry> {
  source: string;
  displayName: string;
  servers: Entry[];
}

/**
 * Sets the order of the groups and the keys of `SOURCE_NAMES`, so a source added here does not
 * compile until it has a name.
 */
const SOURCE_ORDER = ['user', 'project', 'workspace', 'system', 'extension'] as const;

export const SOURCE_NAMES: Readonly<Record<(typeof SOURCE_ORDER)[number], string>> = {
  user: 'User MCPs',
  project: 'Project MCPs',
  workspace: 'Workspace Settings',
  system: 'System Settings',
  extension: 'Extension MCPs',
};

export function groupServersBySource<Entry extends McpServerEntry>(
  servers: readonly Entry[],
): Array<McpServerGroup<Entry>> {
  // Goes through the sources, not the servers: this fixes the order, and a server whose source is
  // not listed appears in no group.
  return SOURCE_ORDER.map(source => ({
    source,
    displayName: getSourceDisplayName(source),
    servers: servers.filter(server => server.source === source),
  })).filter(group => group.servers.length > 0);
}

export function getSourceDisplayName(source: string): string {
  // `find` narrows the string to a listed source; another one is returned as it is, untranslated.
  const known = SOURCE_ORDER.find(it => it === source);
  return known ? t(SOURCE_NAMES[known]) : source;
}
